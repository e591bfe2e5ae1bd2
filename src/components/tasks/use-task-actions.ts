'use client';

import { useMemo } from 'react';
import { toast } from 'sonner';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { to } from '@/common/daemon/routes';
import { ProjectTask, type TaskRunner } from '@/common/records/project-task';
import { isUnanswered } from '@/src/actions/cloud-error';
import { speak } from '@/src/components/kit/speak';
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
    const acted = async <T>(taskId: string, asked: Promise<ApiFetchResult<T>>) => {
      const reply = await asked;
      // It may have been refused because the task is another one by now than this window shows.
      if (!reply.ok) renewReads({ kind: 'tasks', of: { taskId } });
      return reply;
    };
    /** For what is done in passing, with no place of its own to say that it failed. */
    const told = async (taskId: string, asked: Promise<ApiFetchResult>, failure: string) => {
      const reply = await acted(taskId, asked);
      if (!reply.ok) toast.error(failure, { description: reply.error.message });
    };
    return {
      async createTask(task: NewTask): Promise<ApiFetchResult<ProjectTask>> {
        const reply = await call({ reads: ProjectTask, path: '/project-tasks', method: 'POST', body: task });
        if (reply.ok) speak(`The task “${reply.data.title}” is created.`);
        return reply;
      },
      async decideTask(taskId: string, decision: 'approved' | 'declined') {
        const path = to('/project-tasks/:taskId/approval', { taskId });
        const ask = () => call({ reads: ProjectTask, path, method: 'POST', body: { decision } });
        const first = await ask();
        // Perhaps only the answer got lost, and what was approved has to start. Said twice, it is the same word.
        const isLost = !first.ok && isUnanswered(first);
        const reply = await acted(taskId, isLost ? ask() : Promise.resolve(first));
        if (reply.ok) speak(`“${reply.data.title}” is ${decision === 'approved' ? 'approved' : 'parked'}.`);
        return reply;
      },
      moveTask(taskId: string, status: string) {
        const path = to('/project-tasks/:taskId/move', { taskId });
        return acted(taskId, call({ path, method: 'POST', body: { status } }));
      },
      stopSubtask(taskId: string) {
        const asked = call({ path: to('/project-tasks/:taskId/stop', { taskId }), method: 'POST' });
        return told(taskId, asked, 'The step couldn’t be stopped. Try again.');
      },
      retrySubtask: (taskId: string) =>
        acted(taskId, call({ path: to('/project-tasks/:taskId/retry', { taskId }), method: 'POST' })),
      deleteTask(taskId: string) {
        const asked = call({ path: to('/project-tasks/:taskId', { taskId }), method: 'DELETE' });
        return told(taskId, asked, 'The step couldn’t be removed. Try again.');
      },
      /** What a step runs on, whatever the team is set to. */
      setStepRunOn(taskId: string, { agentType, model, effort }: Partial<TaskRunner>) {
        const body = {
          agentOverride: agentType ?? null,
          agentModelOverride: model || null,
          agentEffortOverride: effort || null,
        };
        const asked = call({ path: to('/project-tasks/:taskId', { taskId }), method: 'PATCH', body });
        return told(taskId, asked, 'Your choice for this step couldn’t be saved. Choose it again.');
      },
      /** Sends finished work back to be done again, with what is to change. */
      sendBack(taskId: string, note: string) {
        const path = to('/project-tasks/:taskId/send-back', { taskId });
        return acted(taskId, call({ path, method: 'POST', body: { note } }));
      },
    };
  }, [call]);
}
