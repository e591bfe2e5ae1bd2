import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { SENT_VERSION, type SyncResult } from '@/common/apps/source-sync';
import { AppSource } from '@/common/records/app-source';
import { messageOf } from '@/common/text/error-message.pure';
import { hasAppSource } from '@/quarn/daemon/apps/app-source';
import { type UpstreamLike, whyRefused } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { withFolderLock } from '@/system/folder-lock';
import {
  LAST_MET,
  layUnder,
  recoverCachedBaseline,
  SERVER_REFS,
  stageShallowBoundaries,
  wentFromHere,
} from './git-adopt';
import { keepLocalFilesOut, OWN_NOTES, teachGit } from './own-files';
import {
  commitAt,
  ensureRepository,
  GitSourceError,
  git,
  gitDo,
  gitFile,
  headSha,
  ignoredAmong,
  ignoredInTheWay,
  isInUse,
  joinCommits,
  namesIn,
  presentAmong,
  requireGit,
  unfinishedWork,
  withOwnIndex,
} from './repository';
import { commitAll, keepVersion } from './undo';
import { untilCommitted } from './untouched';

/** The server's copy of an app's code, or of an agent's workspace. */
export interface ServerCopy {
  upstream: UpstreamLike;
  projectId: string;
  repository: { webAppId: string } | { agentId: string };
}

const SYNCED: SyncResult = { ok: true, state: 'synced' };
const EMPTY: SyncResult = { ok: true, state: 'empty' };
const diverged = (message: string): SyncResult => ({ ok: false, state: 'diverged', message });

export const sourcePath = ({ projectId }: ServerCopy) => `${upstreamPath('projects', projectId)}/source`;

const FILLING_SECONDS = 20;

/** The server knows no smaller question: its answer always carries the code. */
export async function readSource(copy: ServerCopy, branch?: string) {
  requireGit();
  for (let seconds = 1; ; seconds++) {
    const answer = await copy.upstream.call({
      path: sourcePath(copy),
      query: { branch, ...copy.repository },
      reads: AppSource,
    });
    // The repository of a new app is still being filled.
    if (answer.status !== 409 || seconds === FILLING_SECONDS) return answer;
    await delay(1000);
  }
}

/**
 * Brings the server's branch into the folder. Where both were changed, the folder goes on with its own version and may replace
 * the other, unless it `onlyJoins`.
 */
export async function syncPullRaw(
  copy: ServerCopy,
  cwd: string,
  branch?: string,
  onlyJoins = false,
): Promise<SyncResult> {
  try {
    const source = await readBranch(copy, branch);
    if (!source) return EMPTY;
    const bring = async () => {
      const fetched = await withFolderLock(cwd, () => unpack(cwd, source));
      if (!fetched) return EMPTY;
      return withFolderLock(cwd, async () => {
        const result = await bringIn(cwd, fetched);
        const isParted = result.state === 'diverged';
        if (isParted && onlyJoins) return result;
        if (isParted) await keepReplaced(cwd, fetched.commit);
        await noteMet(cwd, fetched.commit);
        return result;
      });
    };
    const question = `has ${source.branch} at ${source.head}`;
    return await untilCommitted(cwd, question, bring, (result) => result === SYNCED && Boolean(source.head));
  } catch (error) {
    // Such as a full disk.
    const isExpected = error instanceof GitSourceError || (error as NodeJS.ErrnoException).code;
    if (isExpected) return { ok: false, state: 'error', message: messageOf(error) };
    throw error;
  }
}

export interface FetchedBranch {
  branch: string;
  commit: string;
}

/** Has the folder know the server's branch, without any change to its files. Nothing when there is no code on it. */
export async function fetchBranch(
  copy: ServerCopy,
  cwd: string,
  wanted?: string,
): Promise<FetchedBranch | undefined> {
  const source = await readBranch(copy, wanted);
  return source && withFolderLock(cwd, () => unpack(cwd, source));
}

type SentBranch = AppSource & { bundleBase64: string; branch: string };

async function readBranch(copy: ServerCopy, wanted: string | undefined): Promise<SentBranch | undefined> {
  const answer = await readSource(copy, wanted);
  if (!answer.ok) {
    if (answer.status === 404) return undefined;
    const why = whyRefused(answer, `upstream ${answer.status}`);
    throw new GitSourceError(`Brimlet's copy of the app's code can't be reached: ${why}`);
  }
  const { bundleBase64 } = answer.data;
  const branch = answer.data.branch ?? wanted;
  return bundleBase64 && branch ? { ...answer.data, bundleBase64, branch } : undefined;
}

