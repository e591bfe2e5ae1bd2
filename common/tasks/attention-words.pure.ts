import type { AttentionItem } from '@/common/daemon/console';
import type { ProposalState } from './task-work';

/** What is said of a task that waits for its owner: in lists, in notices and aloud. */

type Waiting = Pick<AttentionItem, 'kind' | 'proposal' | 'dismissible'>;

interface Words {
  title: string;
  /** On the button that leads to it. */
  action: string;
}

const PROPOSAL: Record<ProposalState, Words> = {
  asks: { title: 'Your team waits for your answer', action: 'Answer' },
  proposed: { title: 'A plan waits for your approval', action: 'Open the plan' },
  stopped: { title: 'The planning has stopped', action: 'Look into it' },
  unplanned: { title: 'A task has no plan yet', action: 'Open' },
};

export function attentionWords({ kind, proposal = 'proposed', dismissible }: Waiting): Words {
  if (kind === 'task_approval') return PROPOSAL[proposal];
  if (kind === 'task_review') return { title: 'Finished work waits for you', action: 'Review the work' };
  return { title: dismissible ? 'An app has a problem' : 'A task ran into trouble', action: 'Look into it' };
}

/** Whoever files a task knows that it has no plan yet. */
export const isNewToOwner = ({ proposal }: Pick<AttentionItem, 'proposal'>) => proposal !== 'unplanned';

/** Why there is no plan to decide on. */
export const WITHOUT_PLAN: Record<Exclude<ProposalState, 'proposed'>, string> = {
  asks: 'Waiting for your answer.',
  stopped: 'Stopped before there was a plan.',
  unplanned: 'It has no plan yet.',
};
