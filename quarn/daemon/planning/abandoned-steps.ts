import type { ProjectTask } from '@/common/records/project-task';
import { listOf } from '@/common/records/schema';
import { StepAttempt } from '@/common/records/step-attempt';
import { isInProgress } from '@/common/tasks/task-status.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { byCloudClock } from '@/quarn/daemon/cloud/arrival.pure';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { getTask, moveTask } from './plan-context';
import { defaultIsStepRunning, isOnTheWay, START_GRACE_MS } from './step-liveness';
import { isOver } from './step-order';

/**
 * Steps that read "working" although nobody has them: the app that did was closed before it could say so. While an attempt
 * is open, or has only just ended, they may be another computer's.
 */
export async function findAbandoned(
  upstream: UpstreamLike,
  taskId: string,
  working: readonly ProjectTask[],
  afterMs = START_GRACE_MS,
): Promise<ReadonlySet<string>> {
  if (working.length === 0) return new Set();
  const answer = await askForAttempts(upstream, taskId);
  if (!answer.ok) return new Set();
  const attempts = answer.data;
  const now = byCloudClock(Date.now(), answer);
  const isAbandoned = (stepId: string) => {
    const last = attempts.findLast(({ subtask_id }) => subtask_id === stepId);
    // The app that was closed had taken the step, and not come as far as its agent.
    if (!last) return afterMs === 0;
    if (last.status === 'running') return false;
    return afterMs === 0 || now - readTime(last.ended_at) >= afterMs;
  };
  const abandoned = working.map(({ id }) => id).filter(isAbandoned);
  if (abandoned.length === 0) return new Set();
  // Another computer may have ended its work meanwhile: what is done must not be done again.
  const task = await getTask(upstream, taskId);
  const isStill = (id: string) => task?.subtasks.find((step) => step.id === id)?.status === 'working';
  return new Set(abandoned.filter(isStill));
}

const askForAttempts = (upstream: UpstreamLike, taskId: string) =>
  upstream.call({
    path: `/project-subtasks${upstreamPath('tasks', taskId, 'runs')}`,
    reads: listOf(StepAttempt),
  });

export const readAttempts = async (upstream: UpstreamLike, taskId: string) =>
  (await askForAttempts(upstream, taskId)).data;

/**
 * Another computer is at work on the plan. It goes on there when the step has ended, with the code as it is by then: a step
 * reads "ready" as soon as its agent says so.
 */
export async function isInOtherHands(upstream: UpstreamLike, taskId: string): Promise<boolean> {
  const attempts = await readAttempts(upstream, taskId);
  const isOthers = ({ status, subtask_id: id }: StepAttempt) =>
    status === 'running' && !isOnTheWay(id) && defaultIsStepRunning(id) === null;
  return attempts?.some(isOthers) ?? false;
}

/**
 * Gives back what this computer had taken when the app ended, so that the owner can go on with the plan. Answers whether
 * nobody is at work on it now.
 */
export async function freeAbandoned(upstream: UpstreamLike, taskId: string): Promise<boolean> {
  const task = await getTask(upstream, taskId);
  const working = task?.subtasks.filter(({ status }) => status === 'working') ?? [];
  const found = await findAbandoned(upstream, taskId, working, 0);
  // The owner may have started it again meanwhile.
  const abandoned = [...found].filter((id) => !isOnTheWay(id) && !defaultIsStepRunning(id));
  for (const id of abandoned) await moveTask(upstream, id, 'todo');
  // Another computer has a step until its work is checked and stored, whatever the row says by then.
  if (await isInOtherHands(upstream, taskId)) return false;
  // The cloud may have freed its steps already, when this computer came back.
  const isAtWork = task?.subtasks.some(({ id, status }) => isInProgress(status) && !abandoned.includes(id));
  const isOpen = task?.subtasks.some((step) => !isOver(step));
  if (task?.status === 'working' && isOpen && !isAtWork) await moveTask(upstream, taskId, 'todo');
  return !isAtWork;
}
