/*
 * Opens, closes and reads the attempts that agents make at the steps of a task. An attempt starts
 * as running, collects trace steps and artifacts under its id, and ends as passed, failed or
 * interrupted. In the paths an attempt is a run and a step is a subtask, while the store keeps
 * them as attempt and project_task. Reads about a whole task go from the task to its steps, and
 * from there to their attempts or artifacts.
 */
import { flag, oneOf, text } from '@/common/records/schema';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { initially, readNew, required } from '@/stand-ins/cloud/fields';
import { findTask, lastStoredAttempt, moveStoredTask, stepsOfTask } from '@/stand-ins/cloud/project-tasks';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { ArtifactRow, AttemptRow, StepRow } from '@/stand-ins/cloud/rows';
import {
  addArtifact,
  addTraceStep,
  cursorWindow,
  settleTraceStep,
  stepInList,
} from '@/stand-ins/cloud/trace';

/** What agents did on the steps of a plan: their attempts, with the trace and the results of each. */

const task = (call: CloudCall) => findTask(call, call.param('task'));
/**
 * An unknown run fails here, before the handler has written anything.
 */
const attempt = (call: CloudCall) => call.need('attempt', call.param('run'));

const ATTEMPT = {
  agent_type: text(),
  agent_model: text(),
  agent_effort: text(),
  conversation_id: text(),
};

function begin(call: CloudCall) {
  const { store } = call;
  const step = task(call);
  // The body and the conversation are checked before the first write, so a refused request leaves
  // the previous attempt running.
  const fields = readNew(ATTEMPT, call.body);
  // Its steps will show in that conversation, which must be the sender's own.
  if (fields.conversation_id) call.need('conversation', fields.conversation_id);
  const previous = lastStoredAttempt(store, step.id);
  // A step has one attempt in progress at a time. Starting anew interrupts the one still running,
  // while an attempt that has already ended keeps its status and time.
  if (previous?.status === 'running')
    store.change('attempt', previous.id, { status: 'interrupted', ended_at: store.now() });
  // The summary on the step came from earlier work and must not be shown as the result of the new
  // attempt.
  store.change('project_task', step.id, { result_summary: null });
  // Numbers count up within the step: the first attempt is 1, and the one after attempt 2 is 3.
  // The device is stored because reconcile finds a device's unfinished attempts by it.
  return created(
    store.insert('attempt', step.id, {
      subtask_id: step.id,
      attempt: (previous?.attempt ?? 0) + 1,
      status: 'running',
      ...fields,
      device_id: call.who.device?.id ?? null,
      result_summary: null,
      reason: null,
      started_at: store.now(),
      ended_at: null,
    }),
  );
}

/**
 * A client can report only passed or failed; interrupted is set by begin and reconcile. The status
 * of the step itself is not touched here.
 */
function finish(call: CloudCall) {
  const { id } = attempt(call);
  const fields = readNew({ status: required(oneOf('passed', 'failed')), result_summary: text() }, call.body);
  return call.store.change('attempt', id, { ...fields, ended_at: call.store.now() });
}

/** After a restart nothing runs on this computer any more, whatever the records say. */
function reconcile(call: CloudCall) {
  const { store, device } = call;
  // Limited to the calling device, since attempts on other devices may still be running.
  const open = store.list('attempt', { where: { device_id: device.id, status: 'running' } });
  for (const { id, subtask_id } of open) {
    store.change('attempt', id, { status: 'interrupted', ended_at: store.now() });
    const step = store.get('project_task', subtask_id);
    if (step?.status === 'working') moveStoredTask(store, step, 'todo');
  }
  return { reconciled: open.length };
}

/** Steps of an attempt belong to the conversation that it was dispatched from, else to the task's own. */
function origin(call: CloudCall, { id, subtask_id, conversation_id }: AttemptRow) {
  // The task is looked up for its conversation, and if neither has one the result is null. The run
  // and subtask ids go along so that a trace step or artifact can later be found by either.
  const own = call.store.get('project_task', subtask_id)?.conversation_id ?? null;
  return { conversation_id: conversation_id ?? own, run_id: id, subtask_id };
}

function addAttemptStep(call: CloudCall) {
  const run = attempt(call);
  return created({ step: addTraceStep(call, run.id, origin(call, run)) });
}

function settle(call: CloudCall) {
  const step = call.store.get('step', call.param('step'));
  // A step that is missing or belongs to another attempt gives settled false rather than a
  // failure. The attempt itself must still exist, because attempt(call) is evaluated in both
  // cases.
  if (step?.run_id !== attempt(call).id) return { settled: false };
  settleTraceStep(call, step);
  return { settled: true };
}

function addAttemptArtifact(call: CloudCall) {
  const run = attempt(call);
  return created({ artifact: addArtifact(call, run.id, origin(call, run)) });
}

function promote(call: CloudCall) {
  const { id } = call.need('artifact', call.param('artifact'));
  const { promoted, note } = readNew({ promoted: initially(flag(), true), note: text() }, call.body);
  // The time doubles as the mark: null means not promoted. Withdrawing a promotion clears it, and
  // the note is written in both directions.
  return call.store.change('artifact', id, {
    promoted_at: promoted ? call.store.now() : null,
    promoted_note: note,
  });
}

