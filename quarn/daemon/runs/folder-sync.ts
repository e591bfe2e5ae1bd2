import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { AppRecord } from '@/common/records/app';
import { timeLimit } from '@/common/time-limit';
import { hasAppSource } from '@/quarn/daemon/apps/app-source';
import { readAppMarker } from '@/quarn/daemon/apps/app-workspace';
import { appsOnDisk, resolveAppForFolder } from '@/quarn/daemon/apps/resolve-app';
import { type UpstreamLike, upstreamUntil } from '@/quarn/daemon/cloud/upstream';
import { APP_MARKER, PROJECT_MARKER } from '@/quarn/daemon/server/folder-markers';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { isNewsThatTheyPart } from '@/quarn/daemon/shipping/parted-versions';
import { whenAborted } from '@/system/when-aborted';
import { type LiveTurn, tellEnd } from './live-turn';
import { warningCardBlock } from './run-errors.pure';
import { type SyncTarget, sendWork, syncRequest } from './unsent-work';

const DIVERGED = "This app's local folder and Brimlet's copy have diverged — open the app to resolve it.";

/** How long a turn waits for the network before it begins, and before another one may follow it. */
const PATIENCE_MS = 10_000;
/** Without its first code here, an agent would begin the app anew. */
const FIRST_CODE_MS = 60_000;

/**
 * Brings the folders of a turn and their copies on the server together, so that work which nobody watches is there
 * on every device. Only what a person has to settle is said; nothing here ever fails a turn, or keeps it for long: what
 * hasn't arrived by then is left for the next time, and what is being sent goes on.
 */
export function autoSyncFolder(turn: LiveTurn, phase: 'pull' | 'push'): Promise<void> {
  const isFirst = phase === 'pull' && !hasAppSource(turn.opts.cwd ?? '');
  const patience = isFirst ? FIRST_CODE_MS : PATIENCE_MS;
  // Other turns may wait for the same code, so it comes although this one is stopped.
  const work = syncFolders(turn, phase, timeLimit(patience)).catch((error) => {
    console.warn(`[Brimlet Code] auto-${phase} failed (turn continues):`, error);
  });
  return Promise.race([work, whenAborted(timeLimit(patience, turn.control.abort.signal))]);
}

async function syncFolders(turn: LiveTurn, phase: 'pull' | 'push', signal: AbortSignal): Promise<void> {
  const { projectId, webAppId, cwd, otherFolders = [] } = turn.opts;
  const { upstream } = turn.daemon;
  const { syncPull, syncPush } = turn.services;
  if (!(phase === 'pull' ? syncPull : syncPush) || !cwd || !projectId) return;
  const inTime = upstreamUntil(signal, upstream);
  const own = await syncTargets(inTime, projectId, cwd, webAppId);
  const others = otherFolders.flatMap(({ folder, webAppId: app }) =>
    app && !own.some((target) => target.webAppId === app) ? [{ projectId, webAppId: app, folder }] : [],
  );
  const targets = [...own, ...others];
  await Promise.all(
    targets.map(async (target) => {
      try {
        if (phase === 'push') return await sendWork(upstream, target, syncPush);
        const result = await syncPull?.(syncRequest(inTime, target));
        if (result?.ok !== false || result.state !== 'diverged') return;
        // In work on the project, every app of it has its folder there.
        const isAbout = target.webAppId === webAppId || target.folder === cwd || others.includes(target);
        if (!isAbout || !(await isNewsThatTheyPart(target.folder))) return;
        await tellDiverged(turn, target.webAppId, result.message || DIVERGED);
      } catch (error) {
        const app = target.webAppId;
        console.warn(`[Brimlet Code] auto-${phase} failed for ${app} (turn continues):`, error);
      }
    }),
  );
}

/** On a card, which a channel shows beside the answer, while words on the way to it are folded away. */
async function tellDiverged(turn: LiveTurn, webAppId: string, message: string): Promise<void> {
  const { data: app } = await turn.daemon.upstream.call({
    path: upstreamPath('apps', webAppId),
    reads: AppRecord,
  });
  const title = `${app?.name ?? 'An app'} was changed elsewhere, too`;
  await tellEnd(turn, `${title}.${warningCardBlock(title, message)}`);
}

/**
 * Which folders belong to which apps. The project's own folder is never taken for the code of one of them: sent to
 * the server, it would replace that app.
 */
async function syncTargets(
  upstream: UpstreamLike,
  projectId: string,
  folder: string,
  webAppId?: string,
): Promise<SyncTarget[]> {
  const isProjectFolder = existsSync(join(folder, PROJECT_MARKER));
  if (webAppId && !isProjectFolder) return [{ projectId, webAppId, folder }];

  const targets = (await appsOnDisk({ upstream }, projectId)).map((app) => ({ projectId, ...app }));
  if (webAppId) return targets.filter((target) => target.webAppId === webAppId);
  if (targets.length > 0) return targets;

  if (isProjectFolder || !existsSync(join(folder, APP_MARKER))) return [];
  const named = readAppMarker(folder)?.appId;
  if (typeof named === 'string' && named) return [{ projectId, webAppId: named, folder }];
  const { webAppId: only } = await resolveAppForFolder({ upstream }, projectId);
  return only ? [{ projectId, webAppId: only, folder }] : [];
}
