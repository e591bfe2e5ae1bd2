import { existsSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { toSlashes } from '@/common/files/path-text.pure';
import { atMost } from '@/system/at-most';
import { git, gitDo, isMissing, namesIn, withOwnIndex } from './repository';
import { type RecordedTurn, turnsIn } from './turn-record';
import { managedFolder } from './undo';

/**
 * What became of things that agents made. What is kept of each turn tells whether they were removed or renamed in it. Of all else
 * that can't be found nobody knows why: its folder may be away, or on another computer.
 */

/** Turns again, as if they had begun with what was made in them and is gone at their end. */
const PASSING = 'refs/brimlet/passing';

/** The repository that a path lies in, or lay in, and its name there. */
function placeOf(path: string): { root: string; name: string } | undefined {
  let above = dirname(path);
  while (!existsSync(above) && dirname(above) !== above) above = dirname(above);
  const root = managedFolder(above);
  return root ? { root, name: toSlashes(relative(root, path)) } : undefined;
}

/** The path itself, or its new one; null for what was removed. */
export async function whereIsNow(path: string): Promise<string | null> {
  const place = (await isMissing(path)) && placeOf(path);
  if (!place) return path;
  const { root } = place;
  let { name } = place;
  const kinds = await Promise.all([turnsIn(root), turnsIn(root, PASSING)]);
  let turns = kinds.flat().sort((a, b) => a.at - b.at);
  // What has a new name may have got another one since.
  for (;;) {
    const last = await lastWithout(root, turns, name);
    if (last < 0) return join(root, name);
    const renamed = await newName(root, turns[last]!, name);
    if (!renamed) return null;
    name = renamed;
    turns = turns.slice(last + 1);
    if (!(await isMissing(join(root, name)))) return join(root, name);
  }
}

/** The place of the last turn that began with something and ended without it. */
async function lastWithout(root: string, turns: readonly RecordedTurn[], name: string): Promise<number> {
  const input = turns.map(({ start, end }) => `${start}:${name}\n${end}:${name}\n`).join('');
  const { stdout } = await git(root, ['cat-file', '--batch-check'], { input });
  const isThere = stdout.split('\n').map((line) => !line.endsWith(' missing'));
  return turns.findLastIndex((_, index) => isThere[2 * index] && !isThere[2 * index + 1]);
}

/** As what something went on that a turn ended without. Of a folder each of its files tells. */
async function newName(
  root: string,
  { start, end }: RecordedTurn,
  name: string,
): Promise<string | undefined> {
  const args = ['diff', '--name-status', '--find-renames', '--no-rename-empty', '--diff-filter=R', '-z'];
  const words = namesIn((await git(root, [...args, start, end])).stdout);
  for (let at = 0; at < words.length; at += 3) {
    const [from = '', to = ''] = words.slice(at + 1);
    const below = from.slice(name.length);
    if (`${from}/`.startsWith(`${name}/`) && to.endsWith(below)) return to.slice(0, to.length - below.length);
  }
  return undefined;
}

/** Agents can write many files in one go. */
const inPart = atMost(4);

/** Has git keep what a file holds that may be gone before the turn ends. */
export async function keepContent(path: string): Promise<string | undefined> {
  const place = placeOf(path);
  const kept = place && (await inPart(() => git(place.root, ['hash-object', '-w', '--', path])));
  return kept?.ok ? kept.stdout.trim() : undefined;
}

/** Remembers what was made in a turn and is gone at its end, with what `keepContent` gave for each. */
export async function notePassing(
  folder: string,
  { start, end }: Omit<RecordedTurn, 'at'>,
  made: ReadonlyMap<string, string | undefined>,
): Promise<void> {
  const own = [...made].flatMap(([path, content]) => {
    const place = placeOf(path);
    return place?.root === folder ? [{ name: place.name, content }] : [];
  });
  if (own.length === 0) return;
  const files = await withOwnIndex(async (env) => {
    const empty = await gitDo(folder, ['hash-object', '-w', '--stdin'], { input: '' });
    await gitDo(folder, ['read-tree', start], { env });
    const input = own.map(({ name, content = empty }) => `100644 ${content}\t${name}\0`).join('');
    await gitDo(folder, ['update-index', '--add', '--replace', '-z', '--index-info'], { env, input });
    return gitDo(folder, ['write-tree'], { env });
  });
  const at = String(Date.now());
  // Git throws away what belongs to no commit.
  const begun = await gitDo(folder, ['commit-tree', files, '-m', at]);
  const commit = await gitDo(folder, ['commit-tree', end, '-p', begun, '-m', at]);
  await gitDo(folder, ['update-ref', `${PASSING}/${files}`, commit]);
}
