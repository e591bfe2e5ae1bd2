/*
 * Carries out what the voice agent asks for by tool and answers each call with text that it can go
 * on from. buildVoiceTools joins the task tools defined here with those for the desktop and for
 * knowledge, and wraps each so that an error becomes an answer too. The host is passed as a
 * function and asked at each call, so tools built once still see the current project, task and
 * requests. What has to last between calls is in the VoiceSession: get_available_context stores
 * items by id before create_task can use them, and createTask stores the task ids that other tools
 * fall back on.
 */
import type { AiAgentTask } from '@/common/records/ai-agent-task';
import type { AiRequest } from '@/common/records/ai-request';
import { messageOf } from '@/common/text/error-message.pure';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { getAiAgentTaskArtifacts, getAiAgentTasksByProjectId } from '@/src/actions/ai-agent-tasks';
import { resolveTaskAgent } from '@/src/components/agents/agent-identity';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { describeAiRequest, describeArtifacts, describeTaskStatus, spokenResponse } from './spoken.pure';
import { verdictOf } from './spoken-answer.pure';
import { orSay, spoken, type ToolParams, type VoiceHost } from './tool-host';
import { desktopTools } from './tools-desktop';
import { knowledgeTools } from './tools-knowledge';
import type { VoiceTool } from './voice-client';
import {
  buildVoiceTaskPayload,
  formatVoiceContextList,
  gatherVoiceContext,
  type VoiceContextItem,
} from './voice-context';

/** What one conversation remembers. */
export interface VoiceSession {
  /**
   * Found items by id. Each call of get_available_context adds to them and replaces those with the
   * same id, so ids from an earlier category stay usable.
   */
  context: Map<string, VoiceContextItem>;
  /** In the order in which they were started. */
  taskIds: string[];
  /** What further tasks of the same project and folder follow on. */
  primary: { taskId: string; projectId: string; directory?: string } | null;
  /**
   * True from the moment createTask asks the host until it has an answer or an error; a second
   * task is refused meanwhile.
   */
  creating: boolean;
  onTask(task: AiAgentTask): void;
  /** Writes something into the stored conversation that nobody said. */
  note(content: string, metadata: Record<string, unknown>): void;
}

export const newVoiceSession = (events: Pick<VoiceSession, 'onTask' | 'note'>): VoiceSession => ({
  context: new Map(),
  taskIds: [],
  primary: null,
  creating: false,
  ...events,
});

/** Everything the voice agent can do here. Whatever happens, it gets a sentence to go on with. */
export function buildVoiceTools(host: () => VoiceHost, session: VoiceSession): Record<string, VoiceTool> {
  // Where two sets share a name, the later one wins: knowledge over desktop over tasks.
  const tools = { ...taskTools(host, session), ...desktopTools, ...knowledgeTools(host) };
  return Object.fromEntries(
    Object.entries<VoiceTool>(tools).map(([name, run]) => [
      name,
      async (params: ToolParams) => {
        try {
          // The await is needed: returning the bare promise would leave the try block before a
          // rejection arrives, and the catch would miss it.
          return await run(params);
        } catch (error) {
          console.error(`[Voice] Client tool "${name}" failed:`, error);
          return `Error in ${name}: ${messageOf(error) || 'Unknown error'}`;
        }
      },
    ]),
  );
}

const newest = (projectId: string, limit: number) =>
  getAiAgentTasksByProjectId(projectId, true, { limit, sort: 'desc' });