async function unpack(
  cwd: string,
  { bundleBase64, branch, head, shallowBoundaries }: SentBranch,
): Promise<FetchedBranch | undefined> {
  await mkdir(cwd, { recursive: true });
  await ensureRepository(cwd);

  const ref = `${SERVER_REFS}/${branch}`;
  if (head && (await commitAt(cwd, ref)) === head) return { branch, commit: head };
  const takeBack = await stageShallowBoundaries(cwd, shallowBoundaries);
  const temporary = await mkdtemp(join(tmpdir(), 'quarn-pull-'));
  try {
    const bundle = join(temporary, 'source.bundle');
    await writeFile(bundle, bundleBase64, 'base64');
    await gitDo(cwd, ['fetch', '--quiet', '--no-tags', bundle, `+refs/heads/${branch}:${ref}`]);
  } catch (error) {
    await takeBack();
    throw error;
  } finally {
    await rm(temporary, { recursive: true, force: true });
  }
  const commit = await commitAt(cwd, ref);
  return commit ? { branch, commit } : undefined;
}

const UNRELATED =
  "This folder was built before Brimlet's copy of the app arrived, and the two histories can't be combined automatically.";
const BOTH_CHANGED =
  'This app was changed on this computer and also elsewhere. Nothing was overwritten: this computer goes on with its own version, and the other one is kept among its restore points. Ask your agent to bring the two together.';

const REPLACED = 'this computer’s version replaced the one in the cloud';

const noteMet = (folder: string, theirs: string) => gitDo(folder, ['update-ref', LAST_MET, theirs]);

/** Lists what the server has among the states to go back to, unless it is only what a new app begins with. */
async function keepReplaced(folder: string, theirs: string): Promise<void> {
  if (!(await isFirstCode(folder, theirs))) await keepVersion(folder, theirs, REPLACED);
}

/** Whether the cloud has made a commit itself, for a new app: nothing came before it, and no computer has sent it. */
async function isFirstCode(folder: string, commit: string): Promise<boolean> {
  // Where the server cut the history off, git names no parent unless it is asked for the commit as it is.
  const text = await gitDo(folder, ['cat-file', 'commit', commit]);
  const [facts = '', message = ''] = text.split('\n\n');
  return !/^parent /m.test(facts) && !message.startsWith(SENT_VERSION);
}

/** Has the folder go on from the server's commit, where nothing of its own is lost by that. */
async function bringIn(folder: string, { branch, commit: theirs }: FetchedBranch): Promise<SyncResult> {
  if (isInUse(folder)) {
    throw new GitSourceError('Another program is saving in this folder. Try again in a minute.');
  }
  const unfinished = await unfinishedWork(folder);
  if (unfinished) {
    // Whoever finishes it by hand commits all that is there, and with it the secrets that the app gets meanwhile.
    await teachGit(folder);
    // Code that began elsewhere goes on from itself once it is settled, as it would have without that.
    const ours = await headSha(folder);
    if (ours && !(await git(folder, ['merge-base', ours, theirs])).stdout) {
      await keepReplaced(folder, theirs);
      await noteMet(folder, theirs);
    }
    throw new GitSourceError(unfinished);
  }
  const isMerging = existsSync(gitFile(folder, 'MERGE_HEAD'));
  if (isMerging) await commitAll(folder, 'Brimlet: bring two versions together');
  const ours = await headSha(folder);
  if (!ours) {
    // Code that was never committed is somebody's own, unless it came from here and the app was stopped meanwhile.
    const isFree = !hasAppSource(folder) || (await git(folder, ['diff', '--cached', '--quiet', theirs])).ok;
    if (isFree) {
      await layUnder(folder, theirs, branch);
      return SYNCED;
    }
    return diverged(UNRELATED);
  }
  if (ours === theirs) return SYNCED;
  if (hasAppSource(folder) && (await wentFromHere(folder, theirs))) {
    // The folder's owner has thrown it out with git since, or gone to another branch.
    const holders = await git(folder, ['for-each-ref', '--count=1', `--contains=${theirs}`, 'refs/heads']);
    if (holders.stdout === '') await keepReplaced(folder, theirs);
    return SYNCED;
  }
  const base = (await git(folder, ['merge-base', ours, theirs])).stdout.trim();
  if (base === theirs) return SYNCED;
  const next = base === ours ? theirs : await joinUnchanged(folder, ours, theirs, base);
  if (next && (await fastForward(folder, ours, next))) return SYNCED;
  if (!next && !hasAppSource(folder) && (await recoverCachedBaseline(folder, branch))) return SYNCED;
  return diverged(base ? BOTH_CHANGED : UNRELATED);
}

