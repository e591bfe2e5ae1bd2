'use client';

import { useCallback, useEffect, useRef, useState } from 'react';
import { type Takes, to } from '@/common/daemon/routes';
import { TaskDetail } from '@/common/records/project-task';
import { hasBrokenOff, isClosed, isFinished } from '@/common/tasks/task-status.pure';
import {
  type DispatchOutcome,
  describeHeld,
  dispatchOutcome,
} from '@/src/components/composer/dispatch-outcome.pure';
import { askDaemon } from '@/src/quarn-client/ask-daemon';

/** How long a start may take until an agent shows up. */
export const STARTING_TIMEOUT_MS = 45_000;

type Step = Pick<TaskDetail, 'id' | 'title' | 'status'>;

/** Steps that failed and may be tried again. */
export const retryableTaskSteps = <S extends { status: string }>(subtasks: readonly S[]): S[] =>
  subtasks.filter(({ status }) => status === 'failed');

async function dispatch(taskId: string, body: Takes<'POST /project-tasks/:taskId/dispatch'>['body']) {
  const path = to('/project-tasks/:taskId/dispatch', { taskId });
  return dispatchOutcome(await askDaemon({ path, method: 'POST', body }));
}

export interface DispatchOptions {
  projectId: string;
  conversationId?: string | null;
  /** The task's folder on this computer. */
  cwd?: string | null;
  /** Ends when the folders that the work needs are ready. */
  folders?: () => Promise<unknown>;
  /** A new number looks at the plan again, whether or not it changed. */
  nonce?: number;
  onDispatched?: () => void;
}

/** Starts what an approved plan has ready, by itself as the plan moves on and when the owner presses for it. */
export function useTaskDispatch(task: TaskDetail | null | undefined, options: DispatchOptions) {
  const subtasks = task?.subtasks ?? [];
  // What the owner has accepted is over, whatever was still to be done.
  const isOver = isClosed(task?.status);
  const approved = task?.approvalState === 'approved' && !isOver;
  const retrying = approved ? retryableTaskSteps(subtasks).length : 0;
  const isWorking = subtasks.some(({ work }) => work.workers.length > 0);
  // What the owner has stopped waits for their word.
  const open = subtasks.filter(({ status, stoppedAt }) => status === 'todo' && !stoppedAt);
  const withoutAgent = open.filter(({ plannedRunner }) => plannedRunner?.isMissing);
  const queued = open.filter((step) => !withoutAgent.includes(step)).map(({ id }) => id);
  const waiting = retrying || queued.length;
  const startable = approved && !isWorking ? waiting : 0;
  const latest = useRef({ task, options, startable });
  latest.current = { task, options, startable };
  const [pending, setPending] = useState(0);
  const [startingSince, setStartingSince] = useState<number | null>(null);

  const start = useCallback(
    async (how: 'ready' | 'unasked' | 'retry' | 'resume'): Promise<DispatchOutcome> => {
      const { task: now, options: given } = latest.current;
      const { projectId, conversationId, cwd, onDispatched } = given;
      if (!now) return { kind: 'error', message: "This task hasn't loaded yet." };
      if (!conversationId) return { kind: 'error', message: 'This task has no conversation to run in yet.' };
      if (!cwd) return { kind: 'error', message: 'This task has no folder on this machine yet.' };
      if (how === 'retry') {
        const failure = await requeueFailedTaskSteps(now.subtasks);
        if (failure) {
          onDispatched?.();
          return { kind: 'error', message: failure };
        }
      }
      await given.folders?.();
      const asked = { byOwner: how === 'resume' || undefined, isUnasked: how === 'unasked' || undefined };
      const outcome = await dispatch(now.id, { projectId, conversationId, cwd, ...asked });
      if (outcome.kind === 'started') {
        setPending(0);
        setStartingSince(Date.now());
      } else if (outcome.kind === 'held' && outcome.held.some(({ id }) => id === now.id)) {
        // What holds up the whole task, such as an earlier phase of its goal, ends without a word to it.
        setPending(latest.current.startable);
      }
      onDispatched?.();
      return outcome;
    },
    [],
  );

  const key = task && options.conversationId && options.cwd ? planKey(task, options.nonce) : null;
  const taskId = task?.id;
  const queue = queued.join();
  const seen = useRef<{ taskId?: string; key: string; queue: string } | null>(null);

  useEffect(() => {
    if (key === null) return;
    const isFirstLook = seen.current?.taskId !== taskId;
    const changed = seen.current?.key !== key;
    // A step that was added, or that has an agent only now, may still be thought over: the start is its owner's.
    const isQueuedAnew = seen.current?.queue !== queue && !changed;
    seen.current = { taskId, key, queue };
    if (!approved || waiting === 0) setPending(0);
    else if (isFirstLook || retrying > 0 || isQueuedAnew) setPending(startable);
    else if (changed) {
      setPending(0);
      void start('unasked');
    }
  }, [key, taskId, queue, approved, waiting, retrying, startable, start]);

  useEffect(() => {
    if (startingSince === null) return;
    if (isWorking) return setStartingSince(null);
    const timer = setTimeout(() => setStartingSince(null), startingSince + STARTING_TIMEOUT_MS - Date.now());
    return () => clearTimeout(timer);
  }, [startingSince, isWorking]);

  const continueNow = useCallback(() => start('retry'), [start]);
  /** Starts what is ready and leaves failed steps alone. */
  const startReady = useCallback(() => start('ready'), [start]);
  /** Goes on wherever the plan has stopped. */
  const resume = useCallback(() => start('resume'), [start]);
  return {
    pending,
    starting: startingSince !== null && !isWorking,
    isWorking,
    retrying,
    /** The first step whose agent isn't on this computer, where nothing else could start. */
    withoutAgent: approved && !isWorking && waiting === 0 ? withoutAgent[0] : undefined,
    continueNow,
    startReady,
    resume,
  };
}

