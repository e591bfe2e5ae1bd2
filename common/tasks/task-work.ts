import type { TaskWork } from '@/common/records/task-work';

/** The manager is at work on the task itself, so that its plan may still change. */
export const isBeingPlanned = ({ workers }: TaskWork): boolean =>
  workers.some(({ stepId, role }) => stepId === null && (role ?? 'pm') === 'pm');

/** The owner has a question to answer. Until then whoever works on the task waits, too. */
const asks = ({ work }: { work: TaskWork }): boolean => work.questions.length > 0;

interface Proposal {
  work: TaskWork;
  subtaskTotal: number;
}

/** Why a task that nobody plans any more waits for its owner's decision. */
export type ProposalState = 'asks' | 'proposed' | 'stopped' | 'unplanned';

export function proposalState({ work, subtaskTotal }: Proposal): ProposalState {
  if (asks({ work })) return 'asks';
  if (subtaskTotal > 0) return 'proposed';
  return work.brokenOff ? 'stopped' : 'unplanned';
}

/** There is a whole plan to decide on. */
export const canBeApproved = ({ work, subtaskTotal }: Proposal): boolean =>
  subtaskTotal > 0 && !isBeingPlanned(work);
