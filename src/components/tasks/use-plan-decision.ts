'use client';

import { useRouter } from 'next/navigation';
import { toast } from 'sonner';
import { taskHref } from '@/src/components/common/page-links.pure';
import { useBusyWith, useFailure } from '@/src/components/kit';
import { useTaskActions } from './use-task-actions';
import { useStartTask } from './use-task-dispatch';

export type PlanDecision = 'approved' | 'declined';

/** The owner's word on a plan, from a list that shows many. Approved work starts at once, on this computer. */
export function usePlanDecision(
  projectId: string,
  /** Leads to the task some other way than through this window. */
  onOpen?: () => void,
) {
  const router = useRouter();
  const { decideTask } = useTaskActions();
  const start = useStartTask(projectId);
  const [deciding, during] = useBusyWith<PlanDecision>();
  const [error, setError] = useFailure('Your decision on a plan');

  const send = async (taskId: string, decision: PlanDecision): Promise<boolean> => {
    setError(null);
    const reply = await decideTask(taskId, decision);
    if (!reply.ok) setError(reply.error.message);
    else if (decision === 'approved') {
      const { started, reason } = await start(taskId);
      // What stood here has left the list with the decision, so that nobody would read it there.
      if (!started) {
        const open = onOpen ?? (() => router.push(taskHref({ id: taskId }, projectId)));
        toast.warning('The plan is approved, but nothing has started', {
          description: reason,
          duration: 20_000,
          action: { label: 'Open the task', onClick: open },
        });
      }
    }
    return reply.ok;
  };
  /** Answers whether the word was taken. */
  const decide = (taskId: string, decision: PlanDecision) => during(decision, send(taskId, decision));
  return { deciding, error, decide };
}
