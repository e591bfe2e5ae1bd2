import { readFile, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { hasAppSource, isAppSource } from '@/quarn/daemon/apps/app-source';
import { writeWholeFile } from '@/system/whole-file';
import { keepLocalFilesOut } from './own-files';
import {
  currentBranch,
  FULL_ID,
  GitSourceError,
  git,
  gitDo,
  headSha,
  isMissing,
  joinCommits,
  namesIn,
} from './repository';

/** What the server last sent of its branches, kept apart from the folder's own. */
export const SERVER_REFS = 'refs/remotes/brimlet';

/** Where the server puts what is sent to be published. */
export const PUBLISHED_BRANCH = 'dev';

/** What this folder last sent, also when another version has taken its place there. */
export const LAST_SENT = 'refs/brimlet/sent';

/** The same as the server got it: another commit, where it could only be sent without its history. */
export const LAST_ARRIVED = 'refs/brimlet/arrived';

/** Whether a commit of the server is what this folder last sent, and so no news here. */
export const wentFromHere = async (folder: string, commit: string): Promise<boolean> =>
  (await git(folder, ['for-each-ref', `--points-at=${commit}`, LAST_SENT, LAST_ARRIVED])).stdout !== '';

/** Branches that the folder was switched to on purpose. The server gets them under their own names. */
export const OWN_BRANCHES = 'refs/brimlet/branches';

/** The server's last commit that was brought in here, or kept where that couldn't be. */
export const LAST_MET = 'refs/brimlet/met';

/**
 * Puts a commit under the files of a folder. What is missing comes from it; what is there stays, as a change that isn't
 * committed yet. The branch moves last: after a stop halfway the next try goes on, and nothing counts as deleted.
 */
export async function layUnder(folder: string, commit: string, branch: string): Promise<void> {
  await gitDo(folder, ['read-tree', commit]);
  const tree = await git(folder, ['ls-files', '--stage', '-z']);
  const missing = await Promise.all(
    namesIn(tree.stdout)
      // Another repository in the folder is only named there; it has no files to give.
      .filter((entry) => !entry.startsWith('160000 '))
      .map((entry) => entry.slice(entry.indexOf('\t') + 1))
      .map(async (path) => ((await isMissing(join(folder, path))) ? [path] : [])),
  );
  const input = missing.flat().join('\0');
  if (input) await gitDo(folder, ['checkout-index', '-u', '-z', '--stdin'], { input });
  await gitDo(folder, ['update-ref', `refs/heads/${branch}`, commit]);
  await gitDo(folder, ['symbolic-ref', 'HEAD', `refs/heads/${branch}`]);
  await keepLocalFilesOut(folder);
}

/**
 * Brings code into a folder that has commits but none of an app: setting it up was interrupted after the code had been
 * fetched, or its files are gone. What was committed there stays.
 */
export async function recoverCachedBaseline(folder: string, preferred = PUBLISHED_BRANCH): Promise<boolean> {
  const [ours, branch] = await Promise.all([headSha(folder), currentBranch(folder)]);
  if (!ours || !branch) return false;
  if (await refHasAppSource(folder, ours)) {
    await layUnder(folder, ours, branch);
    return hasAppSource(folder);
  }
  const listed = await git(folder, ['for-each-ref', '--format=%(refname)', SERVER_REFS]);
  const first = `${SERVER_REFS}/${preferred}`;
  const refs = listed.stdout.split('\n').filter((ref) => ref && ref !== first);
  for (const ref of [first, ...refs]) {
    if (!(await refHasAppSource(folder, ref))) continue;
    await layUnder(folder, await joinCommits(folder, ref, ours, ref), branch);
    return hasAppSource(folder);
  }
  return false;
}

async function refHasAppSource(folder: string, ref: string): Promise<boolean> {
  const { ok, stdout } = await git(folder, ['ls-tree', '--name-only', '-z', ref]);
  return ok && isAppSource(namesIn(stdout));
}

const MAX_BOUNDARIES = 32;

/**
 * Notes where the server cut a history off, without which git refuses it as incomplete. Gives the function that takes the
 * note back, for when nothing came of it.
 */
export async function stageShallowBoundaries(folder: string, given: unknown): Promise<() => Promise<void>> {
  const boundaries = given ?? [];
  const isSound =
    Array.isArray(boundaries) && boundaries.length <= MAX_BOUNDARIES && boundaries.every(isFullId);
  if (!isSound) throw new GitSourceError('invalid shallow metadata from server');
  if (boundaries.length === 0) return async () => {};
  const file = resolve(folder, await gitDo(folder, ['rev-parse', '--git-path', 'shallow']));
  const before = await readFile(file, 'utf8').catch(() => undefined);
  const lines = (before ?? '').split('\n').map((line) => line.trim());
  const all = new Set([...lines.filter(Boolean), ...boundaries.map((id) => id.toLowerCase())]);
  await writeWholeFile(file, `${[...all].join('\n')}\n`);
  return () =>
    (before === undefined ? rm(file, { force: true }) : writeWholeFile(file, before)).catch(() => {});
}

const isFullId = (id: unknown): id is string => typeof id === 'string' && FULL_ID.test(id);