function taskTools(host: () => VoiceHost, session: VoiceSession) {
  /** The page may not have read the newest task yet; after a line that dropped, it alone knows of one. */
  const currentId = () => session.taskIds.at(-1) ?? host().task?.id;
  return {
    create_task: (params) => createTask(params, host(), session),

    async cancel_task({ task_id }) {
      const id = spoken(task_id) || currentId();
      if (!id) return 'No active task to cancel.';
      return orSay('Error cancelling task', async () => {
        await host().stopTask(id);
        return `Task ${id} has been cancelled.`;
      });
    },

    async get_task_status({ task_id }) {
      const { task, steps, readTask } = host();
      const id = spoken(task_id) || currentId();
      if (!id) return 'No task is currently active.';
      // The task that the page already holds is described without another read. Only a different
      // id goes through readTask.
      if (task?.id === id) return describeTaskStatus(task, steps);
      return orSay('Error looking up task', async () => {
        const found = await readTask(id);
        return found ? describeTaskStatus(found.task, found.steps) : `Task ${id} not found.`;
      });
    },

    async list_recent_tasks() {
      const { projectId } = host();
      if (!projectId) return 'No project selected.';
      return orSay('Error listing tasks', async () => {
        const tasks = await newest(projectId, 5);
        if (tasks.length === 0) return 'No recent tasks found.';
        return JSON.stringify(
          tasks.map(({ id, task, status, created_at }) => ({
            id,
            task: beginningOf(task, 100),
            status,
            created_at,
          })),
        );
      });
    },

    async get_task_details() {
      const { task, steps, artifacts } = host();
      // Takes no id and looks only at the page's own task, as steps and artifacts are at hand for
      // that one alone. A task known just to the session isn't found here.
      if (!task) return 'No task is currently active.';
      const made = artifacts.length > 0 ? describeArtifacts(artifacts) : 'No artifacts produced yet.';
      return `${describeTaskStatus(task, steps)} ${made}`;
    },

    async get_task_artifacts({ task_id }) {
      const id = spoken(task_id) || currentId();
      if (!id) return 'No task specified and no active task. Use list_recent_tasks to find task IDs.';
      return orSay('Error fetching artifacts', async () => {
        const artifacts = await getAiAgentTaskArtifacts(id);
        if (artifacts.length === 0) return `No artifacts have been produced yet for task ${id}.`;
        return describeArtifacts(artifacts);
      });
    },

    async get_pending_requests() {
      // Not wrapped in orSay, so a failed read is answered by the catch in buildVoiceTools.
      const requests = await host().readRequests();
      if (requests.length === 0) return 'No pending requests from the AI agent.';
      return tellRequests(requests);
    },

    async respond_to_ai_request({ request_id, response_text, action }) {
      const { readRequests, respond } = host();
      return orSay('Error responding', async () => {
        // Read anew rather than remembered from get_pending_requests, as the list may have changed
        // while the user was thinking.
        const requests = await readRequests();
        const id = spoken(request_id);
        // A yes meant for one question may not allow what another one asks.
        if (!id && requests.length > 1) {
          return `Several requests wait. Respond again with the request_id of the one that was answered.\n\n${tellRequests(requests)}`;
        }
        // An id that matches nothing isn't replaced by the one request that waits: with only "a"
        // open, an answer to "b" is turned down. Without an id there is at most one request left
        // at this point.
        const request = id ? requests.find((other) => other.id === id) : requests[0];
        if (!request) return 'No pending request found to respond to.';
        const words = spoken(response_text);
        // An agent that heard a yes would go on without the app, which only a press makes.
        const said = verdictOf(words);
        // Only a yes is held back; any other answer to such a request goes on to respond.
        if (request.type === 'create_app' && said === 'yes') {
          return 'A new app is added in Brimlet itself. Ask the user to press "Add the app" at this request.';
        }
        // These two types need a decision, so unclear words go back to the user instead of being
        // submitted. Other types take free text.
        if (said === null && /^(approval|confirmation)$/.test(request.type)) {
          return 'That is neither a clear yes nor a clear no. Ask the user for one of the two, then respond again.';
        }
        const answer = spokenResponse(request, words, spoken(action));
        const outcome = await respond(request.id, answer);
        // Thrown, so that a refusal by the host takes the same way as a failed call and is never
        // reported as submitted.
        if (!outcome.ok) throw new Error(outcome.message);
        return `Response submitted successfully for: ${request.title || 'the request'}.`;
      });
    },

    async get_available_context({ category }) {
      const kind = spoken(category);
      return orSay('Error fetching context', async () => {
        const found = await gatherVoiceContext(host().projectId, kind);
        for (const item of found.items) session.context.set(item.id, item);
        return formatVoiceContextList(found, kind);
      });
    },
  } satisfies Record<string, VoiceTool>;
}

/** Where there are several, each has to be named to be answered. */
const tellRequests = (requests: readonly AiRequest[]) =>
  requests
    .map((request) =>
      requests.length > 1
        ? `${describeAiRequest(request)} Its request_id is ${request.id}.`
        : describeAiRequest(request),
    )
    .join('\n\n');

