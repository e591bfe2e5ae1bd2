import { isAppSource } from '@/quarn/daemon/apps/app-source';
import { ownFiles, stageAll } from './own-files';
import { copyIndex, git, gitDo, namesIn, withOwnIndex } from './repository';

/** What agents changed in a folder, turn by turn. All else that has changed there is the work of people. */

/** By the files that a turn began with; the commit there has those that it ended with. */
const TURNS = 'refs/brimlet/turns';

/** What installs and builds write beside the code, such as for a check or a preview. */
const BY_TOOLS =
  /(^|\/)(package-lock\.json|pnpm-lock\.yaml|yarn\.lock|bun\.lockb?|next-env\.d\.ts|[^/]*\.tsbuildinfo)$/;

/** Whether a file is somebody's work: neither written by tools nor one of those that Brimlet keeps beside the code. */
export const isWork = (name: string): boolean => isAppSource([name.split('/')[0]!]) && !BY_TOOLS.test(name);

/** All files of a folder as they are now, whatever of them is staged. Nothing where git can't read them. */
export const filesNow = (folder: string): Promise<string | undefined> =>
  withOwnIndex(async (env) => {
    await copyIndex(folder, env.GIT_INDEX_FILE);
    if (!(await stageAll(folder, { env })).ok) return undefined;
    const { ok, stdout } = await git(folder, ['write-tree'], { env });
    return ok ? stdout.trim() : undefined;
  });

/** Remembers what came of one commit's files without the work of people. */
export async function recordTurn(folder: string, from: string, to: string): Promise<void> {
  const [start, end] = await Promise.all([treeOf(folder, from), treeOf(folder, to)]);
  // Several turns can end in the same second.
  const commit = await gitDo(folder, ['commit-tree', end, '-m', String(Date.now())]);
  await gitDo(folder, ['update-ref', `${TURNS}/${start}`, commit]);
}

interface Turn {
  at: number;
  /** The files that it began with, and those that it ended with. */
  start: string;
  end: string;
}

/** Oldest first. */
export async function turnsIn(folder: string): Promise<Turn[]> {
  const format = '--format=%(contents:subject) %(refname:lstrip=3) %(tree)';
  const { stdout } = await git(folder, ['for-each-ref', format, TURNS]);
  return stdout
    .split('\n')
    .flatMap((line) => {
      const [at, start = '', end = ''] = line.split(' ');
      return end ? [{ at: Number(at), start, end }] : [];
    })
    .sort((a, b) => a.at - b.at);
}

/** Whether somebody changed code between two states that isn't written by tools. */
export const isTouched = async (folder: string, from: string, to: string): Promise<boolean> =>
  (await changedCode(folder, from, to)).some(isWork);

/** The files that somebody changed between two commits while no agent was at work on them. */
export async function changedByHand(folder: string, from: string, to: string): Promise<string[]> {
  const turns = await turnsIn(folder);
  const start = await treeOf(folder, from);
  const since = turns.slice(turns.findIndex((turn) => turn.start === start));
  // Of a state that no turn began with, nobody knows what came next.
  if (since[0]?.start !== start) return [];
  const pauses = since.map(({ end }, place) => changedCode(folder, end, since[place + 1]?.start ?? to));
  const names = new Set((await Promise.all(pauses)).flat());
  return [...names].filter(isWork);
}

const treeOf = (folder: string, name: string) => gitDo(folder, ['rev-parse', `${name}^{tree}`]);

/** The files in which two states differ, but for the notes that Brimlet keeps beside the code. */
export async function changedCode(folder: string, from: string, to: string): Promise<string[]> {
  const args = ['diff', '--name-only', '--relative', '--no-renames', '-z', from, to, ...ownFiles(folder)];
  const names = namesIn((await git(folder, args)).stdout);
  return names.filter((name) => isAppSource([name.split('/')[0]!]));
}
