import { taskTitle } from '@/common/tasks/ai-agent-task';
import { readProjectTask } from '@/common/tasks/project-task';
import { getAiAgentTaskById } from '@/src/actions/ai-agent-tasks';
import { getLocalAgentInfo, resolveTaskAgent } from '@/src/components/agents/agent-identity';
import { aiTaskHref, taskHref } from '@/src/components/common/page-links.pure';
import type { useQuarnAction } from '@/src/quarn-client/use-quarn';

/** A task as far as its costs are concerned, whoever worked on it. */
export interface ChargedTask {
  title: string;
  status: string;
  agent: { name: string; icon: string } | null;
  model: string | null;
  href: string | null;
}

/** A charge names its task alone: one of a cloud agent, or one of the project's board. Null when it is gone. */
export async function readChargedTask(
  taskId: string,
  call: ReturnType<typeof useQuarnAction>,
): Promise<ChargedTask | null> {
  try {
    const task = await getAiAgentTaskById(taskId);
    return {
      title: taskTitle(task),
      status: task.status,
      agent: resolveTaskAgent(task),
      model: task.model,
      href: aiTaskHref(task.id),
    };
  } catch {
    const { data } = await call({ path: `/project-tasks/${encodeURIComponent(taskId)}` });
    const task = readProjectTask(data);
    if (!task) return null;
    const agent = getLocalAgentInfo(task.agentType);
    return {
      title: task.title,
      status: task.status,
      agent: agent && { name: agent.name, icon: agent.image },
      model: task.agentModel,
      href: task.projectId ? taskHref(task, task.projectId) : null,
    };
  }
}
