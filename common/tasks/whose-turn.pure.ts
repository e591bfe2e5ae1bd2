import type { ProjectTask } from '@/common/records/project-task';
import { isOpenAutomaticIncident } from './project-task';
import { isInProgress } from './task-status.pure';
import { isPutOff, isUndecided } from './task-vocabulary.pure';
import { isBeingPlanned } from './task-work';

/**
 * Whether a task is its owner's turn or the team's. Every list, figure and notice of what waits or is worked on asks here,
 * or two of them side by side would disagree.
 */
type Standing = Pick<
  ProjectTask,
  'status' | 'approvalState' | 'subtaskTotal' | 'category' | 'createdByKind' | 'work'
>;

/** What waits for the owner: a plan to approve, a failure to look at, finished work to review. */
export type AttentionKind = 'task_approval' | 'task_failure' | 'task_review';

/** Steps begin only once their plan is approved: a row that says otherwise was read before that. */
const hasBegun = ({ work }: Standing) => work.workers.some(({ stepId }) => stepId !== null);

export function attentionKind(task: Standing): AttentionKind | undefined {
  // There is nothing to decide on while the manager is still at it.
  if (isUndecided(task)) return isBeingPlanned(task.work) || hasBegun(task) ? undefined : 'task_approval';
  if (task.status === 'failed' || isOpenAutomaticIncident(task)) return 'task_failure';
  return task.status === 'ready' ? 'task_review' : undefined;
}

/** The team has it: planning is work, too. */
export const isWithTeam = (task: Standing): boolean =>
  attentionKind(task) === undefined &&
  !isPutOff(task) &&
  (isUndecided(task) || task.status === 'todo' || isInProgress(task.status));
