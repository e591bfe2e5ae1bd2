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
/** Those on their way to a process or to their end, with the time they set out. */
const onTheWay = new Map<string, number>();

export function markStarting(stepId: string, now = Date.now()): void {
  dispatchedHere.add(stepId);
  onTheWay.set(stepId, now);
}

/** Until it is unmarked: while the cloud is away, a verdict can take long to arrive. */
export const markEnding = (stepId: string) => onTheWay.set(stepId, Number.POSITIVE_INFINITY);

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
  const since = onTheWay.get(stepId);
  if (since === undefined) return false;
  if (now - since < START_GRACE_MS) return true;
  onTheWay.delete(stepId);
  return false;
}
