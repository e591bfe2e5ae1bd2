import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { makeAppFolder } from '@/quarn/daemon/apps/new-app-folder';
import { appsOnDisk } from '@/quarn/daemon/apps/resolve-app';
import { APP_MARKER, isProjectWorkspace } from '@/quarn/daemon/server/folder-markers';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { git, unfinishedWork } from '@/quarn/daemon/shipping/repository';
import { isInside } from '@/system/safe-path';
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

const isMarked = (folder: string) => existsSync(join(folder, APP_MARKER));

/** Where somebody has deleted it, the folder is theirs again. */
async function hadNever(folder: string): Promise<boolean> {
  const { ok, stdout } = await git(folder, ['log', '-1', '--format=%H', 'HEAD', '--', APP_MARKER]);
  return ok && stdout.trim() === '';
}

/** In the middle of a rebase or a search through old versions, git would go neither on nor back over a file in its way. */
const staysThere = async (folder: string) =>
  (await git(folder, ['symbolic-ref', '--quiet', 'HEAD'])).ok && !(await unfinishedWork(folder));
