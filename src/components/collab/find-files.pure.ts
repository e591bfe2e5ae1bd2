interface Named {
  name: string;
  relativePath: string;
}

/** More than anyone looks through; another letter brings the rest. */
const MOST = 100;

/** The files that a few letters mean, likeliest first. Letters may be left out: "clst" finds "collab-store". */
export function findFiles<F extends Named>(files: readonly F[], query: string): F[] {
  const wanted = query.toLowerCase().replace(/\s+/g, '').replaceAll('\\', '/');
  if (!wanted) return files.slice(0, MOST);
  const ranked = files.flatMap((file) => {
    const rank = rankOf(file.name.toLowerCase(), file.relativePath.toLowerCase(), wanted);
    return rank === null ? [] : [{ file, rank }];
  });
  // Of equals the shorter path is the one that was meant.
  ranked.sort((a, b) => a.rank - b.rank || a.file.relativePath.length - b.file.relativePath.length);
  return ranked.slice(0, MOST).map(({ file }) => file);
}

function rankOf(name: string, path: string, wanted: string): number | null {
  if (name.startsWith(wanted)) return 0;
  if (name.includes(wanted)) return 1;
  if (path.includes(wanted)) return 2;
  if (holds(name, wanted)) return 3;
  return holds(path, wanted) ? 4 : null;
}

/** Whether the letters come in this order. */
function holds(text: string, letters: string): boolean {
  let at = -1;
  for (const letter of letters) {
    at = text.indexOf(letter, at + 1);
    if (at < 0) return false;
  }
  return true;
}
