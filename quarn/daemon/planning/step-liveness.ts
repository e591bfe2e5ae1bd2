import { isRunActive } from '@/quarn/daemon/runs/active-runs';

/**
 * Whether a step's agent lives. Real work lies between the decision to start a step and its process, and between the end
 * of the process and the row that says so. Another look at the plan in that time must not take the step for dead, nor
 * start it twice.
 */

/** How long a step may be on its way. */
export const START_GRACE_MS = 120_000;

/** Every step that this process ever began to start. */
const dispatchedHere = new Set<string>();

/** Where a step belongs. */
interface StepPlace {
  parentTaskId: string;
  projectId?: string;
  conversationId?: string;
}

interface StepOnTheWay extends StepPlace {
  /** When it set out. */
  since: number;
  /** Its owner doesn't want this attempt at it. */
  isStopped?: boolean;
}

/** Those on their way to a process or to their end. */
const onTheWay = new Map<string, StepOnTheWay>();

export function markStarting(stepId: string, place: StepPlace, now = Date.now()): void {
  dispatchedHere.add(stepId);
  onTheWay.set(stepId, { ...place, since: now });
}

/** Until it is unmarked: while the cloud is away, a verdict can take long to arrive. */
export const markEnding = (stepId: string, parentTaskId: string) =>
  onTheWay.set(stepId, { parentTaskId, since: Number.POSITIVE_INFINITY });

/** It has arrived, or never will. */
export const unmark = (stepId: string) => onTheWay.delete(stepId);

/** Null when it can't be told: the step is on its way, or another process had it. */
export function defaultIsStepRunning(stepId: string, now = Date.now()): boolean | null {
  if (isRunActive(stepId)) {
    onTheWay.delete(stepId);
    return true;
  }
  if (isOnTheWay(stepId, now)) return null;
  return dispatchedHere.has(stepId) ? false : null;
}

export function isOnTheWay(stepId: string, now = Date.now()): boolean {
  const setOut = onTheWay.get(stepId);
  if (!setOut) return false;
  if (now - setOut.since < START_GRACE_MS) return true;
  onTheWay.delete(stepId);
  return false;
}

/** The steps of a plan that have no process yet, or none any more, and are somebody's all the same. */
export const stepsOnTheWay = (taskId: string): string[] =>
  [...onTheWay].flatMap(([stepId, one]) => (one.parentTaskId === taskId && isOnTheWay(stepId) ? stepId : []));

/** Its agent is about to begin. */
const isStarting = (stepId: string): boolean =>
  Number.isFinite(onTheWay.get(stepId)?.since) && isOnTheWay(stepId) && !isRunActive(stepId);

/** Keeps the agent from beginning; gives whether one was about to. */
export function stopStarting(stepId: string): boolean {
  const step = isStarting(stepId) && onTheWay.get(stepId);
  if (!step) return false;
  step.isStopped = true;
  return true;
}

export const isStoppedStarting = (stepId: string) => onTheWay.get(stepId)?.isStopped === true;

/** As the runs that they will be. */
export const startingSteps = () =>
  [...onTheWay].flatMap(([id, place]) => (isStarting(id) ? { key: id, subtaskId: id, ...place } : []));

interface PlanMovingOn extends StepPlace {
  /** How many have it go on right now, such as steps that have just ended. */
  movers: number;
  /** Its owner has ended all that went on there. */
  isStopped?: boolean;
}

/** Plans that go on by themselves, such as when a step has just ended: the next one is on its way, though none of it runs. */
const movingOn = new Map<string, PlanMovingOn>();

export async function whileMovingOn<T>(place: StepPlace, moveOn: () => Promise<T>): Promise<T> {
  const { parentTaskId: id } = place;
  const plan = Object.assign(movingOn.get(id) ?? { movers: 0 }, place);
  movingOn.set(id, plan);
  plan.movers++;
  try {
    return await moveOn();
  } finally {
    plan.movers--;
    if (plan.movers === 0) movingOn.delete(id);
  }
}

export const isMovingOn = (taskId: string) => movingOn.has(taskId);
export const isStoppedMovingOn = (taskId: string) => movingOn.get(taskId)?.isStopped === true;

/** Its owner wants it to go on after all. */
export function letMoveOn(taskId: string): void {
  const plan = movingOn.get(taskId);
  if (plan) plan.isStopped = false;
}

/** Gives how many there were. */
export function stopMovingOn(isMeant: (plan: StepPlace) => boolean): number {
  const plans = [...movingOn.values()].filter(isMeant);
  for (const plan of plans) plan.isStopped = true;
  return plans.length;
}
