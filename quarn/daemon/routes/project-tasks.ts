import type { IncomingMessage, ServerResponse } from 'node:http';
import { isRecord, textOf } from '@/common/daemon/json.pure';
import { readProjectTask, readTaskDetail } from '@/common/tasks/project-task';
import { blockedDelegationModel, blockedModelMessage } from '@/quarn/daemon/agents/model-policy';
import {
  dispatchTask,
  getTask,
  heldAmong,
  moveTask,
  type RunnerContext,
  releaseLocally,
  stopStep,
  taskRunnerContext,
} from '@/quarn/daemon/planning/project-task-runner';
import { getActiveRun, listActiveRuns } from '@/quarn/daemon/runs/active-runs';
import { stopStructuredTurn } from '@/quarn/daemon/runs/structured-turn';
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody, relay, upstreamPath } from '@/quarn/daemon/server/relay';
import { refuseAgent, relayUpstream, sendData, sendError } from '@/quarn/daemon/server/respond';
import { emitTaskChanged } from '@/quarn/daemon/server/task-events';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import type { UpstreamResult } from '@/quarn/daemon/server/upstream';
import { ownProject, passScope } from './record-scope';
import { forwardChange, parentIn, taskIn, taskMutationEvent } from './task-changes';
import { answerTask, answerTasks } from './task-reads';
import { existingFolder, folderForTurn } from './turn-start';

type Answer = (
  request: IncomingMessage,
  response: ServerResponse,
  context: RouteContext,
  id: string,
) => Promise<true>;

/**
 * A project's tasks and the steps of their plans. The cloud keeps them and their rules, so that no two surfaces disagree;
 * what only this computer can do happens here: agents are started and stopped on the steps. Every change is told to the
 * open windows once the cloud has it.
 */
const ROUTES: Readonly<Record<string, Answer>> = {
  GET: (_, response, context, id) => answerTask(response, context, id),
  PATCH: change,
  DELETE: change,
  'POST move': move,
  'POST approval': decide,
  'POST dispatch-check': (request, response, context) => relay(context),
  'POST dispatch': dispatch,
  'POST retry': retry,
  'POST stop': stop,
  'GET stopped-steps': stoppedSteps,
};

export const handleProjectTasks: RouteHandler = async (request, response, context) => {
  const { method, segments } = context;
  const [family, id, action, more] = segments;
  if (family !== 'project-tasks' || more) return false;
  if (!id) {
    if (method === 'GET') return answerTasks(response, context);
    return method === 'POST' && change(request, response, context);
  }
  if (id === 'archive-accepted' && !action) {
    if (method !== 'POST') return false;
    return context.run ? refuseAgent(response, 'put work away') : change(request, response, context);
  }
  const route = ROUTES[`${method} ${action ?? ''}`.trim()];
  if (!route) return false;
  if (!(await passScope(context, taskIn(context, id)))) return true;
  return route(request, response, context, id);
};

/** The task that the owner has just accepted; nothing for a step, nor when it can't be told from one. */
export function acceptedParentTaskId(status: unknown, addressedId: string, row: unknown): string | null {
  if (status !== 'accepted' || !isRecord(row) || parentIn(row)) return null;
  return textOf(row.id) ?? addressedId;
}

const idIn = ({ data }: UpstreamResult) => (isRecord(data) ? textOf(data.id) : undefined);

/**
 * Hands a change on to the cloud and tells the windows when it landed. The dearest models are for the owner to choose, for
 * a step as for any work that one agent hands to another.
 */
async function change(
  request: IncomingMessage,
  response: ServerResponse,
  context: RouteContext,
  id?: string,
): Promise<true> {
  const body = context.run ? await readFields(request) : {};
  const model = textOf(body.agentModelOverride) ?? textOf(body.agent_model_override);
  const blocked = blockedDelegationModel(model);
  if (model && blocked) sendError(response, 'bad_request', blockedModelMessage(model, blocked));
  else await forwardChange(request, response, context, id);
  return true;
}

/** The manager of a task does what the owner said to it; whoever does a step of the plan has heard nothing. */
function hearsOwner({ run: caller }: RouteContext): boolean {
  const run = caller && getActiveRun(caller.id);
  return !run || Boolean(!run.parentTaskId && (run.projectChannelMessageId || run.projectTaskId));
}

async function decide(
  request: IncomingMessage,
  response: ServerResponse,
  context: RouteContext,
  id: string,
): Promise<true> {
  if (!hearsOwner(context)) return refuseAgent(response, 'decide about a plan');
  return change(request, response, context, id);
}

/** Accepted work is over: whatever still runs for it is ended. */
async function move(
  request: IncomingMessage,
  response: ServerResponse,
  context: RouteContext,
  id: string,
): Promise<true> {
  const { status } = context.run ? await readFields(request) : {};
  if (status === 'accepted' || status === 'archived') return refuseAgent(response, `mark work as ${status}`);
  const moved = await forwardChange(request, response, context, id);
  // Whoever puts a step back into the queue wants it to run, also when the owner had stopped it.
  if (moved?.answer.ok && moved.body.status === 'todo') releaseLocally(idIn(moved.answer) ?? id);
  const accepted = moved?.answer.ok && acceptedParentTaskId(moved.body.status, id, moved.answer.data);
  if (!accepted) return true;
  const leftovers = listActiveRuns().filter(({ projectTaskId, parentTaskId, taskId }) =>
    [projectTaskId, parentTaskId, taskId].includes(accepted),
  );
  for (const { key } of leftovers) stopStructuredTurn(key);
  if (!leftovers.some(({ subtaskId }) => subtaskId)) return true;
  // A step that was ended in the middle would say for ever that somebody works on it.
  const task = await getTask(context.upstream, accepted);
  for (const step of task?.subtasks ?? []) {
    const place = { parentTaskId: accepted, projectId: task?.projectId ?? undefined };
    if (step.status === 'working') await stopStep(step.id, place);
  }
  return true;
}