/**
 * Histories can part although one side has changed nothing that the other hasn't, too: every upload is a commit of its own, and
 * Brimlet renews its notes for agents on every computer.
 */
async function joinUnchanged(folder: string, ours: string, theirs: string, base: string) {
  const changed = async (from: string, to: string) =>
    namesIn(await gitDo(folder, ['diff', '--name-only', '--no-renames', '-z', from, to]));
  const differing = new Set(await changed(ours, theirs));
  differing.delete(OWN_NOTES);
  const isInBoth = async (side: string) =>
    differing.size === 0 || (base !== '' && !(await changed(base, side)).some((path) => differing.has(path)));
  if (await isInBoth(theirs)) return joinCommits(folder, ours, ours, theirs);
  return (await isInBoth(ours)) ? joinCommits(folder, theirs, ours, theirs) : undefined;
}

/** Refused where it would overwrite what isn't committed yet, or never will be. */
async function fastForward(folder: string, from: string, to: string): Promise<boolean> {
  await keepLocalFilesOut(folder);
  if ((await ignoredInTheWay(folder, from, to)).length > 0) return false;
  const deleted = ['diff', '--name-only', '--no-renames', '--diff-filter=D', '-z', from, to];
  const present = await presentAmong(folder, namesIn(await gitDo(folder, deleted)));
  const merge = () =>
    besideNotes(
      folder,
      async () =>
        (await git(folder, ['-c', 'merge.autoStash=false', 'merge', '--ff-only', '--quiet', to])).ok,
    );
  if (!(await merge())) {
    await stageSameFiles(folder, from, to);
    if (!(await merge())) return false;
  }
  await bringBackIgnored(folder, from, present);
  return true;
}

/** What this computer has noted down since is in nobody's way, and stays. */
async function besideNotes<T>(folder: string, work: () => Promise<T>): Promise<T> {
  const file = join(folder, OWN_NOTES);
  const isChanged = (await git(folder, ['status', '--porcelain', '--', OWN_NOTES])).stdout !== '';
  const notes = isChanged && (await readFile(file).catch(() => undefined));
  if (!notes) return work();
  await rm(file);
  // Where git knows none yet, there is nothing to lay in their place.
  await git(folder, ['checkout', '--quiet', 'HEAD', '--', OWN_NOTES]);
  try {
    return await work();
  } finally {
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, notes);
  }
}

/** Git deletes what another computer took out of the code to keep it for itself. Here it stays beside the code, too. */
async function bringBackIgnored(folder: string, from: string, deleted: readonly string[]): Promise<void> {
  const present = new Set(await presentAmong(folder, deleted));
  const ignored = await ignoredAmong(
    folder,
    deleted.filter((path) => !present.has(path)),
  );
  if (ignored.length === 0) return;
  const how = [`--source=${from}`, '--worktree', '--pathspec-from-file=-', '--pathspec-file-nul'];
  const input = ignored.join('\0');
  await gitDo(folder, ['--literal-pathspecs', 'restore', ...how], { input });
}

/**
 * Files that were changed here to just what is coming are no obstacle. An update of the app renews its notes for agents on
 * every computer by itself.
 */
async function stageSameFiles(folder: string, from: string, to: string): Promise<void> {
  const differs = await withOwnIndex(async (env) => {
    await gitDo(folder, ['read-tree', to], { env });
    return new Set(namesIn((await git(folder, ['diff', '--name-only', '-z'], { env })).stdout));
  });
  const args = ['diff', '--name-only', '--no-renames', '--diff-filter=d', '-z', from, to];
  const same = namesIn((await git(folder, args)).stdout).filter((path) => !differs.has(path));
  const input = same.map((path) => `${path}\0`).join('');
  await git(folder, ['update-index', '--add', '-z', '--stdin'], { input });
}
