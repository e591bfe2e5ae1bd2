import { stat } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { recordOf } from '@/common/daemon/json.pure';
import type { MadeFile } from '@/common/files/made-file';
import { readTime } from '@/common/text/relative-time.pure';
import { isNeverBundled } from '@/quarn/daemon/apps/app-source';
import { isNamedFor } from '@/quarn/daemon/apps/folder-names.pure';
import { readKnownApps } from '@/quarn/daemon/server/known-apps';
import { brimletDir } from '@/system/home-paths';
import { readJsonFile, updateJsonFile } from '@/system/json-file';
import { isInside, resolveInsideSync } from '@/system/safe-path';
import { gitDo, isMissing, markOf, namesIn } from './repository';
import { filesOf } from './turn-record';

/**
 * Where files went that agents have renamed or removed: the records of what they made name them as they were. Of all else that
 * can't be found nobody knows why. Its folder may be away, or on another computer.
 */

/** The new path by the old one; null for what was removed, undefined for what came. */
type Moves = Record<string, unknown>;

/** What somebody's work made of a folder, as two states of it. */
interface Work {
  folder: string;
  start: string;
  end: string;
}

const file = () => join(brimletDir(), 'moved-files.json');
/** The oldest are forgotten. */
const MOST = 5_000;

const change = (next: (known: Moves) => Moves) =>
  updateJsonFile(file(), (stored) => {
    const moves = Object.entries(next(recordOf(stored)));
    return Object.fromEntries(moves.filter(([, to]) => to !== undefined).slice(-MOST));
  });

/** With what was `made` on the way, by its mark: of what is gone again, neither state tells. */
export async function noteMoves(
  works: readonly Work[],
  made: ReadonlyMap<string, string | undefined> = new Map(),
): Promise<void> {
  const moves: Moves = {};
  /** Both with what tells a file under any name: its content, or its mark. */
  const gone = new Map<string, string>();
  const came = new Map<string | undefined, string>();
  for (const { path, to, before, after } of (await Promise.all(works.map(changesIn))).flat()) {
    moves[path] = to;
    if (to) moves[to] = undefined;
    else if (!markOf(path)) gone.set(path, before);
    else came.set(after, path);
  }
  const isIn = (path: string) => works.some(({ folder }) => isInside(folder, path));
  const passing = [...made].filter(([path]) => !moves[path] && !markOf(path) && isIn(path));
  if (passing.length > 0) {
    for (const path of [...came.values()]) if (!made.has(path)) came.set(markOf(path), path);
  }
  for (const [path, mark] of [...gone, ...passing]) moves[path] = came.get(mark) ?? null;
  if (Object.keys(moves).length > 0) await change((known) => ({ ...known, ...moves }));
}

/** The same for going back. New names that are known hold on: their owner may change their mind again. */
export async function noteUndone(work: Work): Promise<void> {
  const paths = (await changesIn(work)).flatMap(({ path, to }) => (to ? [path, to] : [path]));
  await change((known) => {
    const moves = paths.map((path) => [path, known[path] ?? (markOf(path) ? undefined : null)]);
    return { ...known, ...Object.fromEntries(moves) };
  });
}

/** Each file that changed, with what it held. */
async function changesIn({ folder, start, end }: Work) {
  if ((await filesOf(folder, start)) === (await filesOf(folder, end))) return [];
  // Pages of one design are much alike. To compare each of thousands with all others takes longer than a turn may wait.
  const options = ['--raw', '--no-abbrev', '--relative', '-z', '--find-renames=70%', '-l200'];
  const words = namesIn(await gitDo(folder, ['diff', ...options, start, end]));
  const changes: { path: string; to?: string; before: string; after: string }[] = [];
  for (let at = 0; at < words.length; at += 2) {
    const [, , before = '', after = '', kind = ''] = words[at]!.split(' ');
    const path = join(folder, words[at + 1]!);
    const to = kind.startsWith('R') ? join(folder, words[++at + 1]!) : undefined;
    changes.push({ path, to, before, after });
  }
  return changes;
}

/** Whether a file goes along with an app's code. Secrets and what is built are others on each computer, under the same names. */
const travels = (names: readonly string[]): boolean =>
  !names.some((name, at) => isNeverBundled(at < names.length - 1 ? `${name}/` : name));

/** Answers for many files at once: the path itself, or its new one; null for what was removed. */
export async function findMoved(files: readonly MadeFile[]): Promise<(string | null)[]> {
  const moves = recordOf(await readJsonFile(file()));
  // What has a new name may have got another one since.
  const findOne = async (path: string): Promise<string | null> => {
    const to = moves[path];
    if ((typeof to !== 'string' && to !== null) || !(await isMissing(path))) return path;
    return to === null ? null : findOne(to);
  };
  const apps = await readKnownApps();
  /**
   * The same place in the folder that an app has here now, for one in a folder that its owner has moved, or that the app has
   * on another computer: then it is a copy.
   */
  const inAppsFolder = (path: string): { place?: string; isCopy?: boolean } => {
    const names = path.split(/[\\/]/);
    for (const [id, { folder, earlier = [] }] of apps) {
      if (!folder || isInside(folder, path)) continue;
      const before = earlier.find((place) => isInside(place, path));
      if (before) return { place: join(folder, relative(before, path)) };
      const at = names.findIndex((name) => isNamedFor(name, id));
      if (at === -1) continue;
      const below = names.slice(at + 1);
      return travels(below) ? { place: resolveInsideSync(folder, below.join(sep)), isCopy: true } : {};
    }
    return {};
  };
  return Promise.all(
    files.map(async ({ path, madeAt }) => {
      const found = await findOne(path);
      const { place, isCopy } = found ? inAppsFolder(found) : {};
      if (!found || !place || !(await isMissing(found))) return found;
      const now = await findOne(place);
      if (!now) return now;
      const written = await stat(now).catch(() => undefined);
      // What came here before it was made there is an older version.
      const isIt = written && (!isCopy || written.mtimeMs >= readTime(madeAt));
      return isIt ? now : found;
    }),
  );
}
