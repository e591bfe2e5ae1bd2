import { isRecord } from '@/common/daemon/json.pure';
import { stateList } from '@/system/state-list';

/**
 * The plans that this computer is in the middle of. The cloud keeps the plans themselves; what it can't know is the
 * folder they run in here and the conversation they report into, which the next start needs to go on. A plan that waits,
 * for its owner for instance, isn't listed.
 */
export interface LivePlan {
  taskId: string;
  /** May be empty. */
  projectId: string;
  conversationId: string;
  cwd: string;
  /** What it ran on, for reference: a resumed plan takes the team as it is then. */
  agentType: string;
  model?: string;
  effort?: string;
  /** When it last moved, in milliseconds since the epoch. */
  at: number;
}

export const MAX_RESUME_AGE_MS = 7 * 24 * 60 * 60_000;

const plans = stateList('live-plans.json', isLivePlan);

function isLivePlan(value: unknown): value is LivePlan {
  if (!isRecord(value)) return false;
  const { taskId, projectId, conversationId, cwd, agentType, at } = value;
  return (
    [taskId, projectId, conversationId, cwd, agentType].every((field) => typeof field === 'string') &&
    Boolean(taskId && conversationId && cwd) &&
    typeof at === 'number'
  );
}

/** Called whenever the plan moves, so that its age is that of its last progress. */
export function rememberLivePlan(plan: Omit<LivePlan, 'at'>, now = Date.now()): void {
  const { taskId, projectId, conversationId, cwd, agentType, model, effort } = plan;
  const others = plans.get().filter((other) => other.taskId !== taskId);
  plans.set([...others, { taskId, projectId, conversationId, cwd, agentType, model, effort, at: now }]);
}

export function forgetLivePlan(taskId: string): void {
  const others = plans.get().filter((plan) => plan.taskId !== taskId);
  if (others.length < plans.get().length) plans.set(others);
}

/** Those young enough to go on by themselves, the one that moved last at the end. */
export const livePlans = (now = Date.now()): LivePlan[] =>
  plans.get().filter(({ at }) => now - at <= MAX_RESUME_AGE_MS);

export const allLivePlans = (): LivePlan[] => [...plans.get()];
