import type { ProjectTask, TaskDetail } from '@/common/records/project-task';
import type { TaskWork } from '@/common/records/task-work';
import { isOpenAutomaticIncident } from '@/common/tasks/project-task';
import { hasBrokenOff, isClosed, isFinished, isInProgress } from '@/common/tasks/task-status.pure';
import { isPutOff, isUndecided, PUT_OFF } from '@/common/tasks/task-vocabulary.pure';
import { canBeApproved, isBeingPlanned, proposalState } from '@/common/tasks/task-work';

/** One headline for a task, worded alike wherever it is shown. */
export type TaskState =
  'completed' | 'needs_attention' | 'running' | 'verifying' | 'ready_to_review' | 'stopped' | 'queued';

interface TaskAction {
  kind: string;
  label: string;
}

export interface TaskPresentationInput {
  status?: string | null;
  /** When the owner stopped all that ran of it; nothing has started since. */
  stoppedAt?: string | null;
  steps?: readonly { status?: string | null; title?: string | null }[];
  totalSteps?: number;
  completedSteps?: number;
  verification?: { passed: number; total: number; failed?: number; running?: boolean } | null;
  questionCount?: number;
  planApprovalRequired?: boolean;
  /** An agent works on it right now, as far as the surface can see. */
  executionActive?: boolean;
  reviewRequired?: boolean;
  canResume?: boolean;
  approvalState?: string | null;
  resultAction?: TaskAction;
}

export interface TaskPresentation {
  state: TaskState;
  statusText: string;
  primaryAction?: TaskAction;
  completedSteps: number;
  totalSteps: number;
  currentStep?: string;
  verification?: { passed: number; total: number; hasFailures: boolean };
}

export function deriveProjectTaskPresentation(input: TaskPresentationInput): TaskPresentation {
  const { steps = [], verification: checks } = input;
  const totalSteps = Math.max(0, input.totalSteps ?? steps.length);
  const finished = input.completedSteps ?? steps.filter(({ status }) => isFinished(status)).length;
  const current =
    steps.find(({ status }) => isInProgress(status)) ??
    steps.find(({ status }) => hasBrokenOff(status)) ??
    steps.find(({ status }) => !isFinished(status));
  const currentStep = current?.title?.trim() || undefined;
  const verification = checks
    ? {
        passed: Math.max(0, checks.passed),
        total: Math.max(0, checks.total),
        hasFailures: (checks.failed ?? 0) > 0,
      }
    : undefined;
  return {
    completedSteps: Math.min(totalSteps, Math.max(0, finished)),
    totalSteps,
    currentStep,
    verification,
    ...headline(input, currentStep, verification?.hasFailures ?? false),
  };
}

function headline(
  input: TaskPresentationInput,
  currentStep: string | undefined,
  hasFailures: boolean,
): Pick<TaskPresentation, 'state' | 'statusText' | 'primaryAction'> {
  const { status, steps = [], questionCount = 0, resultAction: primaryAction } = input;
  const at = (verb: string, alone = verb) => (currentStep ? `${verb} “${currentStep}”` : alone);

  // Whoever writes in a task that is done has its team work again.
  const isAtWork = input.executionActive || input.verification?.running;
  if (isClosed(status) && !isAtWork) {
    return { state: 'completed', statusText: 'Completed', primaryAction };
  }
  if (questionCount > 0) {
    const statusText =
      questionCount === 1 ? 'Waiting for your answer' : `${questionCount} questions need your answer`;
    return { state: 'needs_attention', statusText, primaryAction: { kind: 'answer', label: 'Answer' } };
  }
  if (input.planApprovalRequired) {
    return {
      state: 'needs_attention',
      statusText: 'Review the plan to start the work',
      primaryAction: { kind: 'approve', label: 'Review plan' },
    };
  }
  if (input.executionActive) {
    return { state: 'running', statusText: at('Working on', 'Working'), primaryAction };
  }
  if (input.verification?.running) {
    return { state: 'verifying', statusText: 'Checking the result', primaryAction };
  }
  if (input.reviewRequired || status === 'ready') {
    const statusText = hasFailures ? 'Ready to review · some checks failed' : 'Ready to review';
    return { state: 'ready_to_review', statusText, primaryAction };
  }
  const isHalted = input.stoppedAt || hasBrokenOff(status) || isInProgress(status);
  if (isHalted || steps.some((step) => hasBrokenOff(step.status))) {
    return {
      state: 'stopped',
      statusText: at('Stopped at', 'Stopped'),
      primaryAction: input.canResume ? { kind: 'resume', label: 'Resume' } : primaryAction,
    };
  }
  const statusText = input.approvalState === 'awaiting' ? 'Planning the work' : 'Ready to start';
  return { state: 'queued', statusText, primaryAction };
}

