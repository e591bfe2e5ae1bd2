'use client';

import { toast } from 'sonner';
import type { TaskDetail } from '@/common/records/project-task';
import { planningRequest } from '@/common/tasks/planning-request.pure';
import { appsOfTask } from '@/common/tasks/project-task';
import { messageOf } from '@/common/text/error-message.pure';
import { tellOutcome } from '@/src/components/composer/composer-notices';
import type { DispatchOutcome } from '@/src/components/composer/dispatch-outcome.pure';
import { usePlanAutonomy } from '@/src/components/composer/plan-autonomy';
import type { TurnOptions } from '@/src/components/composer/task-send';
import { lacksPlan } from '@/src/components/tasks/task-presentation.pure';
import { useTaskActions } from '@/src/components/tasks/use-task-actions';
import { useTaskDispatch } from '@/src/components/tasks/use-task-dispatch';
import { useAppWorkspaces, type WorkspaceApp } from './use-app-workspaces';

const NO_APPS: readonly WorkspaceApp[] = [];

/** A task's plan: it is made, decided on and started, and goes on where it stopped. */
export function useTaskPlan({
  projectId,
  taskId,
  task,
  cwd,
  ask,
  onChange,
  onDispatched,
}: {
  projectId: string;
  taskId: string;
  task: TaskDetail | null;
  cwd: string | null;
  ask: (text: string, more?: Partial<TurnOptions>) => Promise<unknown>;
  onChange: () => void;
  onDispatched: () => void;
}) {
  const actions = useTaskActions();
  const workspaces = useAppWorkspaces(projectId, task ? appsOfTask(task) : NO_APPS);
  const dispatch = useTaskDispatch(task, {
    projectId,
    conversationId: task?.conversationId,
    cwd,
    onDispatched,
    folders: workspaces.settled,
  });
  const [autonomy, setAutonomy] = usePlanAutonomy(projectId);

  const decide = async (decision: 'approved' | 'declined') => {
    const reply = await actions.decideTask(taskId, decision);
    onChange();
    if (!reply.ok) throw new Error(reply.error.message);
    // Its owner may have left the page by now.
    if (decision === 'approved') void dispatch.startReady();
  };

  const restart = async (stepId: string): Promise<DispatchOutcome> => {
    const reply = await actions.retrySubtask(stepId);
    return reply.ok ? dispatch.startReady() : { kind: 'error', message: reply.error.message };
  };
  // What the manager is told is long, and written for the manager: whoever couldn't ask presses again.
  const make = () =>
    task &&
    ask(planningRequest(task), { autonomy: 'plan', verify: false }).catch((failure) =>
      toast.error('The manager couldn’t be asked for a plan.', { description: messageOf(failure) }),
    );

  return {
    workspaces,
    dispatch,
    autonomy,
    setAutonomy,
    decide,
    make,
    restart,
    retry: (stepId: string) => restart(stepId).then(tellOutcome),
    /** The one thing that can be done for a task on which nobody works. */
    async resume() {
      if (task && lacksPlan(task)) return make();
      tellOutcome(await dispatch.resume());
    },
  };
}