/** Looks at the plan and starts what can start on this computer. */
async function dispatch(
  request: IncomingMessage,
  response: ServerResponse,
  context: RouteContext,
  id: string,
): Promise<true> {
  if (await refuseUnreadableBody(context)) return true;
  const { upstream } = context;
  const body = await readFields(request);
  const [conversationId, named] = [textOf(body.conversationId), textOf(body.cwd)];
  if (!conversationId || !named) {
    sendError(response, 'bad_request', 'conversationId and cwd are required');
    return true;
  }
  const answer = await upstream.call({ path: upstreamPath('project-tasks', id) });
  const task = readProjectTask(answer.data);
  if (!answer.ok || !task) {
    relayUpstream(response, answer);
    return true;
  }
  // The project that a window happens to show may be another one by now.
  const projectId = task.projectId ?? textOf(body.projectId) ?? '';
  const cwd = existingFolder(response, await folderForTurn(context, { cwd: named, projectId }));
  if (!cwd) return true;
  const runner = await savedRunner(response, context, projectId);
  if (!runner) return true;
  const announce = body.byOwner === true ? 'always' : undefined;
  const plan = task.parentTaskId ?? task.id;
  // Only whoever names such a step wants it again: the rest of its plan goes on without it.
  const isHeld = task.stoppedAt !== null || task.status === 'failed' || heldAmong([task.id]).length > 0;
  if (task.parentTaskId && isHeld && hearsOwner(context)) await requeue(context, task.id);
  sendData(
    response,
    await dispatchTask(plan, { upstream, projectId, conversationId, cwd, ...runner, announce }),
  );
  return true;
}

async function savedRunner(
  response: ServerResponse,
  { upstream }: RouteContext,
  projectId: string,
): Promise<RunnerContext | undefined> {
  try {
    return await taskRunnerContext(upstream, projectId);
  } catch {
    const message =
      'The saved subtask assignments of this project could not be read, so nothing was started. Please retry.';
    sendError(response, 'not_connected', message, 503);
    return undefined;
  }
}

/** Puts a step back into the queue, also one that the owner had stopped, and starts it where that can be done. */
async function retry(
  _: IncomingMessage,
  response: ServerResponse,
  context: RouteContext,
  id: string,
): Promise<true> {
  const answer = await requeue(context, id);
  if (answer.ok) sendData(response, { queued: true, started: await startQueuedWork(id, context) });
  else relayUpstream(response, answer);
  return true;
}

async function requeue(context: RouteContext, id: string): Promise<UpstreamResult> {
  const answer = await moveTask(context.upstream, id, 'todo');
  if (!answer.ok) return answer;
  releaseLocally(idIn(answer) ?? id);
  const event = taskMutationEvent(id, answer.data, ownProject(context));
  if (event) emitTaskChanged(event);
  return answer;
}

/**
 * Starts approved work that an agent has queued, in the folder and conversation of its run. A person's page does that by
 * itself; a folder made up here could be another project's. Gives how many steps were started, null when none was tried.
 */
async function startQueuedWork(id: string, { upstream, run }: RouteContext): Promise<number | null> {
  const caller = run && getActiveRun(run.id);
  if (!caller?.conversationId || !caller.cwd) return null;
  const { conversationId, cwd } = caller;
  try {
    const row = readProjectTask((await upstream.call({ path: upstreamPath('project-tasks', id) })).data);
    if (!row) return null;
    const projectId = row.projectId ?? caller.projectId;
    const runner = await taskRunnerContext(upstream, projectId);
    const context = { upstream, projectId, conversationId, cwd, ...runner };
    return (await dispatchTask(row.parentTaskId ?? row.id, context)).started.length;
  } catch {
    return null;
  }
}

async function stop(
  _: IncomingMessage,
  response: ServerResponse,
  { upstream }: RouteContext,
  id: string,
): Promise<true> {
  const row = readProjectTask((await upstream.call({ path: upstreamPath('project-tasks', id) })).data);
  const place = { parentTaskId: row?.parentTaskId ?? undefined, projectId: row?.projectId ?? undefined };
  sendData(response, { stopped: await stopStep(row?.id ?? id, place) });
  return true;
}

async function stoppedSteps(
  _: IncomingMessage,
  response: ServerResponse,
  { upstream }: RouteContext,
  id: string,
): Promise<true> {
  const answer = await upstream.call({ path: upstreamPath('project-tasks', id) });
  const task = readTaskDetail(answer.data);
  if (answer.ok && task) sendData(response, { ids: heldAmong(task.subtasks.map((step) => step.id)) });
  else relayUpstream(response, answer);
  return true;
}
