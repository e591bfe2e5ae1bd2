import { mkdir } from 'node:fs/promises';
import { resolve } from 'node:path';
import type { LocalRef } from '@/common/apps/ship-status';
import type { SyncResult } from '@/common/apps/source-sync';
import { messageOf } from '@/common/text/error-message.pure';
import { hasAppSource } from '@/quarn/daemon/apps/app-source';
import { readAppMarker } from '@/quarn/daemon/apps/app-workspace';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { isProjectWorkspace } from '@/quarn/daemon/server/folder-markers';
import { withFolderLock } from '@/system/folder-lock';
import { serialQueue } from '@/system/serial-queue';
import { sharedQueue } from '@/system/shared-queue';
import { layUnder, OWN_BRANCHES, SERVER_REFS } from './git-adopt';
import { uploadLocalGitSource } from './git-bundle';
import { fetchBranch, type ServerCopy, syncPullRaw } from './git-pull';
import { isAsSent, syncPushRaw } from './git-push';
import { keepLocalFilesOut } from './own-files';
import {
  commitAt,
  ensureRepository,
  GitSourceError,
  git,
  gitDo,
  headSha,
  ignoredInTheWay,
  unfinishedWork,
} from './repository';
import { readLocalRef } from './ship-status';
import { commitAll } from './undo';
import { untilCommitted } from './untouched';

/**
 * Keeps an app's folder and the server's copy of its code together. One exchange at a time goes on for a folder: two turns may
 * well end in the same second. The folder itself is only locked while git works in it, not for as long as the network takes.
 */
const exchanges = serialQueue();

/** An app, also by its bare id, or a cloud agent's workspace. */
export type RepoTarget = string | { webAppId: string } | { agentId: string };

export interface SyncRequest {
  upstream: UpstreamLike;
  projectId: string;
  cwd: string;
  /** The one the folder is on, or the app's usual one, when left out. */
  branch?: string;
  target: RepoTarget;
}

/** Server to folder. What can be expected to fail comes back as a result; a target that isn't sure is refused. */
export const syncPull = (request: SyncRequest): Promise<SyncResult> =>
  pulls(JSON.stringify([resolve(request.cwd), request.branch, request.target]), () =>
    exchange(request, 'sync', (copy, branch) => syncPullRaw(copy, request.cwd, branch)),
  );

/** Turns that begin at the same time need the same. */
const pulls = sharedQueue();

/** Folder to server; gives the commit that was sent, and fails with a sentence. */
export const syncPush = (request: SyncRequest): Promise<{ ref: string }> =>
  exchange(request, 'publish', (copy, branch) => syncPushRaw(copy, request.cwd, branch));

/**
 * Sends what has changed, together with what other computers have sent meanwhile. A folder that nobody touched may be behind
 * theirs by now, so it is left alone.
 */
export async function syncChanges(request: SyncRequest): Promise<{ ref: string } | undefined> {
  const { cwd } = request;
  if (await isAsSent(cwd)) return undefined;
  return exchange(request, 'publish', async (copy, branch) => {
    try {
      return await syncPushRaw(copy, cwd, branch);
    } catch (error) {
      const joined = await syncPullRaw(copy, cwd, branch, true);
      // Which of two versions of one file stays is for their owner to say.
      if (joined.state !== 'synced') throw error;
      return syncPushRaw(copy, cwd, branch);
    }
  });
}

export const syncBoth = (request: SyncRequest): Promise<SyncResult> =>
  exchange(request, 'sync', async (copy, branch) => {
    const { cwd } = request;
    try {
      const pulled = await syncPullRaw(copy, cwd, branch);
      if (pulled.state === 'error') return pulled;
      if (!hasAppSource(cwd)) {
        const message = 'Nothing to sync yet — this app has no code on Brimlet or on this computer.';
        return { ok: true, state: 'empty', message };
      }
      await syncPushRaw(copy, cwd, branch);
      return pulled.state === 'diverged' ? { ...pulled, ok: true } : { ok: true, state: 'synced' };
    } catch (error) {
      return { ok: false, state: 'error', message: messageOf(error) };
    }
  });

/** Has the folder work on another branch. What isn't committed yet stays with the branch that it was made on. */
export const switchBranch = (request: SyncRequest & { branch: string }): Promise<SyncResult> =>
  exchange(request, 'switch', async (copy) => {
    const { cwd, branch } = request;
    await mkdir(cwd, { recursive: true });
    await withFolderLock(cwd, () => ensureRepository(cwd));
    try {
      const isHere = (await commitAt(cwd, `refs/heads/${branch}`)) !== undefined;
      const fetched = isHere ? undefined : await fetchBranch(copy, cwd, branch);
      if (!isHere && !fetched) {
        const message = `This app has no branch "${branch}", neither on this computer nor on Brimlet.`;
        return { ok: false, state: 'error', message };
      }
      await withFolderLock(cwd, async () => {
        await goTo(cwd, branch, fetched?.commit);
        await gitDo(cwd, ['update-ref', `${OWN_BRANCHES}/${branch}`, 'HEAD']);
      });
      return fetched ? { ok: true, state: 'synced' } : await syncPullRaw(copy, cwd, branch);
    } catch (error) {
      if (error instanceof GitSourceError) return { ok: false, state: 'error', message: error.message };
      throw error;
    }
  });

