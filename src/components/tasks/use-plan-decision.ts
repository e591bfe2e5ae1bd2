'use client';

import { useState } from 'react';
import { useTaskActions } from './use-task-actions';
import { useStartTask } from './use-task-dispatch';

export type PlanDecision = 'approved' | 'declined';

/** The owner's word on a plan, from a list that shows many. Approved work starts at once, on this computer. */
export function usePlanDecision(projectId: string) {
  const { decideTask } = useTaskActions();
  const start = useStartTask(projectId);
  const [deciding, setDeciding] = useState<PlanDecision | null>(null);
  const [error, setError] = useState<string | null>(null);

  /** Answers whether the word was taken. */
  const decide = async (taskId: string, decision: PlanDecision): Promise<boolean> => {
    setDeciding(decision);
    setError(null);
    const reply = await decideTask(taskId, decision);
    if (!reply.ok) setError(reply.error.message);
    else if (decision === 'approved') {
      const { started, reason } = await start(taskId);
      if (!started && reason) setError(reason);
    }
    setDeciding(null);
    return reply.ok;
  };
  return { deciding, error, decide };
}
