import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { makeAppFolder } from '@/quarn/daemon/apps/new-app-folder';
import { appsOnDisk } from '@/quarn/daemon/apps/resolve-app';
import { APP_MARKER, isProjectWorkspace, OWNER_MARKERS } from '@/quarn/daemon/server/folder-markers';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { currentBranch, git, gitFile, isPartOf, unfinishedWork } from '@/quarn/daemon/shipping/repository';
import { managedFolder } from '@/quarn/daemon/shipping/undo';
import { isInside } from '@/system/safe-path';
import type { Restorable } from './live-turn';
import type { TurnSnapshot } from './turn-options';

/**
 * An app's marker lies with its code, so a branch that is older than the marker has none. Gives it back to the apps that
 * a turn may change: without it, their folders would count as somebody else's, and nothing of them would be kept.
 */
export async function markAgain(
  daemon: DaemonParts,
  { projectId, cwd, otherFolders = [] }: Partial<TurnSnapshot>,
): Promise<void> {
  const places = [cwd, ...otherFolders.map(({ folder }) => folder)].filter((folder) => folder !== undefined);
  if (!projectId || places.every(isMarked)) return;
  const isMeant = (folder: string) =>
    places.some((place) => isInside(folder, place) || isProjectWorkspace(place));
  for (const { webAppId, folder } of await appsOnDisk(daemon, projectId)) {
    if (isMarked(folder) || !isMeant(folder)) continue;
    if (!(await hadNever(folder)) || !(await staysThere(folder))) continue;
    await makeAppFolder(daemon, { projectId, webAppId }, { localPath: folder, adopt: true });
  }
}

/**
 * An agent that clears an app's folder, or has a generator do so, takes the marker along. Nobody meant that: the app would be a
 * part of its project's folder from then on, and going back in the one would change the other.
 */
export async function putMarkersBack(before: readonly Restorable[]): Promise<void> {
  for (const { folder, point } of before) {
    // On another branch there may never have been one.
    if (managedFolder(folder) === folder || !(await cameFrom(folder, point.ref))) continue;
    for (const marker of OWNER_MARKERS) await git(folder, ['restore', `--source=${point.ref}`, '--', marker]);
  }
}

/** Whether the folder is still on the branch that had a commit, also when that has been reset to an earlier one since. */
async function cameFrom(folder: string, commit: string): Promise<boolean> {
  if (await isPartOf(folder, commit)) return true;
  const branch = await currentBranch(folder);
  if (!branch) return false;
  return (await git(folder, ['merge-base', '--fork-point', branch, commit])).stdout.trim() === commit;
}

const isMarked = (folder: string) => existsSync(join(folder, APP_MARKER));

/** Where somebody has deleted it, the folder is theirs again. */
async function hadNever(folder: string): Promise<boolean> {
  const { ok, stdout } = await git(folder, ['log', '-1', '--format=%H', 'HEAD', '--', APP_MARKER]);
  return ok && stdout.trim() === '';
}

/** In the middle of a rebase or a search through old versions, git would go neither on nor back over a file in its way. */
const staysThere = async (folder: string) =>
  !existsSync(gitFile(folder, 'BISECT_LOG')) && !(await unfinishedWork(folder));
