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
  planning: { title: 'Your team plans the work', action: 'Open' },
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

/** The team is still at it: there is nothing to do for the owner yet. */
export const waitsForOwner = ({ proposal }: Pick<AttentionItem, 'proposal'>) => proposal !== 'planning';

/** Whoever files a task knows that it has no plan yet. */
export const isNewToOwner = (item: Pick<AttentionItem, 'proposal'>) =>
  waitsForOwner(item) && item.proposal !== 'unplanned';

/** Why there is no plan to decide on. */
export const WITHOUT_PLAN: Record<Exclude<ProposalState, 'planning' | 'proposed'>, string> = {
  asks: 'Waiting for your answer.',
  stopped: 'Stopped before there was a plan.',
  unplanned: 'It has no plan yet.',
};
