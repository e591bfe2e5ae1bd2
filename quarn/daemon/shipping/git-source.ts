import { existsSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { hasAppSource } from '@/quarn/daemon/apps/app-source';
import { APP_MARKER, PROJECT_MARKER } from '@/quarn/daemon/server/folder-markers';
import { keepLocalFilesOut } from './local-files';
import { git, gitWords, headSha, isGitRepo } from './repository';

/** Why code could not be made ready or sent, as a sentence for the user. */
export class GitSourceError extends Error {}

/** An app's folder as one commit. */
export interface SourceSnapshot {
  repoPath: string;
  ref: string;
}

/**
 * Commits all code of an app's folder and makes the folder a repository when it is none yet. The caller holds the folder's
 * lock until it has packed the commit.
 */
export async function materializeLocalGit(cwd: string): Promise<SourceSnapshot> {
  if (!cwd || typeof cwd !== 'string') {
    throw new GitSourceError('deploy requires a `cwd` (local working directory).');
  }
  const repoPath = resolve(cwd);
  if (!statSync(repoPath, { throwIfNoEntry: false })?.isDirectory()) {
    throw new GitSourceError(`cwd does not exist or is not a directory: ${repoPath}`);
  }
  if (!hasAppSource(repoPath)) {
    throw new GitSourceError(
      'This app has no source code yet. Brimlet will not publish its marker and agent instructions over the generated repository.',
    );
  }
  if (isProjectWorkspace(repoPath)) {
    throw new GitSourceError(
      "This folder is the project's workspace, not an app's code — publishing it would replace this app's repository with the whole project. Point the app at its own folder (a subdirectory of this one) and try again.",
    );
  }
  if (!(await isGitRepo(repoPath))) {
    const made = await git(repoPath, ['init', '--quiet']);
    if (!made.ok) throw new GitSourceError(`git init failed: ${gitWords(made)}`);
  }
  await ensureIdentity(repoPath);
  await keepLocalFilesOut(repoPath);
  const added = await git(repoPath, ['add', '-A']);
  if (!added.ok) throw new GitSourceError(`git add failed: ${gitWords(added)}`);
  const message = `Brimlet Quarn deploy ${new Date().toISOString()}`;
  const committed = await git(repoPath, ['commit', '--quiet', '--allow-empty', '-m', message]);
  const ref = await headSha(repoPath);
  // An older commit in place of a refused one would be taken for the present state.
  if (!committed.ok || !ref) {
    const why = gitWords(committed);
    throw new GitSourceError(
      `Couldn't commit this folder's contents${why ? `: ${why}` : ', and git gave no reason.'}`,
    );
  }
  return { repoPath, ref };
}

/**
 * Whether a folder is the place around a project's apps. The app's own marker decides: the project's may have come along
 * with the code.
 */
export const isProjectWorkspace = (folder: string) =>
  existsSync(join(folder, PROJECT_MARKER)) && !existsSync(join(folder, APP_MARKER));

const FALLBACK_IDENTITY = { 'user.name': 'Brimlet Quarn', 'user.email': 'brimlet@localhost' };

/** Lets the user's own git commit here too, on a computer where it was never told who they are. */
async function ensureIdentity(folder: string): Promise<void> {
  for (const [key, value] of Object.entries(FALLBACK_IDENTITY)) {
    if (!(await git(folder, ['config', key])).stdout.trim()) await git(folder, ['config', key, value]);
  }
}
