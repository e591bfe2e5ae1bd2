import { recordOf } from '@/common/daemon/json.pure';
import { dictionary, id, readAs, record, textOr } from '@/common/records/schema';
import { messageOf } from '@/common/text/error-message.pure';
import { hasAppSource } from '@/quarn/daemon/apps/app-source';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { isAsSent } from '@/quarn/daemon/shipping/git-push';
import { type SyncRequest, syncChanges } from '@/quarn/daemon/shipping/git-sync';
import { settleFailedSyncs } from '@/quarn/daemon/shipping/tracked-sync';
import { brimletFile } from '@/system/home-paths';
import { readJsonFile, updateJsonFile } from '@/system/json-file';
import { activeRuns } from './active-runs';

/**
 * Work of agents that couldn't be sent to the cloud, and so is on this computer only. Its owner reads that where the app
 * is shown, and it is sent as soon as that is possible, also when the app was closed meanwhile.
 */
const UnsentWork = record({ folder: id(), webAppId: id(), projectId: textOr(''), reason: textOr('') });
/** By app. */
const UnsentList = dictionary(UnsentWork);

export interface SyncTarget {
  projectId: string;
  webAppId: string;
  folder: string;
}

export const syncRequest = (
  upstream: UpstreamLike,
  { projectId, webAppId: target, folder: cwd }: SyncTarget,
): SyncRequest => ({ upstream, projectId, target, cwd });

const RETRY_MS = 2 * 60_000;

const listFile = () => brimletFile('unsent-work.json');
const readUnsent = async () => readAs(UnsentList, await readJsonFile(listFile())) ?? {};

/** Sends what an agent has changed in an app's folder; fails with the reason when that can't be done now. */
export async function sendWork(
  upstream: UpstreamLike,
  target: SyncTarget,
  send = syncChanges,
): Promise<void> {
  try {
    await send(syncRequest(upstream, target));
    settleFailedSyncs(target.projectId, target.webAppId);
    await note(target);
  } catch (error) {
    if (hasAppSource(target.folder)) await note(target, messageOf(error));
    throw error;
  }
}

async function note(target: SyncTarget, reason?: string): Promise<void> {
  const { webAppId } = target;
  if (!reason && !(await readUnsent())[webAppId]) return;
  await updateJsonFile(listFile(), (stored) => {
    const { [webAppId]: _, ...others } = recordOf(stored);
    return reason ? { ...others, [webAppId]: { ...target, reason } } : others;
  });
}

/** Why the cloud lacks the newest work on an app; nothing when it has it, however it got there. */
export async function whyUnsent(webAppId: string): Promise<string | undefined> {
  const work = (await readUnsent())[webAppId];
  if (!work || !hasAppSource(work.folder)) return undefined;
  if (!(await isAsSent(work.folder))) return work.reason;
  // What is changed from now on is no unsent work yet.
  await note(work);
}

export async function sendUnsentWork(upstream: UpstreamLike, send = syncChanges): Promise<void> {
  for (const work of Object.values(await readUnsent())) {
    // What an agent is in the middle of is sent when it is done.
    if ([...activeRuns.values()].some(({ projectId }) => projectId === work.projectId)) continue;
    const app = await upstream.call({ path: upstreamPath('apps', work.webAppId) });
    if (app.ok) await sendWork(upstream, work, send).catch(() => {});
  }
}

export function keepSending(upstream: UpstreamLike): void {
  let isSending = false;
  setInterval(async () => {
    if (isSending) return;
    isSending = true;
    await sendUnsentWork(upstream).catch((error) =>
      console.warn('[Brimlet Code] Could not send unsent work:', error),
    );
    isSending = false;
  }, RETRY_MS).unref();
}