/** Checks a branch out; one that is new here begins at a commit. */
async function goTo(cwd: string, branch: string, start: string | undefined): Promise<void> {
  if (start && !(await headSha(cwd))) return layUnder(cwd, start, branch);
  const unfinished = await unfinishedWork(cwd);
  if (unfinished) throw new GitSourceError(unfinished);
  // Secrets that were committed once would leave the disk with their branch.
  await keepLocalFilesOut(cwd);
  await git(cwd, ['commit', '--quiet', '-m', 'Brimlet: keep local files out']);
  const kept = await commitAll(cwd, `Brimlet: before "switching to ${branch}"`);
  // Before the first commit there is nothing to keep.
  if (!kept && (await headSha(cwd))) {
    throw new GitSourceError(
      'What is there now couldn’t be saved, so this folder stays on its branch. See that there is room on this computer’s disk, then try again.',
    );
  }
  const [replaced] = await ignoredInTheWay(cwd, 'HEAD', start ?? `refs/heads/${branch}`);
  if (replaced) {
    throw new GitSourceError(
      `The branch "${branch}" has a file ${replaced} that would replace the one in this folder. Move yours away, then try again.`,
    );
  }
  await gitDo(cwd, ['checkout', '--quiet', ...(start ? ['-b', branch, start] : [branch, '--'])]);
}

/** Sends the code to be published. A push that began later has newer code and must not arrive first. */
export const syncPublish = (...args: Parameters<typeof uploadLocalGitSource>) =>
  exchanges(resolve(args[0]), () => uploadLocalGitSource(...args));

export interface LocalStatus extends LocalRef {
  state: 'unlinked' | 'empty' | 'synced';
}

/** What can be said about a folder without asking the server. */
export async function localStatus(cwd: string): Promise<LocalStatus> {
  const local = await readLocalRef(cwd);
  return { ...local, state: !local.linked ? 'unlinked' : local.head ? 'synced' : 'empty' };
}

async function exchange<T>(
  { upstream, projectId, cwd, branch, target }: SyncRequest,
  verb: string,
  work: (copy: ServerCopy, branch: string | undefined) => Promise<T>,
): Promise<T> {
  const repository = requireRepoTarget(target, verb);
  refuseOtherFolder(cwd, repository);
  const copy = { upstream, projectId, repository };
  return exchanges(resolve(cwd), async () => work(copy, branch ?? (await sharedBranch(cwd))));
}

/** The server would take a request that names nobody for the project's primary app. */
function requireRepoTarget(target: RepoTarget, verb: string): ServerCopy['repository'] {
  if (typeof target === 'object' && 'agentId' in target) {
    const agentId = target.agentId.trim();
    if (agentId) return { agentId };
    throw new GitSourceError(
      `Couldn't tell which agent workspace to ${verb} — refusing rather than guessing at one.`,
    );
  }
  const webAppId = (typeof target === 'string' ? target : target.webAppId).trim();
  if (webAppId) return { webAppId };
  throw new GitSourceError(
    `Couldn't tell which app to ${verb} — refusing rather than falling back to this project's primary app, which would write over the wrong app's code.`,
  );
}

/** A link may be out of date: folders are moved and renamed. */
function refuseOtherFolder(cwd: string, repository: ServerCopy['repository']): void {
  const owner = readAppMarker(cwd)?.appId;
  const isOthers = 'webAppId' in repository && typeof owner === 'string' && owner !== repository.webAppId;
  if (!isOthers && !isProjectWorkspace(cwd)) return;
  throw new GitSourceError(
    `The folder ${cwd} is not this app's: its code would be mixed up with other work. Set the app up on this computer again, then try once more.`,
  );
}

/** The branch that the folder is on, where the server has it too or is to have it. */
const sharedBranch = (cwd: string): Promise<string | undefined> =>
  untilCommitted(cwd, 'shared branch', () => findSharedBranch(cwd));

async function findSharedBranch(cwd: string): Promise<string | undefined> {
  const args = ['for-each-ref', '--format=%(HEAD) %(refname)', 'refs/heads', SERVER_REFS, OWN_BRANCHES];
  const refs = (await git(cwd, args)).stdout.split('\n');
  const branch = refs.find((ref) => ref.startsWith('* '))?.slice('* refs/heads/'.length);
  return [SERVER_REFS, OWN_BRANCHES].some((shared) => refs.includes(`  ${shared}/${branch}`))
    ? branch
    : undefined;
}