const promoted = (artifact: ArtifactRow) => artifact.promoted_at !== null;

function artifactsOfTask(call: CloudCall) {
  const { store } = call;
  const steps = stepsOfTask(store, task(call).id);
  // Artifacts are found by the step they belong to, so the results of all its attempts come
  // together. The step's title is added because the merged list no longer shows where a row came
  // from.
  const rows = steps.flatMap((step) =>
    store
      .list('artifact', { project: step.project_id, where: { subtask_id: step.id } })
      .map((artifact) => ({ ...artifact, subtask_title: step.title, path: artifact.local_path })),
  );
  rows.sort((a, b) => b.created_at.localeCompare(a.created_at));
  // Unpromoted artifacts are held back unless the request asks for scope=all.
  return call.asked('scope') === 'all' ? rows : rows.filter(promoted);
}

const attemptsOf = (call: CloudCall, step: string) => call.store.list('attempt', { under: step });

/**
 * Without a runId all attempts of the step are returned; with an unknown one the list is empty.
 */
function attempts(call: CloudCall) {
  const run = call.asked('runId');
  return attemptsOf(call, task(call).id).filter(({ id }) => !run || id === run);
}

function artifactsOfStep(call: CloudCall) {
  const step = task(call);
  const where = { subtask_id: step.id, run_id: call.asked('runId') };
  return call.store.list('artifact', { project: step.project_id, where });
}

/** The trace of every attempt below a task. With a cursor, what is newer or came to its end since. */
function activity(call: CloudCall) {
  const { store } = call;
  const plan = task(call);
  const under = stepsOfTask(store, plan.id).flatMap((step) => attemptsOf(call, step.id).map(({ id }) => id));
  const { limit } = call.window(100);
  const read = (query: object) => store.list('step', { under, ...query });
  // A missing cursor means a first read, while 0 is a cursor like any other. That is why the
  // checks compare with undefined instead of testing for truth.
  const after = call.asked('afterSeq') === undefined ? undefined : call.askedNumber('afterSeq', 0);
  const rows = cursorWindow(read, 'seq', { after, limit });
  // The cursor for the next call. If nothing new came, it stays where it was: after 40 with no
  // rows gives "40".
  const lastSeq = String(rows.at(-1)?.seq ?? after ?? 0);
  if (after === undefined) return { rows: rows.map(stepInList), lastSeq };
  // The step at the cursor supplies the time from which ended steps count.
  const [seen] = read({ where: { seq: after } });
  const ended = read({ where: { ended_at: { above: seen?.created_at ?? '' } } });
  // With cursor 40, step 38 that ended after step 40 was created is sent again, now with its end.
  // Step 41 is left out here because it is already among the new rows. While the cursor stands
  // still, the same ended steps come back on each call.
  const settled = ended.filter(({ seq }) => seq <= after);
  // The ended steps go first and do not count towards lastSeq, which would otherwise move
  // backwards.
  return { rows: [...settled, ...rows].map(stepInList), lastSeq };
}

const stepsOfAttempt = (call: CloudCall): StepRow[] => call.store.list('step', { under: attempt(call).id });

function projectArtifacts(call: CloudCall) {
  const where = { promoted_at: { above: '' } };
  return call.store.list('artifact', {
    project: call.project,
    where,
    order: 'newest',
    limit: call.window(100).limit,
  });
}

/**
 * Covers the attempts of all the steps below a task, whereas attempts covers a single step.
 */
const ofTask = (call: CloudCall) =>
  stepsOfTask(call.store, task(call).id).flatMap(({ id }) => attemptsOf(call, id));

/**
 * The path project/artifacts also fits :task/artifacts with project as the task, so take care with
 * how the router chooses when adding or moving paths here.
 */
export const cloudAttemptRoutes: CloudRoutes = {
  'GET /project-subtasks/project/artifacts': projectArtifacts,
  'GET /project-subtasks/tasks/:task/artifacts': artifactsOfTask,
  'GET /project-tasks/:task/artifacts': artifactsOfTask,
  'GET /project-subtasks/tasks/:task/runs': ofTask,
  'GET /project-subtasks/tasks/:task/activity': activity,
  'POST /project-subtasks/:task/runs': begin,
  'GET /project-subtasks/:task/runs': attempts,
  'GET /project-subtasks/:task/artifacts': artifactsOfStep,
  'POST /project-subtasks/runs/reconcile': reconcile,
  'PATCH /project-subtasks/runs/:run': finish,
  'POST /project-subtasks/runs/:run/steps': addAttemptStep,
  'GET /project-subtasks/runs/:run/steps': stepsOfAttempt,
  'PATCH /project-subtasks/runs/:run/steps/:step': settle,
  'POST /project-subtasks/runs/:run/artifacts': addAttemptArtifact,
  'GET /project-subtasks/runs/:run/artifacts': (call) =>
    call.store.list('artifact', { under: attempt(call).id }),
  'PATCH /project-subtasks/artifacts/:artifact/promotion': promote,
};
