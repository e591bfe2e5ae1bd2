import { focusManager, hashKey, notifyManager, type Query, QueryClient } from '@tanstack/react-query';
import type { Change } from '@/common/daemon/kinds';
import { to } from '@/common/daemon/routes';
import { changedBy } from '@/common/daemon/routes/news';
import { isRecent } from '@/common/time-limit';
import { quarnApi } from './desktop-api';

/** For whoever comes back to a page: they see something at once. */
const KEEP_MS = 60_000;
/** News come in groups. One read answers them all. */
const GATHER_MS = 30;
/** An agent at work says and does something many times a second. */
const TALK_REST_MS = 250;

/**
 * All that this window has read. Whoever reads the same shares one request and one answer, and equal answers stay the
 * same objects, so that nothing that shows them draws again. While nobody sees the window it rests, and catches up as
 * soon as it is seen.
 */
export const reads = new QueryClient({
  defaultOptions: { queries: { gcTime: KEEP_MS, retry: false, networkMode: 'always' } },
});

/** Another user or project: whatever was read before is about the wrong one. */
export function clearSharedReads(): void {
  reads.removeQueries({ type: 'inactive' });
  void reads.resetQueries();
}

/** How much longer a read rests that is done every `ms` at most. */
export const restOf = ({ state: { dataUpdatedAt } }: Query, ms: number): number =>
  isRecent(dataUpdatedAt, ms) ? dataUpdatedAt + ms - Date.now() : 0;

const planned = new WeakMap<Query, Promise<void>>();

/** Reads again, after the read that is under way: that one may have begun before what it should tell. */
export function readAgain(read: Query | undefined, inMs = 0): Promise<void> {
  if (!read) return Promise.resolve();
  const again = async () => {
    if (inMs > 0) await new Promise((done) => setTimeout(done, inMs));
    await read.promise?.catch(() => {});
    planned.delete(read);
    if (read.isActive()) await read.fetch().catch(() => {});
  };
  const plan = planned.get(read) ?? again();
  planned.set(read, plan);
  return plan;
}

/** What was refused may be answered now; also what is still under way, and was asked for before. */
export function readFailedAgain(): void {
  for (const read of reads.getQueryCache().findAll({ type: 'active' })) {
    const underWay = read.promise?.catch(() => {}) ?? Promise.resolve();
    void underWay.then(() => read.state.error && readAgain(read));
  }
}

export const readOf = (key: string): Query | undefined => reads.getQueryCache().get(hashKey([key]));

/** What the cache has to know of a read. */
export interface ReadMeta extends Record<string, unknown> {
  /** Whether its answer may be another one after a change. */
  isOldAfter: (change: Change) => boolean;
}

/** Reads what is on screen again, as far as it shows what was changed. */
export function renewReads(change: Change): void {
  const active = reads.getQueryCache().findAll({ type: 'active' });
  for (const read of active) {
    if (!(read.meta as ReadMeta | undefined)?.isOldAfter(change)) continue;
    const alsoHidden = read.observers.some(({ options }) => options.refetchIntervalInBackground);
    if (!alsoHidden && !focusManager.isFocused()) continue;
    const rest = change.kind === 'talk' ? restOf(read, TALK_REST_MS) : 0;
    void readAgain(read, Math.max(GATHER_MS, rest));
  }
}

function hearOfChanges(): void {
  const api = quarnApi();
  api?.onChanged(renewReads);
  api?.onTasksChanged(({ taskId, parentTaskId, projectId }) => {
    for (const id of new Set([taskId, parentTaskId])) {
      if (id) renewReads({ kind: 'tasks', of: { taskId: id, projectId } });
    }
  });
  let latest = '';
  api?.onDeployProgress(({ projectId, deployId, status }) => {
    // It also tells how far a build has come, which changes nothing else.
    if (latest === `${deployId} ${status}`) return;
    latest = `${deployId} ${status}`;
    for (const change of changedBy('POST', to('/projects/:projectId/deploy', { projectId })))
      renewReads(change);
  });
}

if (typeof window !== 'undefined') {
  reads.mount();
  // An answer is on screen with the next picture, and not one later.
  notifyManager.setScheduler(queueMicrotask);
  hearOfChanges();
}
