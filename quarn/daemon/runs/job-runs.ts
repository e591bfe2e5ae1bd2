import type { Change } from '@/common/daemon/kinds';
import { JobRun, Reconciliation } from '@/common/records/job-run';
import { listOf } from '@/common/records/schema';
import { type Handed, lasting, writeToCloud } from '@/quarn/daemon/cloud/lasting';
import type { Outbox } from '@/quarn/daemon/cloud/outbox';
import { type UpstreamLike, type UpstreamResult, whyRefused } from '@/quarn/daemon/cloud/upstream';
import { stateList } from '@/system/state-list';
import type { TurnSnapshot } from './turn-options';

/**
 * One lasting row for each piece of work that ran on this device, so that what became of it is known after a restart
 * and on the user's other devices. A turn never waits for its row; what pages ask for fails with its reason.
 */
export interface JobStart
  extends Partial<
    Pick<JobRun, 'projectId' | 'conversationId' | 'taskId' | 'webAppId' | 'agentType' | 'cwd'>
  > {
  runKey: string;
  optsSnapshot?: TurnSnapshot;
}

const LIST_LIMIT = 200;
const RUNS: readonly Change[] = [{ kind: 'runs' }];

const laneOf = (runKey: string) => `run ${runKey}`;

/** The keys of all runs of this process. */
const begun = new Set<string>();
/**
 * The keys of those under way, also of a process that died. A talk keeps the record of its first turn, and the cloud lists
 * the latest records alone.
 */
const underWay = stateList('runs-under-way.json', (value): value is string => typeof value === 'string');
const allBut = (runKey: string) => underWay.get().filter((key) => key !== runKey);

/** Records that a run has started: in a new row, or in the one that this device has for that key. */
export function createJobRun(outbox: Outbox, job: JobStart): Handed {
  begun.add(job.runKey);
  underWay.set([...allBut(job.runKey), job.runKey]);
  return recordStart(outbox, laneOf(job.runKey), job);
}

const recordStart = lasting<JobStart>('start of a run', async (job, cloud) => {
  const created = await cloud.call({
    path: '/job-runs',
    method: 'POST',
    body: { ...job, status: 'running' },
    changes: RUNS,
  });
  if (created.status !== 409) return created;
  const own = await cloud.call({
    path: '/job-runs',
    query: { limit: LIST_LIMIT, runKey: job.runKey, own: 1 },
    reads: listOf(JobRun),
  });
  // The same conversation may have run on another device, whose row isn't ours to change.
  const known = own.data?.find(({ runKey }) => runKey === job.runKey);
  if (!known) return own.ok ? created : own;
  // Why the run before it failed says nothing about this one.
  const body = { status: 'running', error: null, optsSnapshot: job.optsSnapshot };
  const changed = await cloud.call({ path: pathOf(known.id), method: 'PATCH', body, changes: RUNS });
  return changed.ok ? { ...changed, data: known } : changed;
});

/** `job` is what its start gave. */
export async function markJobStatus(
  outbox: Outbox,
  job: Pick<Handed, 'id'>,
  runKey: string,
  status: NonNullable<JobRun['status']>,
  error?: string,
): Promise<void> {
  underWay.set(allBut(runKey));
  const id = job.id();
  if (!id) return;
  const change = { path: pathOf(id), method: 'PATCH', body: { status, error }, changes: RUNS } as const;
  await writeToCloud(outbox, laneOf(runKey), change).answer;
}

export async function getJobRun(upstream: UpstreamLike, id: string): Promise<JobRun | undefined> {
  const answer = await upstream.call({ path: pathOf(id), reads: JobRun });
  if (!answer.ok && answer.status !== 404) throw failure(answer, `Could not get job run ${id}`);
  return answer.data;
}

/** Those of all the user's devices, the latest start first. */
export async function listJobRuns(upstream: UpstreamLike, query = {}): Promise<JobRun[]> {
  const answer = await upstream.call({
    path: '/job-runs',
    query: { limit: LIST_LIMIT, ...query },
    reads: listOf(JobRun),
  });
  if (!answer.ok) throw failure(answer, 'Could not list job runs');
  return answer.data;
}

/** Closes what a previous process left running. Right only before this one has started anything. */
export async function reconcileInterruptedJobs(upstream: UpstreamLike): Promise<number> {
  const answer = await upstream.call({
    path: '/job-runs/reconcile',
    method: 'POST',
    changes: RUNS,
    reads: Reconciliation,
  });
  if (!answer.ok) throw failure(answer, 'Could not reconcile job runs');
  underWay.set(underWay.get().filter((key) => begun.has(key)));
  return answer.data.reconciled;
}

/** This device's runs that a previous process left running. */
export async function listLeftRunning(upstream: UpstreamLike): Promise<JobRun[]> {
  const latest = await listJobRuns(upstream, { own: 1 });
  const unlisted = underWay.get().filter((key) => !latest.some(({ runKey }) => runKey === key));
  const older = await Promise.all(unlisted.map((runKey) => listJobRuns(upstream, { runKey, own: 1 })));
  const isLeft = ({ runKey, status }: JobRun) => status === 'running' && !begun.has(runKey);
  return [...latest, ...older.flat()].filter(isLeft);
}

/**
 * Asks for the end of a run that another computer has. Its record carries that there: a reason why it ends, while it still
 * runs. The next run under that name begins without it.
 */
export const wantEnd = (upstream: UpstreamLike, { id }: Pick<JobRun, 'id'>) =>
  upstream.call({
    path: pathOf(id),
    method: 'PATCH',
    body: { error: 'Its owner has stopped it on another computer.' },
    changes: RUNS,
  });

/** Whether a run of this computer was to end. */
export async function isEndWanted(upstream: UpstreamLike, runKey: string): Promise<boolean> {
  const own = await listJobRuns(upstream, { runKey, own: 1 });
  return own.some((job) => job.runKey === runKey && job.status === 'running' && Boolean(job.error));
}

const pathOf = (id: string) => `/job-runs/${encodeURIComponent(id)}`;

const failure = (answer: UpstreamResult, sentence: string) =>
  new Error(whyRefused(answer, `${sentence} (upstream ${answer.status}).`));
