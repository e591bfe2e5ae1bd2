import { isRecord, textOf } from '@/common/daemon/json.pure';
import { ProjectTask, TaskDetail } from '@/common/records/project-task';
import { readAs } from '@/common/records/schema';
import type { DispatchResult } from '@/common/tasks/held-step.pure';
import { isClosed, isFinished, isInProgress } from '@/common/tasks/task-status.pure';
import { blockedDelegationModel, blockedModelMessage } from '@/quarn/daemon/agents/model-policy';
import type { UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import {
  type DispatchContext,
  dispatchTask,
  endOfStepElsewhere,
  getTask,
  heldAmong,
  isInOtherHands,
  isStoppedMovingOn,
  moveTask,
  type RunnerContext,
  releaseLocally,
  settlePlan,
  startingSteps,
  stopStep,
  stopsOnRecord,
  taskRunnerContext,
} from '@/quarn/daemon/planning/project-task-runner';
import { getActiveRun, listActiveRuns } from '@/quarn/daemon/runs/active-runs';
import {
  endElsewhere,
  endRunsElsewhere,
  runsKnownElsewhere,
  type WorkingRun,
} from '@/quarn/daemon/runs/runs-elsewhere';
import { stopStructuredTurn } from '@/quarn/daemon/runs/structured-turn';
import { localWork } from '@/quarn/daemon/server/local-work';
import { readFields } from '@/quarn/daemon/server/read-body';
import { ownProject } from '@/quarn/daemon/server/record-scope';
import { relayed, sentFields, upstreamPath } from '@/quarn/daemon/server/relay';
import { Refusal, refuseAgent, relayUpstream, sendData, sendError } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import { emitTaskChanged } from '@/quarn/daemon/server/task-events';
import type { Call } from '@/quarn/daemon/server/types';
import { forwardChange, type TaskCall, taskMutationEvent } from './task-changes';
import { answerBoard, answerTask, answerTasks } from './task-reads';
import { existingFolder, folderForTurn } from './turn-start';

/**
 * A project's tasks and the steps of their plans. The cloud keeps them and their rules, so that no two surfaces disagree;
 * what only this computer can do happens here: agents are started and stopped on the steps. Every change is told to the
 * open windows once the cloud has it.
 */
export const projectTaskRoutes = routes({
  'GET /project-tasks': answerTasks,
  'GET /projects/:projectId/task-board': answerBoard,
  'POST /project-tasks': change,
  'POST /project-tasks/archive-accepted': putAway,
  'GET /project-tasks/:taskId': answerTask,
  'PATCH /project-tasks/:taskId': change,
  'DELETE /project-tasks/:taskId': change,
  'POST /project-tasks/:taskId/move': move,
  'POST /project-tasks/:taskId/approval': decide,
  'POST /project-tasks/:taskId/dispatch-check': relayed(),
  'POST /project-tasks/:taskId/dispatch': dispatch,
  'POST /project-tasks/:taskId/retry': retry,
  'POST /project-tasks/:taskId/stop': stop,
  'GET /project-tasks/:taskId/stopped-steps': stoppedSteps,
});

/** The task that the owner has just accepted; nothing for a step, nor when it can't be told from one. */
export function acceptedParentTaskId(status: unknown, row: unknown): string | null {
  const task = status === 'accepted' ? readAs(ProjectTask, row) : undefined;
  return task && !task.parentTaskId ? task.id : null;
}

const idIn = ({ data }: UpstreamResult) => (isRecord(data) ? textOf(data.id) : undefined);

/**
 * Hands a change on to the cloud and tells the windows when it landed. The dearest models are for the owner to choose, for
 * a step as for any work that one agent hands to another.
 */
async function change(call: TaskCall): Promise<void> {
  const body = call.run ? await readFields(call.request) : {};
  const model = textOf(body.agentModelOverride) ?? textOf(body.agent_model_override);
  const blocked = blockedDelegationModel(model);
  if (model && blocked) throw new Refusal(blockedModelMessage(model, blocked));
  await forwardChange(call);
}

async function putAway(call: Call): Promise<void> {
  if (call.run) refuseAgent(call.response, 'put work away');
  else await change(call);
}

/** The manager of a task does what the owner said to it; whoever does a step of the plan has heard nothing. */
function hearsOwner({ run: caller }: Call): boolean {
  const run = caller && getActiveRun(caller.id);
  return !run || Boolean(!run.parentTaskId && (run.projectChannelMessageId || run.projectTaskId));
}

async function decide(call: Call<'taskId'>): Promise<void> {
  if (hearsOwner(call)) await change(call);
  else refuseAgent(call.response, 'decide about a plan');
}

/** Accepted work is over: whatever still runs for it is ended. */
async function move(call: Call<'taskId'>): Promise<void> {
  const { request, response, run, daemon, upstream, taskId: id } = call;
  const { status } = run ? await readFields(request) : {};
  if (isClosed(textOf(status))) {
    return refuseAgent(response, `mark work as ${status}`);
  }
  const moved = await forwardChange(call);
  const row = moved?.answer.ok ? readAs(ProjectTask, moved.answer.data) : undefined;
  // On the board one can put it where its plan isn't, and from where nothing leads on.
  if (row && !row.parentTaskId && !run) settlePlan(daemon, row.id, 'moved');
  // Whoever puts a step back into the queue wants it to run, also when the owner had stopped it.
  if (moved?.answer.ok && moved.body.status === 'todo') releaseLocally(idIn(moved.answer) ?? id);
  const accepted = moved?.answer.ok && acceptedParentTaskId(moved.body.status, moved.answer.data);
  if (!accepted) return;
  localWork.emit('accepted', accepted);
  const isOnIt = ({ projectTaskId, parentTaskId, taskId }: WorkingRun) =>
    [projectTaskId, parentTaskId, taskId].includes(accepted);
  const leftHere = listActiveRuns().filter(isOnIt);
  for (const { key } of leftHere) stopStructuredTurn(key);
  const leftElsewhere = (await runsKnownElsewhere(upstream)).filter(isOnIt);
  // Nobody waits for it: the task is put away.
  void endRunsElsewhere(upstream, leftElsewhere).catch(() => {});
  const leftovers = [...leftHere, ...leftElsewhere];
  const starting = startingSteps().flatMap(({ parentTaskId, subtaskId }) =>
    parentTaskId === accepted ? subtaskId : [],
  );
  if (starting.length === 0 && !leftovers.some(({ subtaskId }) => subtaskId)) return;
  // A step that was ended in the middle would say for ever that somebody works on it.
  const task = await getTask(upstream, accepted);
  for (const step of task?.subtasks ?? []) {
    const place = { parentTaskId: accepted, projectId: task?.projectId ?? undefined };
    if (step.status === 'working' || starting.includes(step.id))
      await stopStep(daemon.outbox, step.id, place);
  }
}

/** Looks at the plan and starts what can start on this computer. */
async function dispatch(call: Call<'POST /project-tasks/:taskId/dispatch'>): Promise<void> {
  const { response, daemon, upstream, taskId } = call;
  const body = await sentFields(call);
  const [conversationId, named] = [textOf(body.conversationId), textOf(body.cwd)];
  if (!conversationId || !named) throw new Refusal('conversationId and cwd are required');
  const answer = await upstream.call({ path: upstreamPath('project-tasks', taskId), reads: ProjectTask });
  if (!answer.ok) return relayUpstream(response, answer);
  const { data: task } = answer;
  // The project that a window happens to show may be another one by now.
  const projectId = task.projectId ?? textOf(body.projectId) ?? '';
  const cwd = existingFolder(await folderForTurn(call, { cwd: named, projectId }));
  const runner = await savedRunner(call, projectId);
  if (!runner) return;
  const context = { daemon, projectId, conversationId, cwd, ...runner };
  const isOwners = body.byOwner === true && !call.run;
  if (isOwners && !task.parentTaskId) return sendData(response, await resumePlan(call, task.id, context));
  const announce = isOwners ? 'always' : undefined;
  const plan = task.parentTaskId ?? task.id;
  const isLeftAlone = async () => isStoppedMovingOn(plan) || isInOtherHands(upstream, plan);
  if (body.isUnasked === true && (await isLeftAlone())) return sendData(response, { started: [], held: [] });
  // Only whoever names such a step wants it again: the rest of its plan goes on without it.
  const isHeld = task.stoppedAt !== null || task.status === 'failed' || heldAmong([task.id]).length > 0;
  if (task.parentTaskId && isHeld && hearsOwner(call)) await requeue(call, task.id);
  sendData(response, await dispatchTask(plan, { ...context, announce }));
}

/**
 * The owner wants a plan to go on, wherever it has stopped: what failed is done again, and so is what they had stopped
 * themselves, before what comes after it. While others of the plan are at work, a stopped step stays stopped.
 */
async function resumePlan(call: Call, taskId: string, context: DispatchContext): Promise<DispatchResult> {
  const steps = (await getTask(call.upstream, taskId))?.subtasks ?? [];
  const held = heldAmong(steps.map(({ id }) => id));
  // The agent of a stopped step may still be about to end.
  const isAtWork = [...startingSteps(), ...listActiveRuns()].some(
    ({ parentTaskId, subtaskId = '' }) => parentTaskId === taskId && !held.includes(subtaskId),
  );
  for (const { id, status, stoppedAt } of steps) {
    const isStopped = status === 'todo' && !isAtWork && (stoppedAt || held.includes(id));
    if (status === 'failed' || isStopped) await requeue(call, id);
  }
  return dispatchTask(taskId, { ...context, announce: 'always' });
}

async function savedRunner(
  { response, upstream }: Call,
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
async function retry(call: Call<'POST /project-tasks/:taskId/retry'>): Promise<void> {
  const { response, taskId } = call;
  const answer = await requeue(call, taskId);
  if (answer.ok) sendData(response, { queued: true, started: await startQueuedWork(call) });
  else relayUpstream(response, answer);
}

async function requeue(call: Call, id: string): Promise<UpstreamResult> {
  // Another window was quicker. Queued again under its agent's hands, it would be done once more at the end.
  const known = await getTask(call.upstream, id);
  if (known?.status === 'working' && heldAmong([known.id]).length === 0)
    return { ok: true, status: 200, data: known };
  const answer = await moveTask(call.upstream, id, 'todo');
  if (!answer.ok) return answer;
  releaseLocally(idIn(answer) ?? id);
  const event = taskMutationEvent(id, answer.data, ownProject(call));
  if (event) emitTaskChanged(event);
  // Also where its owner had taken the work as it was: what comes of it is theirs to look at again.
  if (event?.parentTaskId) settlePlan(call.daemon, event.parentTaskId, 'extended');
  return answer;
}

/**
 * Starts approved work that an agent has queued, in the folder and conversation of its run. A person's page does that by
 * itself; a folder made up here could be another project's. Gives how many steps were started, null when none was tried.
 */
async function startQueuedWork({ daemon, upstream, run, taskId }: Call<'taskId'>): Promise<number | null> {
  const caller = run && getActiveRun(run.id);
  if (!caller?.conversationId || !caller.cwd) return null;
  const { conversationId, cwd } = caller;
  try {
    const task = await getTask(upstream, taskId);
    if (!task) return null;
    const projectId = task.projectId ?? caller.projectId;
    const runner = await taskRunnerContext(upstream, projectId);
    const context = { daemon, projectId, conversationId, cwd, ...runner };
    return (await dispatchTask(task.parentTaskId ?? task.id, context)).started.length;
  } catch {
    return null;
  }
}

async function stop(call: Call<'POST /project-tasks/:taskId/stop'>): Promise<void> {
  const { response, daemon, upstream, taskId } = call;
  const task = await getTask(upstream, taskId);
  const place = { parentTaskId: task?.parentTaskId ?? undefined, projectId: task?.projectId ?? undefined };
  const id = task?.id ?? taskId;
  const isHere = await stopStep(daemon.outbox, id, place);
  const elsewhere = () =>
    Promise.all([
      endElsewhere(upstream, id, ({ subtaskId }) => subtaskId === id),
      endOfStepElsewhere(upstream, task?.parentTaskId ?? id, id),
    ]);
  sendData(response, { stopped: isHere || (await elsewhere()).includes(true) });
}

async function stoppedSteps(call: Call<'GET /project-tasks/:taskId/stopped-steps'>): Promise<void> {
  const { response, daemon, upstream, taskId } = call;
  // Before the steps are read: a stop that arrives meanwhile isn't to be seen in them.
  const onRecord = stopsOnRecord(daemon.outbox);
  const answer = await upstream.call({ path: upstreamPath('project-tasks', taskId), reads: TaskDetail });
  if (!answer.ok) return relayUpstream(response, answer);
  const { subtasks } = answer.data;
  const isTakenUp = ({ id, status }: ProjectTask) =>
    isFinished(status) || (isInProgress(status) && onRecord.includes(id));
  for (const step of subtasks) if (isTakenUp(step)) releaseLocally(step.id);
  sendData(response, { ids: heldAmong(subtasks.map(({ id }) => id)) });
}
