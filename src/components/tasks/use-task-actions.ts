'use client';

import { useMemo } from 'react';
import { toast } from 'sonner';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { ProjectTask, type TaskRunner } from '@/common/records/project-task';
import { renewReads } from '@/src/quarn-client/reads';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

export interface NewTask {
  title: string;
  summary?: string;
  category?: string;
  /** Who of the team is to do it. */
  role?: string;
  targets?: { kind: string; appId?: string; ref?: string; isPrimary?: boolean }[];
}

/** Everything that the owner does to a task or to a step of its plan. Whoever shows it reads it again afterwards. */
export function useTaskActions() {
  const call = useQuarnAction();
  return useMemo(() => {
    const act = async (
      id: string,
      action: string,
      method = 'POST',
      body?: object,
    ): Promise<ApiFetchResult> => {
      const path = `/project-tasks/${encodeURIComponent(id)}${action}`;
      const reply = await call({ path, method, body });
      // It may have been refused because the task is another one by now than this window shows.
      if (!reply.ok) renewReads({ kind: 'tasks', of: { taskId: id } });
      return reply;
    };
    /** For what is done in passing, with no place of its own to say that it failed. */
    const told = async (acted: Promise<ApiFetchResult>, failure: string) => {
      const reply = await acted;
      if (!reply.ok) toast.error(failure, { description: reply.error.message });
    };
    return {
      createTask: (task: NewTask): Promise<ApiFetchResult<ProjectTask>> =>
        call({ reads: ProjectTask, path: '/project-tasks', method: 'POST', body: task }),
      decideTask: (id: string, decision: 'approved' | 'declined') =>
        act(id, '/approval', 'POST', { decision }),
      moveTask: (id: string, status: string) => act(id, '/move', 'POST', { status }),
      stopSubtask: (id: string) => told(act(id, '/stop'), 'The step couldn’t be stopped. Try again.'),
      retrySubtask: (id: string) => act(id, '/retry'),
      deleteTask: (id: string) => told(act(id, '', 'DELETE'), 'The step couldn’t be removed. Try again.'),
      /** What a step runs on, whatever the team is set to. */
      setStepRunOn: (id: string, { agentType, model, effort }: Partial<TaskRunner>) =>
        told(
          act(id, '', 'PATCH', {
            agentOverride: agentType ?? null,
            agentModelOverride: model || null,
            agentEffortOverride: effort || null,
          }),
          'Your choice for this step couldn’t be saved. Choose it again.',
        ),
      /** Sends finished work back to be done again, with what is to change. */
      sendBack: (id: string, note: string) => act(id, '/send-back', 'POST', { note }),
    };
  }, [call]);
}
