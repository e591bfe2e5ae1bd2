import type { ConversationStep } from '@/common/records/conversation';
import type { TaskRunner } from '@/common/records/project-task';
import { isSettledStep } from '@/common/steps/conversation-records';
import { isClosed, isFinished } from '@/common/tasks/task-status.pure';
import { timeOf } from '@/src/components/conversation/steps/work-log.pure';
import type { ThreadSubtask } from './types';

/** When the manager's own work is worth a line, what runs now, and when a silence has gone on for too long. */

const STALL_AFTER_MS = 300_000;

type Steps = readonly ConversationStep[];
type Active = ReadonlySet<string> | null | undefined;

/** What the daemon says of a step holds; until it has spoken, its row decides. */
export const isAtWork = ({ id, status }: Pick<ThreadSubtask, 'id' | 'status'>, active: Active): boolean =>
  active ? active.has(id) : status === 'working';

const managerSteps = (steps: Steps): ConversationStep[] => steps.filter((step) => !step.subtask_id);

interface TurnState {
  running: boolean;
  subtasks: readonly ThreadSubtask[];
  steps: Steps;
  active?: Active;
}

/** Teammates at work speak for themselves; the manager's line would only repeat that somebody works. */
export function managerActivityEarnsItsPlace({ running, subtasks, steps, active }: TurnState): boolean {
  if (!running) return false;
  const others = subtasks.some((subtask) => isAtWork(subtask, active));
  return !others || managerSteps(steps).some((step) => !isSettledStep(step));
}

export const managerLineEarnsItsPlace = (state: TurnState & { hasOutcome: boolean }) =>
  !state.hasOutcome && managerActivityEarnsItsPlace(state);

/** Its records count, too, until the daemon has said who runs. */
export const subtaskRunningNow = (
  subtask: Pick<ThreadSubtask, 'id' | 'status'>,
  steps: readonly Pick<ConversationStep, 'status'>[],
  active: Active,
): boolean =>
  isAtWork(subtask, active) ||
  (!active && steps.some((step) => ['in_progress', 'pending'].includes(step.status)));

/** A failed step that runs again, and whether another agent took it over. */
export function retryOnAgent(
  subtask: Pick<ThreadSubtask, 'status' | 'agentType' | 'failedOn'>,
  runner: Partial<TaskRunner> | undefined,
  runningNow: boolean,
): { agent: string | null; switched: boolean } | null {
  // Its row says "working" again as soon as somebody has taken it.
  if (!runningNow || (subtask.status !== 'failed' && subtask.failedOn === undefined)) return null;
  const [own, other] = [subtask.agentType, subtask.failedOn ?? runner?.agentType];
  return { agent: own || other || null, switched: Boolean(own && other && own !== other) };
}

/**
 * How long nothing has happened, once that is long enough to wonder. Whoever begins anew after being stopped isn't blamed for the
 * time until then.
 */
export function stalledFor(
  steps: readonly Pick<ConversationStep, 'created_at' | 'status'>[],
  now: number,
): number | null {
  const since = steps.slice(steps.findLastIndex(({ status }) => status === 'cancelled') + 1);
  const last = Math.max(...since.map(timeOf).filter((time) => !Number.isNaN(time)));
  const silence = now - last;
  return Number.isFinite(silence) && silence >= STALL_AFTER_MS ? silence : null;
}

/** Nobody works any more: what was made is being checked. */
export function isBeingChecked(steps: Steps): boolean {
  const open = steps.filter((step) => !isSettledStep(step));
  return open.length > 0 && open.every(({ ref_type }) => ref_type === 'verify');
}

/** A plan that is through while the task itself says otherwise. */
export function planIsOverUnannounced(
  status: string | null | undefined,
  subtasks: readonly ThreadSubtask[],
  running: boolean,
): { failed: number; total: number } | null {
  const over =
    subtasks.length > 0 && subtasks.every(({ status: end }) => isFinished(end) || end === 'failed');
  if (isClosed(status) || status === 'ready' || running || !over) return null;
  return { failed: subtasks.filter((subtask) => subtask.status === 'failed').length, total: subtasks.length };
}

export interface Worker {
  subtask: ThreadSubtask;
  /** Its place in the plan, from 1. */
  index: number;
  steps: ConversationStep[];
  runner: Partial<TaskRunner>;
}

export function workersAtWork(
  subtasks: readonly ThreadSubtask[],
  steps: Steps,
  active: Active,
  runsOn: Partial<TaskRunner> = {},
): Worker[] {
  return subtasks.flatMap((subtask, index) => {
    if (!isAtWork(subtask, active)) return [];
    const own = steps.filter((step) => step.subtask_id === subtask.id).sort((a, b) => timeOf(a) - timeOf(b));
    return [{ subtask, index: index + 1, steps: own, runner: subtaskRunner(subtask, runsOn) }];
  });
}

/** Model and effort of the task say nothing about an agent that a subtask chose for itself. */
export function subtaskRunner(subtask: ThreadSubtask, runsOn: Partial<TaskRunner> = {}): Partial<TaskRunner> {
  const { agentType, agentModel, agentEffort } = subtask;
  if (agentType) return { agentType, model: agentModel, effort: agentEffort };
  return {
    agentType: runsOn.agentType,
    model: agentModel || runsOn.model,
    effort: agentEffort || runsOn.effort,
  };
}
