import type { ActiveRunSummary } from '@/common/daemon/active-run';
import { recordOf } from '@/common/daemon/json.pure';
import { JobRun } from '@/common/records/job-run';
import { listOf } from '@/common/records/schema';
import { readTime } from '@/common/text/relative-time.pure';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { ttlCache } from '@/system/ttl-cache';
import type { TurnSnapshot } from './turn-options';

/** An agent at work, as far as its task and conversation are concerned. */
export type WorkingRun = Pick<
  ActiveRunSummary,
  | 'subtaskId'
  | 'parentTaskId'
  | 'projectTaskId'
  | 'conversationId'
  | 'projectChannelId'
  | 'role'
  | 'agent'
  | 'startedAt'
>;

/** No run lasts so long: its computer went away in the middle and hasn't been back. */
const LOST_AFTER_MS = 24 * 60 * 60_000;

/** What the user's other computers are at. Rejects when that can't be found out. */
export async function readRunsElsewhere(upstream: UpstreamLike): Promise<WorkingRun[]> {
  const [all, own] = await Promise.all([runningJobs(upstream), runningJobs(upstream, { own: 1 })]);
  const ownIds = new Set(own.map(({ id }) => id));
  return all.filter(({ id }) => !ownIds.has(id)).map(toRun);
}

/** The same, asked again at most every few seconds. It is for showing; whoever writes by it reads anew. */
export const runsElsewhere = ttlCache(15_000, readRunsElsewhere);

async function runningJobs(upstream: UpstreamLike, query: Record<string, unknown> = {}): Promise<JobRun[]> {
  const answer = await upstream.call({
    path: '/job-runs',
    query: { limit: 200, ...query },
    reads: listOf(JobRun),
  });
  if (!answer.ok) throw new Error(answer.errorMessage);
  return answer.data.filter(
    ({ status, updatedAt }) => status === 'running' && !(Date.now() - readTime(updatedAt) > LOST_AFTER_MS),
  );
}

function toRun({ optsSnapshot, conversationId, agentType, updatedAt }: JobRun): WorkingRun {
  const turn: Partial<TurnSnapshot> = recordOf(optsSnapshot);
  const { subtaskId, parentTaskId, projectTaskId, projectChannelId, role } = turn;
  return {
    subtaskId,
    parentTaskId,
    projectTaskId,
    projectChannelId,
    role,
    conversationId: conversationId ?? undefined,
    agent: agentType ?? undefined,
    // A row is taken up again for the next run under the same name.
    startedAt: readTime(updatedAt),
  };
}
