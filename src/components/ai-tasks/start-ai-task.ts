import { toast } from 'sonner';
import { isLocalAgentModel, localAgentModelValue } from '@/common/agents/model-ids.pure';
import { to } from '@/common/daemon/routes';
import { type ContextTag, formatTagsForPrompt, tagsToMetadata } from '@/common/mentions/context-block.pure';
import type { AiAgentTask } from '@/common/records/ai-agent-task';
import {
  type AiTaskRequest,
  aiTaskRecord,
  localTaskRun,
  withoutPaths,
} from '@/common/tasks/ai-task-record.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { sendEmployeeAiAgentMessage } from '@/src/actions/agents';
import { createAiAgentTask, getAiAgentTasksByProjectId } from '@/src/actions/ai-agent-tasks';
import { isUnheardSince, sendOnce } from '@/src/actions/sent-once';
import { extractMentionIcons } from '@/src/components/common/app-icon-cache';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { getOrCreateProjectWorkspacePath } from '@/src/quarn-client/use-project-folder';

/** What was written and pointed at, as the cloud's agents get it, and what the task's record keeps of it. */
export function promptOf(
  written: string,
  tags: readonly ContextTag[] = [],
): Pick<AiTaskRequest, 'prompt' | 'metadata'> {
  const text = written.trim();
  const icons = extractMentionIcons(text);
  return {
    prompt: formatTagsForPrompt(tags, text),
    metadata: { ...tagsToMetadata(tags), ...(icons && { inline_icons: icons }) },
  };
}

/** The cloud refused a task, with what it said about it. */
class AiTaskError extends Error {
  constructor(
    message: string,
    readonly status: number | null = null,
    readonly code?: string,
  ) {
    super(message);
  }
}

/** What a task ran on, as the model picker names it. */
export function modelOfTask({ model, metadata }: AiAgentTask): string | null {
  const { local_agent_type: agent, local_agent_model, local_agent_effort } = metadata ?? {};
  if (typeof agent !== 'string') return model;
  const [ownModel, effort] = [local_agent_model, local_agent_effort].map((part) =>
    typeof part === 'string' ? part : null,
  );
  return localAgentModelValue(agent, ownModel, effort);
}

/** The task of a request that the cloud took without saying so. */
async function findTask(
  { projectId, prompt, primaryTaskId }: AiTaskRequest,
  since: number,
): Promise<AiAgentTask | undefined> {
  const latest = await getAiAgentTasksByProjectId(projectId, false, { sort: 'desc' });
  return latest.find(
    (task) =>
      task.task === prompt &&
      (task.primary_task_id ?? undefined) === primaryTaskId &&
      isUnheardSince(since, task),
  );
}

async function createAiTask(request: AiTaskRequest): Promise<AiAgentTask> {
  const record = aiTaskRecord(request);
  const sent = await sendOnce(
    JSON.stringify(record),
    async () => {
      const answer = await createAiAgentTask(record);
      return { ...answer, status: answer.error?.status };
    },
    (since) => findTask(request, since),
  );
  if (sent.data) return sent.data;
  const { error } = sent.refusal;
  const what = request.primaryTaskId ? 'follow-up task' : 'task';
  throw new AiTaskError(error?.message || `Failed to create ${what}`, error?.status, error?.code);
}

/** Has an agent of this computer work on a task in the project's folder; it goes on when the page is left. */
async function runTaskLocally(taskId: string, request: AiTaskRequest, cwd: string): Promise<void> {
  const path = to('/tasks/:taskId/run', { taskId });
  const reply = await askDaemon({ path, method: 'POST', body: localTaskRun(request, cwd) });
  if (!reply.ok) throw new Error(reply.error.message || 'Failed to start the local agent.');
  if (reply.data.supported === false) {
    throw new Error("This agent can't run headless yet — open it in Brimlet Code's Native mode instead.");
  }
}

/**
 * Creates a task and has it worked on. `onCreated` hears of it before a local agent starts, so that the page can
 * move on; when that start fails, the task stands and the reason is thrown.
 */
export async function startAiTask(
  request: AiTaskRequest,
  onCreated: (task: AiAgentTask) => void = () => {},
): Promise<AiAgentTask> {
  const local = isLocalAgentModel(request.model);
  const cwd = local ? request.directory || (await getOrCreateProjectWorkspacePath(request.projectId)) : null;
  if (local && !cwd) throw new Error('Could not set up a local workspace for this project.');
  const task = await createAiTask(request);
  onCreated(task);
  if (cwd) await runTaskLocally(task.id, request, cwd);
  return task;
}

/** A hosted employee, who does everything in its threads itself. */
interface Employee {
  id: string;
  /** Who writes to it. */
  userId: string;
  env?: string;
}

/** The same from inside a thread. A task that nobody could start stands, and says itself that nobody works on it yet. */
export async function requestTask(
  request: AiTaskRequest,
  employee?: Employee,
  onCreated?: (task: AiAgentTask) => void,
): Promise<AiAgentTask> {
  if (employee) {
    return sendEmployeeAiAgentMessage({
      content: request.prompt,
      user_id: employee.userId,
      agent_type: 'employee',
      env: employee.env,
      employee_ai_agent_id: employee.id,
      primary_task_id: request.primaryTaskId,
      files: withoutPaths(request.files ?? []),
    });
  }
  let created: AiAgentTask | undefined;
  try {
    return await startAiTask(request, (task) => {
      created = task;
      onCreated?.(task);
    });
  } catch (failure) {
    if (!created) throw failure;
    toast.error(messageOf(failure));
    return created;
  }
}
