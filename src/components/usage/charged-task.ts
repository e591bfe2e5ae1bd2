import { to } from '@/common/daemon/routes';
import { TaskDetail } from '@/common/records/project-task';
import { taskTitle } from '@/common/tasks/ai-agent-task';
import { getAiAgentTaskById } from '@/src/actions/ai-agent-tasks';
import { unlessMissing } from '@/src/actions/cloud-error';
import { getLocalAgentInfo, resolveTaskAgent } from '@/src/components/agents/agent-identity';
import { aiTaskHref, taskHref } from '@/src/components/common/page-links.pure';
import { askDaemon, dataOf } from '@/src/quarn-client/ask-daemon';

/** A task as far as its costs are concerned, whoever worked on it. */
export interface ChargedTask {
  title: string;
  status: string;
  agent: { name: string; icon: string } | null;
  model: string | null;
  href: string | null;
}

/** A charge names its task alone: one of a cloud agent, or one of the project's board. Null when it is gone. */
export async function readChargedTask(taskId: string): Promise<ChargedTask | null> {
  const inCloud = await getAiAgentTaskById(taskId).catch(unlessMissing);
  if (inCloud) {
    return {
      title: taskTitle(inCloud),
      status: inCloud.status,
      agent: resolveTaskAgent(inCloud),
      model: inCloud.model,
      href: aiTaskHref(inCloud.id),
    };
  }
  const path = to('/project-tasks/:taskId', { taskId });
  const task = await dataOf(askDaemon({ reads: TaskDetail, path })).catch(unlessMissing);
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
