import {
  isLocalAgentModel,
  localAgentIdFromModel,
  localAgentModelValue,
  localEffortFromModel,
  localModelFromModel,
} from '@/common/agents/model-ids.pure';
import { type ContextTag, formatTagsForPrompt, tagsToMetadata } from '@/common/mentions/context-block.pure';
import { appendFileMentions } from '@/common/mentions/file-mentions.pure';
import type { AiAgentTask } from '@/common/tasks/ai-agent-task';
import { createAiAgentTask } from '@/src/actions/ai-agent-tasks';
import { extractMentionIcons } from '@/src/components/common/app-icon-cache';
import type { SendCall } from '@/src/components/tasks/task-send';
import { getOrCreateProjectWorkspacePath } from '@/src/quarn-client/use-project-folder';

export interface CloudTaskRequest {
  projectId: string;
  /** The request as the agent receives it. */
  prompt: string;
  /** What runs it: a model of the cloud, or an agent of this computer ("local:codex#gpt-5#high"). */
  model?: string | null;
  files?: readonly { url: string; description: string }[];
  metadata?: Record<string, unknown>;
  /** Makes it a further task of this one. */
  primaryTaskId?: string;
  /** The bridge of this computer, for tasks that run in the cloud. */
  deviceId?: string | null;
}

/** What was written and pointed at, as the cloud's agents get it, and what the task's record keeps of it. */
export function promptOf(
  written: string,
  tags: readonly ContextTag[] = [],
): Pick<CloudTaskRequest, 'prompt' | 'metadata'> {
  const text = written.trim();
  const icons = extractMentionIcons(text);
  return {
    prompt: formatTagsForPrompt(tags, text),
    metadata: { ...tagsToMetadata(tags), ...(icons && { inline_icons: icons }) },
  };
}

/** The cloud refused a task, with what it said about it. */
export class CloudTaskError extends Error {
  constructor(
    message: string,
    readonly status: number | null = null,
    readonly code?: string,
  ) {
    super(message);
  }
}

const present = (fields: Record<string, string | undefined | null>) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value));

/** The record of a task. What a local agent does for it is only written down there. */
export function cloudTaskRecord(request: CloudTaskRequest): Record<string, unknown> {
  const { projectId, prompt, model, files = [], metadata = {}, primaryTaskId, deviceId } = request;
  const agent = localAgentIdFromModel(model);
  const own = agent
    ? {
        ...{ category: 'software-engineering', skip_agent_call: true, provider: 'local', model: agent },
        metadata: {
          ...metadata,
          ...{ local_agent: true, local_agent_type: agent },
          ...present({
            local_agent_model: localModelFromModel(model),
            local_agent_effort: localEffortFromModel(model),
          }),
        },
      }
    : {
        ...{ category: 'computer', ...present({ device_id: deviceId }) },
        ...(model && { provider: 'openrouter', model }),
        ...(Object.keys(metadata).length > 0 && { metadata }),
      };
  return {
    ...{ project_id: projectId, task: prompt, is_primary: !primaryTaskId },
    ...present({ primary_task_id: primaryTaskId }),
    ...(files.length > 0 && { files }),
    ...own,
  };
}

/** What a task ran on, as the model picker names it. What failed there isn't offered again. */
export function modelOfTask({ status, model, metadata }: AiAgentTask): string | null {
  if (status === 'failed') return null;
  const { local_agent_type: agent, local_agent_model, local_agent_effort } = metadata ?? {};
  if (typeof agent !== 'string') return model;
  const [ownModel, effort] = [local_agent_model, local_agent_effort].map((part) =>
    typeof part === 'string' ? part : null,
  );
  return localAgentModelValue(agent, ownModel, effort);
}

export async function createCloudTask(request: CloudTaskRequest): Promise<AiAgentTask> {
  const { success, data, error } = await createAiAgentTask(cloudTaskRecord(request));
  if (success && data) return data;
  throw new CloudTaskError(error?.message || 'Failed to create task', error?.status, error?.code);
}

/** Has an agent of this computer work on a task in the project's folder; it goes on when the page is left. */
export async function runTaskLocally(
  call: SendCall,
  task: Pick<AiAgentTask, 'id'>,
  { projectId, prompt, files = [], model, primaryTaskId }: CloudTaskRequest,
  cwd: string,
): Promise<void> {
  const attached = files.map(({ url, description }) => ({ type: 'file', value: url, note: description }));
  const reply = await call<{ supported?: boolean }>({
    path: `/tasks/${encodeURIComponent(task.id)}/run`,
    method: 'POST',
    body: {
      ...{ prompt: appendFileMentions(prompt, attached), projectId, cwd, autonomy: 'auto' },
      ...present({
        agentType: localAgentIdFromModel(model),
        model: localModelFromModel(model),
        effort: localEffortFromModel(model),
        // A follow-up goes on in the session of the thread's first task.
        sessionTaskId: primaryTaskId,
      }),
    },
  });
  if (!reply.ok) throw new Error(reply.error?.message || 'Failed to start the local agent.');
  if (reply.data?.supported === false) {
    throw new Error("This agent can't run headless yet — open it in Brimlet Code's Native mode instead.");
  }
}

/**
 * Creates a task and has it worked on. `onCreated` hears of it before a local agent starts, so that the page can
 * move on; when that start fails, the task stands and the reason is thrown.
 */
export async function startCloudTask(
  call: SendCall,
  request: CloudTaskRequest,
  onCreated: (task: AiAgentTask) => void = () => {},
): Promise<AiAgentTask> {
  const local = isLocalAgentModel(request.model);
  const cwd = local ? await getOrCreateProjectWorkspacePath(call, request.projectId) : null;
  if (local && !cwd) throw new Error('Could not set up a local workspace for this project.');
  const task = await createCloudTask(request);
  onCreated(task);
  if (cwd) await runTaskLocally(call, task, request, cwd);
  return task;
}
