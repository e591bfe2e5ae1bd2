import { setTimeout as sleep } from 'node:timers/promises';
import type { ActiveRunSummary } from '@/common/daemon/active-run';
import { recordOf } from '@/common/daemon/json.pure';
import { JobRun } from '@/common/records/job-run';
import { id, listOf, type Read, record, text } from '@/common/records/schema';
import { readTime } from '@/common/text/relative-time.pure';
import { byCloudClock } from '@/quarn/daemon/cloud/arrival.pure';
import { cloudCache } from '@/quarn/daemon/cloud/cloud-cache';
import { CloudRefusal, type UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { Refusal } from '@/quarn/daemon/server/respond';
import { atMost } from '@/system/at-most';
import { announceChange } from '@/system/changes';
import { ttlCache } from '@/system/ttl-cache';
import { getJobRun, listJobRuns, wantEnd } from './job-runs';
import { projectChannelRunKey } from './project-channel-turn';
import type { TurnSnapshot } from './turn-options';

/** An agent at work, as far as its task and conversation are concerned. */
export type WorkingRun = Pick<
  ActiveRunSummary,
  | 'subtaskId'
  | 'parentTaskId'
  | 'projectTaskId'
  | 'conversationId'
  | 'projectChannelId'
  | 'taskId'
  | 'threadTaskId'
  | 'webAppId'
  | 'role'
  | 'agent'
  | 'startedAt'
> & { projectId?: string };

/** What another of the user's computers does. */
export type RunElsewhere = WorkingRun & Pick<JobRun, 'id'>;

/** No run lasts so long: its computer went away in the middle and hasn't been back. */
export const LOST_AFTER_MS = 24 * 60 * 60_000;
/** An agent that was stopped has ended by then, or its computer doesn't answer. */
export const ENDED_AFTER_MS = 60_000;

const Talk = record({ id: id(), last_message_at: text() });
type Talk = Read<typeof Talk>;

/** Runs of computers that don't answer. Whatever is done there, nobody waits for it any more. */
const unanswered = new Set<string>();

/** There can be many talks. */
const inTurn = atMost(8);

/**
 * What the user's other computers are at. Rejects when that can't be found out. `runKeys`: what is in question. A talk keeps
 * the record of its first turn, and the list ends with the latest records.
 */
export async function readRunsElsewhere(
  upstream: UpstreamLike,
  runKeys: readonly string[] = [],
): Promise<RunElsewhere[]> {
  const found = await Promise.all([
    readListed(upstream),
    ...runKeys.map((runKey) => inTurn(() => readListed(upstream, { runKey }))),
  ]);
  return [...new Map(found.flat().map((run) => [run.id, run])).values()];
}

/**
 * Where somebody has written lately in a project, or about an app of it: only there can agents be at work. Whoever looks for
 * all of them names these talks as well.
 */
export async function recentTalks(
  upstream: UpstreamLike,
  of: { project: string } | { webAppId: string },
): Promise<string[]> {
  const read = async (path: string, toKey: (id: string) => string) => {
    const { data = [] } = await upstream.call({ path, query: of, reads: listOf(Talk) });
    const isRecent = ({ last_message_at }: Talk) => Date.now() - readTime(last_message_at) < LOST_AFTER_MS;
    return data.filter(isRecent).map(({ id }) => toKey(id));
  };
  const [talks, channels] = await Promise.all([
    read('/conversations', (id) => id),
    'project' in of ? read('/project-channels', projectChannelRunKey) : [],
  ]);
  return [...talks, ...channels];
}

async function readListed(upstream: UpstreamLike, query: { runKey?: string } = {}): Promise<RunElsewhere[]> {
  const running = await runningJobs(upstream, query);
  if (running.length === 0) return [];
  // Asked afterwards: what has begun here meanwhile is no other computer's.
  const own = new Set((await listJobRuns(upstream, { ...query, own: 1 })).map(({ id }) => id));
  const others = running.filter(({ id }) => !own.has(id));
  // Begun anew, which only a computer that is there again can do.
  for (const { id, error } of others) if (!error) unanswered.delete(id);
  return others.filter(({ id }) => !unanswered.has(id)).map(toRun);
}

/** All of them are long to read, with what each was asked. Whether one goes on, and who answers in one talk, is quickly said. */
const listed = ttlCache(15_000, (upstream: UpstreamLike) => readListed(upstream));
const answering = cloudCache(4_000, (upstream, runKey) => readListed(upstream, { runKey }));
const goingOn = cloudCache(4_000, isGoingOn);

async function isGoingOn(upstream: UpstreamLike, id: string): Promise<boolean> {
  return (await getJobRun(upstream, id))?.status === 'running' && !unanswered.has(id);
}

/** The same, asked again at most every few seconds. It is for showing; whoever writes by it reads anew. */
export const runsElsewhere = {
  /** `runKey`: of the talk in question, where others may just have begun, or under a record from long ago. */
  async get(upstream: UpstreamLike, runKey?: string): Promise<RunElsewhere[]> {
    const [known, begun] = await Promise.all([
      listed.get(upstream),
      runKey ? answering.get(upstream, runKey) : [],
    ]);
    const others = known.filter(({ id }) => !begun.some((run) => run.id === id));
    const still = await Promise.all(others.map(({ id }) => goingOn.get(upstream, id)));
    return [...begun, ...others.filter((_, index) => still[index])];
  },
  forget() {
    for (const cache of [listed, answering, goingOn]) cache.forget();
  },
};

/** A page that asks who works somewhere shows what this computer does there, also while the cloud is slow. */
const SOON_MS = 2_000;

/** Those that are known soon. */
export const runsKnownElsewhere = (
  upstream: UpstreamLike,
  runKey?: string,
): Promise<readonly RunElsewhere[]> =>
  Promise.race([runsElsewhere.get(upstream, runKey), sleep(SOON_MS, [], { ref: false })]).catch(() => []);

/** A computer that is online hears of it within seconds, and gives its agent ten more to end by itself. */
const ANSWER_MS = 20_000;
const LOOK_MS = 1_000;

/** Resolves once no other computer is at it, or none can be asked. */
export async function untilFreeElsewhere(
  upstream: UpstreamLike,
  isMeant: (run: RunElsewhere) => boolean,
): Promise<void> {
  while ((await runsElsewhere.get(upstream).catch(() => [])).some(isMeant))
    await sleep(LOOK_MS, undefined, { ref: false });
}

/** Whether another computer was at work on it, whose agent has now ended. Rejects where that computer doesn't answer. */
export async function endElsewhere(
  upstream: UpstreamLike,
  runKey: string,
  isMeant: (run: RunElsewhere) => boolean,
): Promise<boolean> {
  const meant = (await readRunsElsewhere(upstream, [runKey]).catch(() => [])).filter(isMeant);
  return (await endRunsElsewhere(upstream, meant)) > 0;
}

/** Has other computers end their agents, and resolves once they have. Gives how many that were. */
export async function endRunsElsewhere(
  upstream: UpstreamLike,
  meant: readonly RunElsewhere[],
): Promise<number> {
  if (meant.length === 0) return 0;
  await Promise.all(meant.map((run) => wantEnd(upstream, run)));
  let left = meant;
  const look = async () => {
    const still = await Promise.all(left.map(({ id }) => isGoingOn(upstream, id)));
    left = left.filter((_, index) => still[index]);
    return left.length > 0;
  };
  try {
    await untilEnded(look, () => {
      for (const { id } of left) unanswered.add(id);
    });
  } finally {
    runsElsewhere.forget();
    announceChange({ kind: 'runs' });
  }
  return meant.length;
}

/** Waits for an agent of another computer. Where that doesn't answer, it is given up, and whoever has stopped it is told. */
export async function untilEnded(isStill: () => Promise<boolean>, giveUp: () => void): Promise<void> {
  for (const until = Date.now() + ANSWER_MS; Date.now() < until; ) {
    await sleep(LOOK_MS);
    if (!(await isStill().catch(() => true))) return;
  }
  giveUp();
  throw new Refusal(UNANSWERED, 504, 'agent_busy');
}

const UNANSWERED =
  'The computer that works on this doesn’t answer. Its agent ends as soon as that computer is online again.';

async function runningJobs(upstream: UpstreamLike, query: { runKey?: string }): Promise<JobRun[]> {
  const answer = await upstream.call({
    path: '/job-runs',
    query: { limit: 200, ...query },
    reads: listOf(JobRun),
  });
  if (!answer.ok) throw new CloudRefusal(answer, 'What other computers do can’t be read. Try again.');
  const now = byCloudClock(Date.now(), answer);
  const isLost = ({ updatedAt, error }: JobRun) =>
    now - readTime(updatedAt) > (error ? ENDED_AFTER_MS : LOST_AFTER_MS);
  return answer.data.filter((job) => job.status === 'running' && !isLost(job));
}

function toRun({
  id,
  optsSnapshot,
  projectId,
  conversationId,
  taskId,
  webAppId,
  agentType,
  updatedAt,
}: JobRun): RunElsewhere {
  const turn: Partial<TurnSnapshot> = recordOf(optsSnapshot);
  const { subtaskId, parentTaskId, projectTaskId, threadTaskId, projectChannelId, role } = turn;
  return {
    id,
    projectId: projectId ?? undefined,
    taskId: taskId ?? undefined,
    threadTaskId,
    webAppId: webAppId ?? undefined,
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