/** Marks the request as spoken; pages show it without. */
const spokenTask = (description: string, directory?: string) =>
  directory
    ? { task: `[voice_agent] [directory: ${directory}] ${description}`, metadata: { directory } }
    : { task: `[voice_agent] ${description}`, metadata: {} };

/**
 * Starts a task from what was said, either as the first of its kind or as a follow-up. Whatever is
 * missing is answered with a sentence before anything has been changed in the session.
 */
async function createTask(params: ToolParams, host: VoiceHost, session: VoiceSession): Promise<string> {
  const description = spoken(params.task_description);
  if (!host.projectId) return 'No project selected. Please select a project first.';
  if (!description) return 'Say what the task is about.';
  if (!host.model) return 'Which agent works here isn’t known yet. Try again in a moment.';
  if (session.creating) return 'A task is already being created. Wait for it to start, then try again.';

  const { projectId, directory } = host;
  const ids = spoken(params.context_ids).split(',');
  // Unknown ids are left out without a word: "a, x, b" with no item "x" gives the items of a and
  // b. If none is left, the task is written as one without context.
  const context = ids.flatMap((id) => session.context.get(id.trim()) ?? []);
  const { task: prompt, metadata } =
    context.length > 0 ? buildVoiceTaskPayload(description, context) : spokenTask(description, directory);
  // The flag may come as a boolean or as text; anything else counts as no.
  const startsNew = params.start_new_task === true || params.start_new_task === 'true';
  const { primary } = session;
  // Project and folder must both match, and two missing folders match as well. Only one primary
  // task is remembered: after one in folder A and then one in folder B, going back to A starts a
  // new primary task.
  const goesOn = !startsNew && primary?.projectId === projectId && primary.directory === directory;
  const primaryTaskId = goesOn ? primary.taskId : null;
  const kind = primaryTaskId ? 'Follow-up task' : 'Primary task';

  const onCreated = (task: AiAgentTask) => {
    session.taskIds.push(task.id);
    // A follow-up leaves the primary task as it is, so follow-ups don't form a chain: after t1,
    // both t2 and t3 are tied to t1.
    if (!primaryTaskId) session.primary = { taskId: task.id, projectId, directory };
    session.onTask(task);
    const agent = resolveTaskAgent(task);
    // Not waited for, and a failure is only logged, so the display can't hold up or spoil the
    // task.
    void desktopApi()
      ?.voiceHudContent({
        type: 'task_progress',
        taskName: task.task || task.name || 'Task',
        status: 'pending',
        agent,
        currentStep: 0,
        totalSteps: 0,
        stepDescription: '',
      })
      .catch((error) => console.warn('[Voice] HUD task progress failed (non-fatal):', error));
    // readMessage in voice-conversation-view.tsx knows this note by its tool_name and leaves it
    // out where the task's card is shown.
    session.note(`${kind} created: ${description}`, {
      source: 'tool_result',
      tool_name: 'create_task',
      task_id: task.id,
      agent_id: agent.id,
    });
  };

  // There is no await between the check of this flag above and this line, so two calls at the same
  // time can't both get through.
  session.creating = true;
  try {
    const { id, status, ...task } = await host.startTask(
      {
        projectId,
        prompt,
        metadata,
        model: host.model,
        deviceId: host.deviceId,
        directory,
        ...(primaryTaskId && { primaryTaskId }),
      },
      onCreated,
    );
    // The task exists all the same, so its id is told. Without an error message, trim takes away
    // the space left at the end.
    if (status === 'failed') {
      return `${kind} ${id} was created, but it failed at once. ${task.error_message ?? ''}`.trim();
    }
    return [
      `${kind} created successfully with ID: ${id}.`,
      `Status: ${status}.`,
      `Running on ${resolveTaskAgent(task).name}.`,
      primaryTaskId && `This is a follow-up to the primary task ${primaryTaskId}.`,
      `The task "${description}" is now being executed. You can check progress with get_task_status.`,
    ]
      .filter(Boolean)
      .join(' ');
  } catch (error) {
    return `Failed to create task: ${messageOf(error) || 'Unknown error'}`;
  } finally {
    // Also reached after an error. If the flag stayed set, each further task of this conversation
    // would be refused.
    session.creating = false;
  }
}
