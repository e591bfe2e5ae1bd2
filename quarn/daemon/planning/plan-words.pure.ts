import type { Goal } from '@/common/records/goal';
import type { ProjectTask } from '@/common/records/project-task';
import { heldSentence } from '@/common/tasks/held-step.pure';

/** What the planner says to the owner: in their words, never with the id of a step, a role, a path or a command. */

type Titled = Pick<ProjectTask, 'title'>;

export const HOLD_REASONS = {
  approval: 'waiting for your approval',
  unreachable: 'waiting for Brimlet to answer — check your connection, then start it again',
  stopped: "stopped by you — say the word and I'll start it again",
  stranded: "can't start — the step it needs didn't finish",
  files: 'another step is working on the same part of the app right now',
  queue: 'next in line',
} as const;

export const dependencyReason = (count: number) =>
  count === 1 ? 'waiting for an earlier step' : `waiting for ${count} earlier steps`;

/** Nobody who could do the step is on this computer. */
export const agentHoldReason = (remedy: string) => `waiting for an agent — ${remedy}, then start it again`;

const quoted = (steps: readonly Titled[]) => steps.map(({ title }) => `"${title}"`).join(', ');

export const approvalMessage = ({ title }: Titled) =>
  `Nothing has started yet: the plan for "${title}" is waiting for your approval.`;

/** Why the development plan a task belongs to keeps it from starting, or null. */
export function goalDispatchHoldReason(
  task: Pick<ProjectTask, 'goalId' | 'phase'>,
  goal: Pick<Goal, 'status' | 'currentPhase'> | undefined,
): string | null {
  if (!task.goalId) return null;
  if (!goal) return "can't verify the development plan, so nothing has started";
  if (goal.status === 'abandoned') return 'this development plan was stopped';
  if (goal.status === 'delivered') return 'this development plan is already complete';
  const { currentPhase } = goal;
  return task.phase && currentPhase && currentPhase !== task.phase
    ? `waiting for the “${currentPhase}” phase to finish`
    : null;
}

/** `others` says whether steps outside the circle can go on. */
export const orderingMessage = (caught: readonly Titled[], others: boolean) =>
  `There is an ordering problem in this plan: ${quoted(caught)} wait for one another, so none of them can start. ` +
  `I have to re-file that part of the plan${others ? '; the rest will run' : ''}.`;

export const stalledMessage = (stalled: readonly Titled[]) =>
  stalled.length === 1
    ? `${quoted(stalled)} stopped before it finished. I can start it again, or you can tell me to do something different.`
    : `${stalled.length} steps stopped before they finished: ${quoted(stalled)}. I can start them again, or you can tell me to do something different.`;

/** A later phase waits for a failed step as for any other, which alone would sound as if somebody still worked on it. */
export const standstillMessage = (
  held: readonly (Titled & { reason: string })[],
  failed: readonly Titled[],
) =>
  `I can't start any of the remaining steps: ${held.map(heldSentence).join('; ')}.${
    failed.length > 0 ? ` ${quoted(failed)} didn't finish: try again, or tell me what to change.` : ''
  }`;

/** What came of a plan in which nothing moves any more. `stuck` steps never started. */
export function planOverMessage(
  plan: readonly Titled[],
  failed: readonly Titled[],
  stuck: readonly Titled[],
): string {
  if (failed.length + stuck.length === 0)
    return 'Every step is done. Have a look and accept it, or tell me what to change.';
  const vouch = 'Nothing was changed that I can vouch for — tell me to try again, or tell me what to do';
  if (failed.length + stuck.length >= plan.length) {
    if (stuck.length === 0) return `None of the steps finished. ${vouch} differently.`;
    const first = failed.length > 0 ? `${quoted(failed)} didn't finish, and ` : '';
    const they = stuck.length === 1 ? 'it was' : 'they were';
    const what = failed.length > 0 ? 'it' : "work that can't happen";
    return `Nothing in this plan finished: ${first}${quoted(stuck)} never started because ${they} waiting on ${what}. ${vouch} differently.`;
  }
  if (failed.length === 0) {
    const they = stuck.length === 1 ? 'it waits' : 'they wait';
    return `The rest of the plan is done, but ${quoted(stuck)} never started because ${they} for work that can't happen. Tell me what to change.`;
  }
  const parts = [told(failed, "didn't finish"), told(stuck, 'never started because of it')].filter(Boolean);
  return `The rest of the plan is done, but ${parts.join(', and ')}. Retry on the step that failed picks the rest back up, or tell me what to change.`;
}

function told(steps: readonly Titled[], what: string): string {
  if (steps.length === 0) return '';
  return steps.length === 1 ? `${quoted(steps)} ${what}` : `${steps.length} steps ${what}: ${quoted(steps)}`;
}
