import {
  localAgentIdFromModel,
  localEffortFromModel,
  localModelFromModel,
} from '@/common/agents/model-ids.pure';
import { recordOf, textOf } from '@/common/daemon/json.pure';
import type { TurnOnTask } from '@/common/daemon/routes/runs';
import { appendFileMentions } from '@/common/mentions/file-mentions.pure';

/** Tasks of the account's cloud, whoever works on them. */

/** A file in the cloud. Agents of this computer open it at its `path`: they can't sign in there. */
export interface CloudAttachment {
  url: string;
  description: string;
  name?: string;
  path?: string;
}

/** The files as the cloud gets them, where no path of this computer means anything. */
export const withoutPaths = <F extends CloudAttachment>(files: readonly F[]) =>
  files.map(({ path: _, ...file }) => file);

export interface AiTaskRequest {
  projectId: string;
  /** The request as the agent receives it. */
  prompt: string;
  /** What runs it: a model of the cloud, or an agent of this computer ("local:codex#gpt-5#high"). */
  model?: string | null;
  files?: readonly CloudAttachment[];
  metadata?: Record<string, unknown>;
  /** Makes it a further task of this one. */
  primaryTaskId?: string;
  /** The bridge of this computer, for tasks that run in the cloud. */
  deviceId?: string | null;
  /** The folder of this computer that the thread is about, where it isn't the project's own. */
  directory?: string | null;
  /** It was asked beside the files of this computer, with a folder open or without. */
  isCollab?: boolean;
}

/** What an agent of this computer is told of the files. */
const filesHere = ({ files = [] }: Pick<AiTaskRequest, 'files'>) =>
  files.map(({ url, path = url, description }) => ({ type: 'file', value: path, note: description }));

const present = (fields: Record<string, string | undefined | null>) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value));

/** The record of a task. What a local agent does for it is only written down there. */
export function aiTaskRecord(request: AiTaskRequest): Record<string, unknown> {
  const { projectId, prompt, model, files = [], metadata = {}, primaryTaskId, deviceId, directory } = request;
  const isCollab = !primaryTaskId && Boolean(directory || request.isCollab);
  const agent = localAgentIdFromModel(model);
  const own = agent
    ? {
        category: 'software-engineering',
        skip_agent_call: true,
        provider: 'local',
        model: agent,
        metadata: {
          ...metadata,
          local_agent: true,
          local_agent_type: agent,
          // For whoever goes on with the thread without having heard of them.
          ...(files.length > 0 && { local_agent_files: filesHere(request) }),
          ...present({
            local_agent_model: localModelFromModel(model),
            local_agent_effort: localEffortFromModel(model),
          }),
        },
      }
    : {
        category: 'computer',
        ...present({ device_id: deviceId }),
        ...(model && { provider: 'openrouter', model }),
        ...(Object.keys(metadata).length > 0 && { metadata }),
      };
  return {
    project_id: projectId,
    task: prompt,
    is_primary: !primaryTaskId,
    ...present({ primary_task_id: primaryTaskId }),
    // What follows on a task is about the same folder.
    ...(isCollab && { is_collab: true, ...present({ directory }) }),
    ...(files.length > 0 && { files: withoutPaths(files) }),
    ...own,
  };
}

/** The folders that were chosen beside the text. */
export function foldersIn({ context_tags: tags }: Record<string, unknown> = {}): string[] {
  return (Array.isArray(tags) ? tags : [])
    .map(recordOf)
    .flatMap(({ type, value }) => (type === 'folder' && textOf(value)) || []);
}

/** What the daemon is told to have an agent of this computer work on a task, in `cwd`. */
export function localTaskRun(
  { projectId, prompt, files, model, primaryTaskId, metadata }: AiTaskRequest,
  cwd: string,
): TurnOnTask {
  return {
    prompt: appendFileMentions(prompt, filesHere({ files })),
    projectId,
    cwd,
    autonomy: 'auto',
    folders: foldersIn(metadata),
    ...present({
      agentType: localAgentIdFromModel(model),
      model: localModelFromModel(model),
      effort: localEffortFromModel(model),
      // A follow-up goes on in the session of the thread's first task.
      sessionTaskId: primaryTaskId,
    }),
  };
}
