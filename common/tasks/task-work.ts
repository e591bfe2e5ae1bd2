import { isRecord, textOf } from '@/common/daemon/json.pure';

/**
 * What goes on with a task at this moment. The daemon finds it out and gives it with every task that it hands out; a row's
 * own status only says how far its work has come, also when nobody is left who does it.
 */
export interface TaskWork {
  /** The agents on it and on the steps of its plan, on this computer and on others. */
  workers: TaskWorker[];
  /** What waits for the owner's answer: for each question the step it was asked for, null in the task's own talk. */
  questions: (string | null)[];
  /** Whoever was to plan it failed or was stopped, and left no plan. */
  brokenOff: boolean;
}

export interface TaskWorker {
  /** The step it does; null for one who plans or answers. */
  stepId: string | null;
  role: string | null;
  agentType: string | null;
  /** On this computer, where it can be stopped. */
  here: boolean;
}

export const NO_WORK: TaskWork = { workers: [], questions: [], brokenOff: false };

export function readTaskWork(value: unknown): TaskWork {
  if (!isRecord(value) || !Array.isArray(value.workers)) return NO_WORK;
  const questions = Array.isArray(value.questions) ? value.questions : [];
  return {
    workers: value.workers.filter(isRecord).map((worker) => ({
      stepId: textOf(worker.stepId) ?? null,
      role: textOf(worker.role) ?? null,
      agentType: textOf(worker.agentType) ?? null,
      here: worker.here === true,
    })),
    questions: questions.map((stepId) => textOf(stepId) ?? null),
    brokenOff: value.brokenOff === true,
  };
}

/** What of it concerns one step of the plan. */
export const workOfStep = ({ workers, questions }: TaskWork, id: string): TaskWork => ({
  workers: workers.filter(({ stepId }) => stepId === id),
  questions: questions.filter((stepId) => stepId === id),
  brokenOff: false,
});

/** The manager is at work on the task itself, so that its plan may still change. */
export const isBeingPlanned = ({ workers }: TaskWork): boolean =>
  workers.some(({ stepId, role }) => stepId === null && (role ?? 'pm') === 'pm');

interface Proposal {
  work: TaskWork;
  subtaskTotal: number;
}

/** How it stands with a task on which its owner has yet to decide. */
export type ProposalState = 'planning' | 'asks' | 'proposed' | 'stopped' | 'unplanned';

export function proposalState({ work, subtaskTotal }: Proposal): ProposalState {
  if (isBeingPlanned(work)) return 'planning';
  if (work.questions.length > 0) return 'asks';
  if (subtaskTotal > 0) return 'proposed';
  return work.brokenOff ? 'stopped' : 'unplanned';
}

/** There is a whole plan to decide on. */
export const canBeApproved = ({ work, subtaskTotal }: Proposal): boolean =>
  subtaskTotal > 0 && !isBeingPlanned(work);
