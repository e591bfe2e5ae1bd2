import { mimeTypeOf } from '@/common/files/mime-types.pure';
import { isAppSource } from '@/quarn/daemon/apps/app-source';
import { codeFiles, stageAll } from './own-files';
import {
  copyIndex,
  GitSourceError,
  git,
  gitDo,
  gitWords,
  namesIn,
  withOwnIndex,
  writeTree,
} from './repository';
import { untilCommitted, untilTouched } from './untouched';

/** What agents changed in a folder, turn by turn. All else that has changed there is the work of people. */

/** By the files that a turn began with; the commit there has those that it ended with. */
const TURNS = 'refs/brimlet/turns';

/** What installs and builds write beside the code, such as for a check or a preview. */
const BY_TOOLS =
  /(^|\/)((package|skills)-lock\.json|pnpm-lock\.yaml|yarn\.lock|bun\.lockb?|next-env\.d\.ts|[^/]*\.tsbuildinfo)$/;

/** Whether a file is somebody's work: neither written by tools nor one of those that Brimlet keeps beside the code. */
export const isWork = (name: string): boolean => isAppSource([name.split('/')[0]!]) && !BY_TOOLS.test(name);

/** All files of a folder as they are now, whatever of them is staged. Nothing where git can't read them. */
export const filesNow = (folder: string): Promise<string | undefined> =>
  untilTouched(folder, 'files', () => readFiles(folder), Boolean);

const readFiles = (folder: string) =>
  withOwnIndex(async (env) => {
    await copyIndex(folder, env.GIT_INDEX_FILE);
    if (!(await stageAll(folder, { env })).ok) return undefined;
    return writeTree(folder, { env }).catch(() => undefined);
  });

/**
 * Remembers what came of one commit's files without the work of people, and since when. Of turns that changed nothing one is
 * enough.
 */
export async function recordTurn(
  folder: string,
  from: string,
  to: string,
  begun = Date.now(),
): Promise<void> {
  const [start, end] = await Promise.all([filesOf(folder, from), filesOf(folder, to)]);
  const ref = `${TURNS}/${start}`;
  const isRecorded = async () =>
    (await git(folder, ['rev-parse', '--verify', '--quiet', `${ref}^{tree}`])).stdout.trim() === end;
  const write = async () => {
    if (start === end && (await isRecorded())) return;
    // Several turns can end in the same second.
    const commit = await gitDo(folder, ['commit-tree', end, '-m', `${Date.now()}-${begun}`]);
    await gitDo(folder, ['update-ref', ref, commit]);
  };
  await (start === end ? untilTouched(folder, 'turn without a change', write) : write());
}

interface Turn {
  begun: number;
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
      const [times = '', start = '', end = ''] = line.split(' ');
      const [at = 0, begun = at] = times.split('-').map(Number);
      return end ? [{ begun, at, start, end }] : [];
    })
    .sort((a, b) => a.at - b.at);
}

/** Whether somebody changed code between two states that isn't written by tools. */
export const isTouched = async (folder: string, from: string, to: string): Promise<boolean> =>
  (await changedCode(folder, from, to)).some(isWork);

/** The files that somebody changed between two commits while no agent was at work on them. */
export async function changedByHand(folder: string, from: string, to: string): Promise<string[]> {
  const turns = await turnsIn(folder);
  const start = await filesOf(folder, from);
  const pauses: Promise<string[]>[] = [];
  // Of a state that no turn began with, nobody knows what came next.
  for (let place = turns.findIndex((turn) => turn.start === start); turns[place]; ) {
    const { end, at } = turns[place]!;
    // Of the turns that began with the same files the last one is known. What came before it was taken back by then.
    const again = turns.findIndex((turn, later) => later > place && turn.start === end);
    place = again < 0 ? place + 1 : again;
    const next = turns[place];
    // Agents that work side by side end one after another, and what lies between their states is the work of the others.
    const isPause = !next || !turns.some((turn) => turn.at > at && turn.begun < Math.max(at, next.begun));
    if (again < 0 && isPause) pauses.push(changedCode(folder, end, next?.start ?? to));
  }
  const names = new Set((await Promise.all(pauses)).flat());
  return [...names].filter(isWork);
}

/** What a commit holds, under git's own name for it. */
export const filesOf = (folder: string, commit: string): Promise<string> =>
  untilCommitted(folder, `files of ${commit}`, () => gitDo(folder, ['rev-parse', `${commit}^{tree}`]));

/** The files in which the code of two states differs. */
export async function changedCode(folder: string, from: string, to: string): Promise<string[]> {
  const args = ['diff', '--name-only', '--relative', '--no-renames', '-z', from, to, ...codeFiles(folder)];
  const found = await git(folder, args);
  if (!found.ok) throw new GitSourceError(gitWords(found));
  return namesIn(found.stdout);
}

/** Whether an app has other pictures under names that it had before. */
export async function replacedPictures(folder: string, from: string, to = 'HEAD'): Promise<boolean> {
  const args = ['diff', '--name-only', '--diff-filter=M', '-z', from, to, ...codeFiles(folder)];
  const { stdout } = await git(folder, args);
  return namesIn(stdout).some((name) => mimeTypeOf(name).startsWith('image/'));
}
