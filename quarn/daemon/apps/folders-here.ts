import { existsSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { AppFolderLink } from '@/common/records/app-folder';
import { readKnownApps, rememberApps } from '@/quarn/daemon/server/known-apps';
import { appFolderOwner, findMarkedApp, findProjectFolder, readAppMarker } from './app-workspace';

/**
 * Which folder belongs to which app as far as this computer can tell by itself, for while the cloud is away. Folders in
 * the usual place are found by their markers; where the owner chose another place, it is remembered.
 */

export interface FolderFilter {
  project?: string;
  webAppId?: string;
}

export const rememberFolders = (rows: readonly AppFolderLink[]): Promise<void> =>
  rememberApps(
    new Map(
      rows.flatMap(({ web_app_id: app, local_path: folder }) =>
        app && folder && existsSync(folder) ? [[app, { folder }]] : [],
      ),
    ),
  );

export async function foldersHere({ project, webAppId }: FolderFilter): Promise<AppFolderLink[]> {
  const found = new Map<string, string>();
  if (project) for (const { appId, path } of markedFolders(project)) found.set(appId, path);
  else if (webAppId) {
    const path = findMarkedApp({ home: homedir() }, webAppId);
    if (path) found.set(webAppId, path);
  }
  for (const [app, { folder: path }] of await readKnownApps()) {
    const marker = path ? readAppMarker(path) : undefined;
    if (path && marker?.appId === app && (!project || marker.projectId === project)) found.set(app, path);
  }
  return [...found].flatMap(([app, path]) =>
    !webAppId || app === webAppId ? [{ web_app_id: app, local_path: path }] : [],
  );
}

/** Those right inside the project's own. */
export function markedFolders(projectId: string, onlyApp?: string): { appId: string; path: string }[] {
  const folder = findProjectFolder({ home: homedir() }, projectId);
  if (!folder) return [];
  return readdirSync(folder)
    .filter((name) => !name.startsWith('.'))
    .flatMap((name) => {
      const path = join(folder, name);
      const appId = appFolderOwner(path);
      return appId && (!onlyApp || appId === onlyApp) ? [{ appId, path }] : [];
    });
}
