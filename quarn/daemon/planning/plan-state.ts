import type { TaskDetail } from '@/common/records/project-task';
import { isClosed, isInProgress } from '@/common/tasks/task-status.pure';
import { listActiveRuns } from '@/quarn/daemon/runs/active-runs';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { serialQueue } from '@/system/serial-queue';
import { forgetLivePlan } from './live-plans';
import { getTask, type PlanPlace, say } from './plan-context';
import { planOverMessage } from './plan-words.pure';
import { isMovingOn, stepsOnTheWay } from './step-liveness';
import { standOf } from './step-order';
import { judge } from './step-settlement';

/**
 * A task stands where its plan stands, whoever changed that: a step that was removed, added, skipped or moved by hand can
 * end a plan, or take it up again. While somebody works on it, the end of their work is what decides.
 */

/** One look at a plan at a time, and one word about it. */
export const inTurn = serialQueue();

type Stand = ReturnType<typeof standOf>;

/** What has changed, where that says more than the plan itself. */
type PlanChange =
  /** The owner has put the task elsewhere. */
  | 'moved'
  /** A step is worded or staffed otherwise. */
  | 'edited'
  /** There is more to do. */
  | 'extended';

/** Looks at a task that are to come already. */
const due = new Set<string>();

/** Brings the state of a task in line with its plan, after a change of it. Starts nothing. */
export function settlePlan(daemon: DaemonParts, taskId: string, change?: PlanChange): void {
  const look = `${taskId} ${change}`;
  if (due.has(look)) return;
  due.add(look);
  void inTurn(taskId, async () => {
    due.delete(look);
    await settle(daemon, taskId, change);
  }).catch((error) =>
    console.error(`[Brimlet Code] The state of task ${taskId} could not be settled:`, error),
  );
}

async function settle(daemon: DaemonParts, taskId: string, change?: PlanChange): Promise<void> {
  const task = await getTask(daemon.upstream, taskId);
  if (!task || isWorkedOn(task)) return;
  const { projectId, conversationId } = task;
  const place = { daemon, projectId: projectId ?? '', conversationId: conversationId ?? '' };
  const stand = standOf(task.subtasks);
  if ((change === 'moved' || change === 'edited') && mayStandThere(task, stand)) return;
  // What the owner left undone when they took the work as it is stays so, until there is more to do.
  const isExtended = change === 'extended';
  if (!stand.isThrough || (isExtended && isClosed(task.status)))
    return takeBack(task, stand, place, isExtended ? [...OVER, ...CLOSED] : ['failed']);
  // What waits for its owner's word on the plan has not begun.
  const isDecided = !['awaiting', 'declined'].includes(task.approvalState ?? '');
  if (isDecided) await closePlan(task, stand, place, change === 'moved');
}

/**
 * Without a plan its owner's word holds, and so it does when the rest need not be done: the work is theirs to review. What
 * failed can be put off and be done again from there.
 */
const mayStandThere = ({ status, subtasks }: TaskDetail, { state }: Stand) =>
  subtasks.length === 0 || status === 'ready' || (state === 'failed' && ['backlog', 'todo'].includes(status));

const isWorkedOn = ({ id, subtasks }: TaskDetail) =>
  subtasks.some(({ status }) => isInProgress(status)) ||
  listActiveRuns().some(({ parentTaskId }) => parentTaskId === id) ||
  stepsOnTheWay(id).length > 0 ||
  isMovingOn(id);

/** The plan has run out: the task becomes what came of it, and the owner is told, once. */
export async function closePlan(
  task: TaskDetail,
  { state, failed, stuck }: Stand,
  place: PlanPlace,
  /** The owner has heard already how it ended. */
  isKnown = false,
): Promise<void> {
  forgetLivePlan(task.id);
  if (task.status === state || isClosed(task.status)) return;
  await judge(place, { id: task.id, to: state });
  const named = (ids: readonly string[]) => task.subtasks.filter(({ id }) => ids.includes(id));
  if (!isKnown && place.conversationId)
    await say(place, task.id, planOverMessage(task.subtasks, named(failed), named(stuck)));
}

const OVER = ['ready', 'failed'];
const CLOSED = ['accepted', 'archived'];

/** A plan with work left in it isn't over, whatever its task said before that came. */
export async function takeBack(
  task: TaskDetail,
  { state }: Stand,
  place: PlanPlace,
  from = OVER,
): Promise<void> {
  if (from.includes(task.status) && task.status !== state)
    await judge(place, { id: task.id, from: [task.status], to: state });
}