/** Changes with everything that can make another step ready. */
function planKey({ id, approvalState, subtasks }: TaskDetail, nonce = 0): string {
  const ids = (isIt: (status: string) => boolean) =>
    subtasks
      .filter(({ status }) => isIt(status))
      .map((step) => step.id)
      .sort()
      .join();
  return [
    id,
    approvalState,
    ids(isFinished),
    ids(hasBrokenOff),
    ids((status) => status === 'working'),
    nonce,
  ].join('\n');
}

/** Queues the failed steps once more, in order; answers why that failed, at the first that can't be. */
async function requeueFailedTaskSteps(subtasks: readonly Step[]): Promise<string | null> {
  for (const { id, title } of retryableTaskSteps(subtasks)) {
    const path = to('/project-tasks/:taskId/retry', { taskId: id });
    const reply = await askDaemon({ path, method: 'POST' });
    if (!reply.ok) return reply.error.message || `Couldn't retry "${title}".`;
  }
  return null;
}

export interface StartResult {
  started: boolean;
  count: number;
  /** Why nothing started. */
  reason?: string;
}

const notStarted = (reason: string): StartResult => ({ started: false, count: 0, reason });

/** Starts a task from a surface that doesn't show it. */
export function useStartTask(projectId: string | null | undefined): (taskId: string) => Promise<StartResult> {
  return useCallback(
    async (taskId) => {
      if (!projectId) return notStarted('No project.');
      const [folder, detail] = await Promise.all([
        askDaemon({ path: '/app-folders/project', query: { projectId } }),
        askDaemon({ reads: TaskDetail, path: to('/project-tasks/:taskId', { taskId }) }),
      ]);
      const cwd = folder.data?.path;
      if (!cwd) {
        return notStarted(folder.error?.message || 'This project has no folder on this computer yet.');
      }
      if (!detail.ok) return notStarted(detail.error.message || 'This task couldn’t be read. Try again.');
      const { conversationId } = detail.data;
      if (!conversationId) return notStarted('This task has no conversation to report into.');
      const outcome = await dispatch(taskId, { projectId, conversationId, cwd, byOwner: true });
      if (outcome.kind === 'started') return { started: true, count: outcome.count };
      return notStarted(outcome.kind === 'held' ? describeHeld(outcome.held) : outcome.message);
    },
    [projectId],
  );
}
