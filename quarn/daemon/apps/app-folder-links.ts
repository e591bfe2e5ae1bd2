import { existsSync, statSync } from 'node:fs';
import { AppList } from '@/common/records/app';
import { AppFolder, type AppFolderLink, AppFolders } from '@/common/records/app-folder';
import type { UpstreamLike, UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import { soon } from '@/quarn/daemon/server/known-apps';
import { hasAppSource } from './app-source';
import { appFolderOwner } from './app-workspace';
import { type FolderFilter, foldersHere, markedFolders, rememberFolders } from './folders-here';

/**
 * Which folder of this computer belongs to which app, as the cloud remembers it, with what only this computer knows. A
 * folder whose link was lost (the cloud was out of reach, the owner moved it) is linked again on the way.
 */

export async function listAppFolders(
  upstream: UpstreamLike,
  filter: FolderFilter,
): Promise<UpstreamResult<AppFolder[]>> {
  const asked = upstream.call({ path: '/app-folders', query: { ...filter }, reads: AppFolders });
  const here = (await soon(asked)) ? [] : await foldersHere(filter);
  if (here.length > 0) return { ok: true, status: 200, data: withLocalState(here) };
  const answer = await asked;
  if (!answer.ok) return answer;
  const rows = answer.data;
  const found = filter.project ? await relinkFolders(upstream, filter.project, rows, filter.webAppId) : [];
  const again = new Set(found.map(({ web_app_id }) => web_app_id));
  const kept = rows.filter(({ web_app_id }) => !again.has(web_app_id));
  const links = [...kept, ...found];
  await rememberFolders(links);
  return { ...answer, data: withLocalState(links) };
}

/** The folder that the app has on this computer, wherever its owner chose it; nothing when it is gone. */
export async function linkedAppFolder(
  upstream: UpstreamLike,
  project: string,
  webAppId: string,
): Promise<string | undefined> {
  const { data } = await listAppFolders(upstream, { project, webAppId });
  const paths = (data ?? []).flatMap((row) => (row.web_app_id === webAppId && row.local_path) || []);
  return paths.find((path) => appFolderOwner(path) === webAppId);
}

/** Plans wait for it before they start. */
const LINK_LIMIT_MS = 10_000;

export const linkAppFolder = (
  upstream: UpstreamLike,
  body: { projectId: string; webAppId: string; localPath: string },
): Promise<UpstreamResult<AppFolder>> =>
  upstream.call({
    path: '/app-folders',
    method: 'PUT',
    body,
    changes: [{ kind: 'app-folders', of: { projectId: body.projectId, appId: body.webAppId } }],
    reads: AppFolder,
    signal: AbortSignal.timeout(LINK_LIMIT_MS),
  });

function withLocalState(rows: readonly AppFolderLink[]): AppFolder[] {
  return rows.map((row) => {
    const { local_path: path } = row;
    const exists = Boolean(path && existsSync(path));
    return { ...row, exists, has_source: Boolean(path && exists && hasAppSource(path)) };
  });
}

/** Folders already reported as a deleted app's; this list is asked for every few seconds. */
const announced = new Set<string>();

/** Only a folder that Brimlet marked itself, right inside the project's, is ever linked. */
async function relinkFolders(
  upstream: UpstreamLike,
  projectId: string,
  rows: readonly AppFolderLink[],
  onlyApp?: string,
): Promise<AppFolderLink[]> {
  const linked: AppFolderLink[] = [];
  try {
    const known = new Set(
      rows.filter(({ local_path }) => mayStillExist(local_path)).map((row) => row.web_app_id),
    );
    const orphans = markedFolders(projectId, onlyApp).filter(({ appId }) => !known.has(appId));
    const live = orphans.length > 0 ? await liveAppIds(upstream, projectId) : undefined;
    for (const { appId, path } of orphans) {
      if (live && !live.has(appId)) {
        if (!announced.has(path)) {
          console.log(
            `[Brimlet Code] Folder ${path} names app ${appId}, which no longer exists in this project — leaving it alone.`,
          );
        }
        announced.add(path);
        continue;
      }
      announced.delete(path);
      const { data } = await linkAppFolder(upstream, { projectId, webAppId: appId, localPath: path });
      if (!data) continue;
      console.log(`[Brimlet Code] Re-registered app folder ${appId} -> ${path}`);
      linked.push(data);
    }
  } catch (error) {
    console.warn('[Brimlet Code] Could not link an app to its folder again:', error);
  }
  return linked;
}

/** A folder that can't be looked at, as on a drive that sleeps, is not given up: its link could not be brought back. */
function mayStillExist(path: string | null | undefined): boolean {
  if (!path) return false;
  try {
    return statSync(path, { throwIfNoEntry: false }) !== undefined;
  } catch {
    return true;
  }
}

/** Nothing when nobody could say; that is not the same as none. */
async function liveAppIds(upstream: UpstreamLike, project: string): Promise<Set<string> | undefined> {
  const { data: apps } = await upstream.call({ path: '/apps', query: { project }, reads: AppList });
  return apps && new Set(apps.map(({ id }) => id));
}
