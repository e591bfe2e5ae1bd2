import type { TaskWork } from '@/common/records/task-work';

/** The manager is at work on the task itself, so that its plan may still change. */
export const isBeingPlanned = ({ workers }: TaskWork): boolean =>
  workers.some(({ stepId, role }) => stepId === null && (role ?? 'pm') === 'pm');

/** The owner has a question to answer. Until then whoever works on the task waits, too. */
export const asks = ({ work }: { work: TaskWork }): boolean => work.questions.length > 0;

interface Proposal {
  work: TaskWork;
  subtaskTotal: number;
}

/** How it stands with a task on which its owner has yet to decide. */
export type ProposalState = 'planning' | 'asks' | 'proposed' | 'stopped' | 'unplanned';

export function proposalState({ work, subtaskTotal }: Proposal): ProposalState {
  if (isBeingPlanned(work)) return 'planning';
  if (asks({ work })) return 'asks';
  if (subtaskTotal > 0) return 'proposed';
  return work.brokenOff ? 'stopped' : 'unplanned';
}

/** There is a whole plan to decide on. */
export const canBeApproved = ({ work, subtaskTotal }: Proposal): boolean =>
  subtaskTotal > 0 && !isBeingPlanned(work);