/** A task as lists, the command center and its own page have it. */
type Presented = Pick<ProjectTask, 'status' | 'work' | 'subtaskTotal' | 'subtaskDone'> &
  Partial<Pick<TaskDetail, 'approvalState' | 'subtasks' | 'category' | 'createdByKind'>> & {
    stoppedAt?: string | null;
  };

/** The headline of a task by what really goes on with it. `more`: what only its own page knows. */
export function presentTask(task: Presented, more: TaskPresentationInput = {}): TaskPresentation {
  const { status, stoppedAt, work, subtaskTotal, subtaskDone, subtasks = [] } = task;
  const isProposal = isUndecided(task);
  const isPlanning = isProposal && isBeingPlanned(work);
  const proposal = isProposal && !isPlanning ? proposalState(task) : null;
  const presented = deriveProjectTaskPresentation({
    status: proposal === 'stopped' ? 'cancelled' : status,
    stoppedAt,
    steps: stepsToName(subtasks, work),
    totalSteps: subtaskTotal,
    completedSteps: subtaskDone,
    questionCount: work.questions.length,
    planApprovalRequired: isProposal && canBeApproved(task),
    executionActive: work.workers.length > 0 && !isPlanning,
    approvalState: isPlanning ? 'awaiting' : null,
    ...more,
  });
  const isWaiting = presented.state === 'stopped' || presented.state === 'queued';
  if (isWaiting && isPutOff(task)) return { ...presented, ...PARKED };
  // A request for a plan that broke off is tried again where it stands, in the talk.
  if (!isWaiting || !lacksPlan(task) || proposal === 'stopped') return presented;
  return { ...presented, ...(isUnfoughtProblem(task) ? OPEN_PROBLEM : NO_PLAN) };
}

/** While somebody works, only what they work on is named. */
const stepsToName = (steps: readonly ProjectTask[], { workers }: TaskWork) =>
  workers.length === 0 ? steps : steps.filter(({ id }) => workers.some(({ stepId }) => stepId === id));

/** Nobody has planned it, and nobody does: all that can be done is to ask the manager for a plan. */
export const lacksPlan = ({ subtaskTotal, status, work }: Presented) =>
  subtaskTotal === 0 && work.workers.length === 0 && work.questions.length === 0 && !isFinished(status);

/** A problem that was noticed by itself, and against which nobody has planned anything. */
export const isUnfoughtProblem = ({
  subtaskTotal,
  status,
  category = null,
  createdByKind = null,
}: Presented) => subtaskTotal === 0 && isOpenAutomaticIncident({ status, category, createdByKind });

const OPEN_PROBLEM = {
  state: 'needs_attention',
  statusText: 'Open problem · nobody is on it',
  primaryAction: { kind: 'resume', label: 'Continue' },
} satisfies Partial<TaskPresentation>;
/** It can be approved after all, where it is written down. */
const PARKED = { state: 'queued', statusText: PUT_OFF, primaryAction: undefined } as const;
const NO_PLAN = { statusText: 'It has no plan yet', primaryAction: { kind: 'resume', label: 'Plan it' } };
