'use client';

import { useMemo, useState } from 'react';
import type { Subject } from '@/common/daemon/kinds';
import type { AiAgentTask, TaskArtifact, TaskStep } from '@/common/records/ai-agent-task';
import type { AiRequest } from '@/common/records/ai-request';
import {
  getAiAgentTaskById,
  getAiAgentTaskHistoryWithSteps,
  getAiAgentTaskSteps,
} from '@/src/actions/ai-agent-tasks';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { madeFilesNow } from '@/src/components/files/made-files';
import { readAgain, readOf } from '@/src/quarn-client/reads';
import { keptData } from '@/src/quarn-client/shared-read';
import { prepareCards } from './cards/registry';
import { readTaskRequests } from './questions/requests/request-routing';

export interface ThreadEntry {
  task: AiAgentTask;
  steps: readonly TaskStep[];
  artifacts: readonly TaskArtifact[];
  /** Why its steps aren't there. */
  unread?: string;
}

const LIVE_MS = 2_500;
/** Others may ask for more in a thread that rests. */
const RESTING_MS = 15_000;
const WORKING = ['pending', 'in_progress', 'waiting_human'];
/** A change names one task of a thread. */
const ABOUT = { kind: 'ai-tasks' } as const;
const NOTHING: readonly never[] = [];

export const isWorking = ({ status }: Pick<AiAgentTask, 'status'>) => WORKING.includes(status);

async function readThread(taskId: string) {
  const [{ primary_task, follow_up_tasks }] = await Promise.all([
    getAiAgentTaskHistoryWithSteps(taskId),
    prepareCards(),
  ]);
  const withFiles = async <T extends Pick<ThreadEntry, 'artifacts'>>(entry: T) => ({
    ...entry,
    artifacts: await madeFilesNow(entry.artifacts),
  });
  const [{ artifacts }, ...followUps] = await Promise.all([
    withFiles(primary_task),
    ...follow_up_tasks.map(withFiles),
  ]);
  return { artifacts, followUps };
}

const readRequests = async (taskIds: readonly string[]) =>
  (await Promise.all(taskIds.map(readTaskRequests))).flat();

const keyOf = (taskId: string) => `ai-agent-tasks/${taskId}`;
const stepsOf = (taskId: string) => `${keyOf(taskId)}/steps`;
const threadOf = (taskId: string) => `${keyOf(taskId)}/thread`;

/** A task that has just ended is told to be over together with its last words and what it made. */
async function readTask(taskId: string): Promise<AiAgentTask> {
  const task = await getAiAgentTaskById(taskId);
  const known = keptData<AiAgentTask>(keyOf(taskId));
  if (known && isWorking(known) && !isWorking(task)) {
    await Promise.all([stepsOf(taskId), threadOf(taskId)].map((key) => readAgain(readOf(key))));
  }
  return task;
}

/** A read that looks more often while work goes on. */
function useKept<T>(
  key: string,
  read: () => Promise<T>,
  live: (data: T | null) => boolean,
  about: Subject = ABOUT,
) {
  const kept = useCloudRead(key, read, { about, refreshMs: RESTING_MS });
  useCloudRead(live(kept.data) ? key : null, read, { about, refreshMs: LIVE_MS });
  return kept;
}

/** What the agents of an AI task did so far. */
export const useTaskSteps = (taskId: string, live: (steps: readonly TaskStep[] | null) => boolean) =>
  useKept(stepsOf(taskId), () => getAiAgentTaskSteps(taskId), live, { kind: 'talk', of: { taskId } });

/**
 * An AI task with all that followed on it, kept fresh. Any task of the thread may be named; the title is there
 * first, the steps and the rest as they come.
 */
export function useAiTask(taskId: string) {
  const named = useCloudRead(keyOf(taskId), () => readTask(taskId), { about: ABOUT });
  const first = named.data?.primary_task_id ?? taskId;
  const head = useKept(
    keyOf(first),
    () => readTask(first),
    (task) => task !== null && isWorking(task),
  );
  const thread = useKept(
    threadOf(first),
    () => readThread(first),
    (data) => isLive(head.data, data?.followUps),
  );
  const steps = useTaskSteps(first, () => isLive(head.data));
  const ids = [first, ...(thread.data?.followUps ?? []).map(({ task }) => task.id)];
  // Once it is known who else may ask something here: their cards then come together.
  const requests = useCloudRead(
    thread.loading ? null : `${threadOf(first)}/requests ${ids.join(' ')}`,
    () => readRequests(ids),
    {
      about: ABOUT,
      refreshMs: isLive(head.data, thread.data?.followUps) ? LIVE_MS : RESTING_MS,
      keepsLast: true,
    },
  );
  const reload = () => {
    for (const read of [head, steps, thread, requests]) read.reload();
  };
  const [sent, setSent] = useState<string>();
  /** Sent from here, and not yet in the thread as it was read last. */
  const [unread, setUnread] = useState<AiAgentTask | null>(null);
  const task = head.data;
  const own = steps.data ?? NOTHING;
  const artifacts = thread.data?.artifacts ?? NOTHING;
  const read: readonly ThreadEntry[] = thread.data?.followUps ?? NOTHING;
  if (unread && read.some((entry) => entry.task.id === unread.id)) setUnread(null);
  const followUps = useMemo(
    () => (unread ? [...read, { task: unread, steps: NOTHING, artifacts: NOTHING }] : read),
    [read, unread],
  );
  return {
    task,
    /** The task and what followed on it, the latest last. None before the task is there. */
    entries: useMemo<readonly ThreadEntry[]>(
      () => (task ? [{ task, steps: own, artifacts }, ...followUps] : NOTHING),
      [task, own, artifacts, followUps],
    ),
    error: task ? null : (head.error ?? named.error),
    steps: own,
    /** Why something of the thread isn't there at all. */
    stepsError: unreadOf(steps) ?? unreadOf(thread) ?? unreadOf(requests) ?? unreadStepsOf(followUps),
    isLoadingSteps: steps.loading,
    artifacts,
    followUps,
    requests: requests.data ?? (NOTHING as readonly AiRequest[]),
    isLoadingFollowUps: thread.loading || (requests.loading && requests.data === null),
    reload,
    /** What was asked for here last. */
    sent,
    onSent: (followUp: AiAgentTask) => {
      setSent(followUp.id);
      setUnread(followUp);
      reload();
    },
  };
}

const unreadOf = ({ data, error }: { data: unknown; error: Error | null }): string | null =>
  data || !error ? null : error.message;

const unreadStepsOf = (followUps: readonly ThreadEntry[]): string | null =>
  followUps.find(({ unread }) => unread !== undefined)?.unread ?? null;

const isLive = (task: AiAgentTask | null, followUps: readonly ThreadEntry[] = NOTHING) =>
  (task !== null && isWorking(task)) || followUps.some((entry) => isWorking(entry.task));
