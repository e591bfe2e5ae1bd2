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
/** Those on their way to a process or to their end, with the plan they belong to and the time they set out. */
const onTheWay = new Map<string, { taskId: string; since: number }>();

export function markStarting(stepId: string, taskId: string, now = Date.now()): void {
  dispatchedHere.add(stepId);
  onTheWay.set(stepId, { taskId, since: now });
}

/** Until it is unmarked: while the cloud is away, a verdict can take long to arrive. */
export const markEnding = (stepId: string, taskId: string) =>
  onTheWay.set(stepId, { taskId, since: Number.POSITIVE_INFINITY });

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
  [...onTheWay].flatMap(([stepId, one]) => (one.taskId === taskId && isOnTheWay(stepId) ? stepId : []));

/** Plans of which a step has just ended: the next one is on its way, though none of it runs. */
const movingOn = new Map<string, number>();

export async function whileMovingOn<T>(taskId: string, moveOn: () => Promise<T>): Promise<T> {
  movingOn.set(taskId, (movingOn.get(taskId) ?? 0) + 1);
  try {
    return await moveOn();
  } finally {
    const left = (movingOn.get(taskId) ?? 1) - 1;
    if (left > 0) movingOn.set(taskId, left);
    else movingOn.delete(taskId);
  }
}

export const isMovingOn = (taskId: string) => movingOn.has(taskId);
