import { statSync } from 'node:fs';
import { resolve } from 'node:path';
import { SENT_VERSION } from '@/common/apps/source-sync';
import { hasAppSource } from '@/quarn/daemon/apps/app-source';
import { isProjectWorkspace } from '@/quarn/daemon/server/folder-markers';
import { keepLocalFilesOut, stageAll } from './own-files';
import {
  ensureRepository,
  GitSourceError,
  git,
  gitWords,
  headSha,
  unfinishedWork,
  WRITTEN_AT_ONCE,
} from './repository';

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
  await ensureRepository(repoPath);
  const unfinished = await unfinishedWork(repoPath);
  if (unfinished) throw new GitSourceError(unfinished);
  await keepLocalFilesOut(repoPath);
  const added = await stageAll(repoPath);
  if (!added.ok) throw new GitSourceError(`git add failed: ${gitWords(added)}`);
  const message = `${SENT_VERSION} ${new Date().toISOString()}`;
  const commit = [...WRITTEN_AT_ONCE, 'commit', '--quiet', '--allow-empty', '-m', message];
  const committed = await git(repoPath, commit);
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
