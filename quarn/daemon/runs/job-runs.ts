import { type Handed, lasting, write } from '@/quarn/daemon/outbox/lasting';
import { getUpstream, type UpstreamRequest, type UpstreamResult } from '@/quarn/daemon/server/upstream';
import type { TurnSnapshot } from './turn-options';

/**
 * One lasting row for each piece of work that ran on this device, so that what became of it is known after a restart
 * and on the user's other devices. A turn never waits for its row; what pages ask for fails with its reason.
 */
export interface JobRunRow {
  id: string;
  runKey: string;
  projectId: string | null;
  conversationId: string | null;
  taskId: string | null;
  webAppId: string | null;
  agentType: string | null;
  cwd: string | null;
  status: JobStatus;
  /** The turn's options as JSON, to run it again. */
  optsSnapshot: string | null;
  startedAt: string;
  updatedAt: string;
  endedAt: string | null;
  error: string | null;
}

export type JobStatus = 'queued' | 'running' | 'completed' | 'failed' | 'interrupted';

interface StoredRow {
  id: string;
  run_key: string;
  project_id?: string | null;
  conversation_id?: string | null;
  task_id?: string | null;
  web_app_id?: string | null;
  agent_type?: string | null;
  cwd?: string | null;
  status: JobStatus;
  opts_snapshot?: unknown;
  started_at: string;
  updated_at: string;
  ended_at?: string | null;
  error?: string | null;
}

export interface JobStart {
  runKey: string;
  projectId?: string;
  conversationId?: string;
  taskId?: string;
  webAppId?: string;
  agentType?: string;
  cwd?: string;
  optsSnapshot?: TurnSnapshot;
}

const LIST_LIMIT = 200;

const laneOf = (runKey: string) => `run ${runKey}`;

/** Records that a run has started: in a new row, or in the one that this device has for that key. */
export const createJobRun = (job: JobStart): Handed => recordStart(laneOf(job.runKey), job);

const recordStart = lasting<JobStart>('start of a run', async (job, cloud) => {
  const created = await cloud.call({
    path: '/job-runs',
    method: 'POST',
    body: { ...job, status: 'running' },
  });
  if (created.status !== 409) return created;
  const list = await cloud.call({
    path: '/job-runs',
    query: { limit: LIST_LIMIT, runKey: job.runKey, own: 1 },
  });
  // The same conversation may have run on another device, whose row isn't ours to change.
  const known = rowsOf(list).find((row) => row.run_key === job.runKey);
  if (!known) return list.ok ? created : list;
  // Why the run before it failed says nothing about this one.
  const body = { status: 'running', error: null, optsSnapshot: job.optsSnapshot };
  const changed = await cloud.call({ path: pathOf(known.id), method: 'PATCH', body });
  return changed.ok ? { ...changed, data: known } : changed;
});

const rowsOf = ({ data }: UpstreamResult): StoredRow[] => (Array.isArray(data) ? data : []);

/** `job` is what its start gave. */
export async function markJobStatus(
  job: Pick<Handed, 'id'>,
  runKey: string,
  status: JobStatus,
  error?: string,
): Promise<void> {
  const id = job.id();
  if (id) await write(laneOf(runKey), { path: pathOf(id), method: 'PATCH', body: { status, error } }).answer;
}

export async function getJobRun(id: string): Promise<JobRunRow | undefined> {
  const result = await call<StoredRow>({ path: pathOf(id), method: 'GET' });
  if (!result.ok && result.status !== 404) throw failure(result, `Could not get job run ${id}`);
  return result.data ? rowOf(result.data) : undefined;
}

/** Those of all the user's devices, the latest start first. */
export async function listJobRuns(): Promise<JobRunRow[]> {
  const result = await call<StoredRow[]>({ path: '/job-runs', method: 'GET', query: { limit: LIST_LIMIT } });
  if (!result.ok) throw failure(result, 'Could not list job runs');
  return (result.data ?? []).map(rowOf);
}

/** Closes what a previous process left running. Right only before this one has started anything. */
export async function reconcileInterruptedJobs(): Promise<number> {
  const result = await call<{ reconciled?: number }>({ path: '/job-runs/reconcile', method: 'POST' });
  if (!result.ok || !result.data) throw failure(result, 'Could not reconcile job runs');
  return result.data.reconciled ?? 0;
}

/** The latest of this device's runs that were interrupted: those that a reconciliation has just closed. */
export async function latestInterrupted(count: number): Promise<JobRunRow[]> {
  const result = await call<StoredRow[]>({
    path: '/job-runs',
    method: 'GET',
    query: { limit: LIST_LIMIT, own: 1 },
  });
  if (!result.ok) throw failure(result, 'Could not list job runs');
  return (result.data ?? [])
    .filter(({ status }) => status === 'interrupted')
    .sort((a, b) => b.updated_at.localeCompare(a.updated_at))
    .slice(0, count)
    .map(rowOf);
}

const call = <T>(request: UpstreamRequest) => getUpstream().call<T>(request);
const pathOf = (id: string) => `/job-runs/${encodeURIComponent(id)}`;

const failure = ({ errorMessage, status }: UpstreamResult, sentence: string) =>
  new Error(errorMessage || `${sentence} (upstream ${status}).`);

const rowOf = (row: StoredRow): JobRunRow => ({
  id: row.id,
  runKey: row.run_key,
  projectId: row.project_id ?? null,
  conversationId: row.conversation_id ?? null,
  taskId: row.task_id ?? null,
  webAppId: row.web_app_id ?? null,
  agentType: row.agent_type ?? null,
  cwd: row.cwd ?? null,
  status: row.status,
  optsSnapshot:
    row.opts_snapshot === undefined || row.opts_snapshot === null ? null : JSON.stringify(row.opts_snapshot),
  startedAt: row.started_at,
  updatedAt: row.updated_at,
  endedAt: row.ended_at ?? null,
  error: row.error ?? null,
});
