'use client';

import { toast } from 'sonner';
import type { ProjectTask } from '@/common/records/project-task';
import { planningRequest } from '@/common/tasks/planning-request.pure';
import { askAtOnce } from '@/src/components/composer/message-queue';
import { refusalText } from '@/src/components/composer/task-send';
import { usePmRunOn } from '@/src/components/tasks/use-pm-run-on';
import { getOrCreateProjectWorkspacePath } from '@/src/quarn-client/use-project-folder';

/** Has the project's manager plan a task that was just filed. */
export function usePlanRequest(projectId: string): (task: ProjectTask) => Promise<void> {
  const { agentType, model, effort } = usePmRunOn(projectId);
  return async (task) => {
    // The folder is looked up at each request, before anything is asked. `?? undefined` turns a
    // null choice into one that isn't set.
    const options = {
      projectId,
      projectTaskId: task.id,
      autonomy: 'plan',
      verify: false,
      cwd: (await getOrCreateProjectWorkspacePath(projectId)) ?? '',
      agentType: agentType ?? undefined,
      model: model ?? undefined,
      effort: effort ?? undefined,
    };
    // The prompt is built from a fuller record than the one at hand, so the fields a newly filed
    // task lacks are filled in.
    const started = await askAtOnce({
      to: 'conversation',
      conversationId: task.conversationId ?? '',
      prompt: planningRequest({ ...task, subtasks: [], detailVersion: null }),
      options,
    });
    if (started.ok) return;
    // The reply's own message goes first; the text for the reason is used only without one. A
    // refusal is a warning, since the task itself stays filed.
    const description = started.message ?? refusalText(started.reason);
    toast.warning('The task is filed, but nobody plans it yet', { description });
  };
}
