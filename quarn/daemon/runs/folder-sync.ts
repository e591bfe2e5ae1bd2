import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { folderRowsOf } from '@/quarn/daemon/apps/app-folder-rows.pure';
import { readAppMarker } from '@/quarn/daemon/apps/app-workspace';
import { resolveAppForFolder } from '@/quarn/daemon/apps/resolve-app';
import { APP_MARKER, PROJECT_MARKER } from '@/quarn/daemon/server/folder-markers';
import { getUpstream, type UpstreamLike } from '@/quarn/daemon/server/upstream';
import { type LiveTurn, tell } from './live-turn';
import { type SyncTarget, turnServices } from './turn-services';

const DIVERGED = "This app's local folder and Brimlet's copy have diverged — open the app to resolve it.";

/**
 * Brings the folders of a turn and their copies on the server together, so that work which nobody watches is there
 * on every device. Only what a person has to settle is said; nothing here ever fails a turn.
 */
export async function autoSyncFolder(turn: LiveTurn, phase: 'pull' | 'push'): Promise<void> {
  const { projectId, webAppId, cwd } = turn.opts;
  const sync = phase === 'pull' ? turnServices.syncPull : turnServices.syncPush;
  if (!sync || !cwd || !projectId) return;
  try {
    const targets = await syncTargets(getUpstream(), projectId, cwd, webAppId);
    await Promise.all(
      targets.map(async (target) => {
        try {
          const result = (await sync(target)) as
            | { ok?: boolean; state?: string; message?: string }
            | undefined;
          if (phase === 'pull' && result?.ok === false && result.state === 'diverged') {
            await tell(turn, result.message || DIVERGED);
          }
        } catch (error) {
          const app = target.webAppId;
          console.warn(`[Brimlet Code] auto-${phase} failed for ${app} (turn continues):`, error);
        }
      }),
    );
  } catch (error) {
    console.warn(`[Brimlet Code] auto-${phase} failed (turn continues):`, error);
  }
}

/**
 * Which folders belong to which apps. The project's own folder is never taken for the code of one of them: sent to
 * the server, it would replace that app.
 */
export async function syncTargets(
  upstream: UpstreamLike,
  projectId: string,
  folder: string,
  webAppId?: string,
): Promise<SyncTarget[]> {
  const isProjectFolder = existsSync(join(folder, PROJECT_MARKER));
  if (webAppId && !isProjectFolder) return [{ projectId, webAppId, folder }];

  const linked = await upstream.call({ path: '/app-folders', method: 'GET', query: { project: projectId } });
  const targets = new Map<string, SyncTarget>();
  for (const row of linked.ok ? folderRowsOf(linked.data) : []) {
    const app = row.web_app_id?.trim();
    const path = row.local_path?.trim();
    if (!app || !path || targets.has(app) || !existsSync(path)) continue;
    targets.set(app, { projectId, webAppId: app, folder: path });
  }
  if (webAppId) return [targets.get(webAppId) ?? []].flat();
  if (targets.size > 0) return [...targets.values()];

  if (isProjectFolder || !existsSync(join(folder, APP_MARKER))) return [];
  const named = readAppMarker(folder)?.appId;
  if (typeof named === 'string' && named) return [{ projectId, webAppId: named, folder }];
  const { webAppId: only } = await resolveAppForFolder({ upstream }, projectId);
  return only ? [{ projectId, webAppId: only, folder }] : [];
}
