import { searchText } from '@/common/text/search-text.pure';

interface Named {
  relativePath: string;
}

/** More than anyone looks through; another letter brings the rest. */
const MOST = 50;

/** The files that a few letters mean, likeliest first. Letters may be left out: "cbst" finds "collab-store". */
export function findFiles<F extends Named>(files: readonly F[], query: string): F[] {
  const wanted = searchText(query).replace(/\s+/g, '').replaceAll('\\', '/');
  if (!wanted) return files.slice(0, MOST);
  return files
    .flatMap((file) => {
      const score = scoreOf(searchText(file.relativePath), wanted);
      return score === null ? [] : [{ file, score }];
    })
    .sort((a, b) => b.score - a.score)
    .slice(0, MOST)
    .map(({ file }) => file);
}

/**
 * How well the letters fit a path that has them in this order: those that stand together count most, then those of the
 * file's name, then those that begin a part. Of equals the shorter path is the one that was meant.
 */
function scoreOf(path: string, wanted: string): number | null {
  const name = path.lastIndexOf('/') + 1;
  let score = -path.length / 100;
  let last = -2;
  for (const letter of wanted) {
    const at = path.indexOf(letter, Math.max(0, last + 1));
    if (at < 0) return null;
    score += at === last + 1 ? 8 : 1;
    if (at >= name) score += 6;
    if (at === name || path[at - 1] === '/') score += 4;
    last = at;
  }
  return score;
}
