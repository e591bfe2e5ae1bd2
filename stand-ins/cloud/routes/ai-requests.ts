/*
 * Lets a cloud agent ask a person something and wait for the answer. A question is stored under
 * its task, and asking sets an AI task to `waiting_human`; closing the last pending question sets
 * it back to `in_progress`. Stored questions are read through `requestNow`, so filters and checks
 * work with the status it gives and not with the stored one.
 */
import { AI_REQUEST_TYPES } from '@/common/records/ai-request';
import { anyRecord, anything, numeric, oneOf, text, textOr } from '@/common/records/schema';
import { changeAiTask, requestNow, TASK_OVER } from '@/stand-ins/cloud/ai-tasks';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { badRequest, conflict, notFound } from '@/stand-ins/cloud/failure';
import { initially, readNew, required } from '@/stand-ins/cloud/fields';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { AiRequestRow, AiTaskStatus } from '@/stand-ins/cloud/rows';

/** Questions of cloud agents to a person. */

const REQUEST = {
  type: required(oneOf(...AI_REQUEST_TYPES)),
  title: required(text()),
  message: textOr(''),
  options: anything(),
  priority: initially(oneOf('low', 'normal', 'high', 'urgent'), 'normal'),
  metadata: anyRecord(),
  timeout_seconds: numeric(),
};

function shown(call: CloudCall, requests: AiRequestRow[]): AiRequestRow[] {
  const status = call.asked('status');
  // The order matters: the status asked for is compared after `requestNow`, not with what the row
  // says.
  return requests.map(requestNow).filter((request) => !status || request.status === status);
}

/** The task that a question belongs to, an AI-agent task or a project's. */
function taskOf(call: CloudCall, id: string): string {
  // The place tells which of the two kinds an id is; anything else is answered as not found. The
  // lookup by `need` then follows with the right kind.
  const kind = call.store.place(id)?.kind;
  if (kind !== 'ai_task' && kind !== 'project_task') throw notFound('task');
  return (call.need(kind, id) as { id: string }).id;
}

function move(call: CloudCall, task: string, status: AiTaskStatus): void {
  // A project's task isn't found under this kind and so keeps its status. An AI task that is over
  // isn't woken up again either.
  const found = call.store.get('ai_task', task);
  if (found && !TASK_OVER.includes(found.status)) changeAiTask(call.cloud, found, { status });
}

function ask(call: CloudCall) {
  // The task is read on its own first, because the question is stored under it and takes its
  // project from there.
  const { task_id } = readNew({ task_id: text() }, call.body);
  if (!task_id) throw badRequest('A question names its task.');
  const task = taskOf(call, task_id);
  const request = call.store.insert('ai_request', task, {
    task_id: task,
    project_id: call.store.place(task)!.project!,
    ...readNew(REQUEST, call.body),
    status: 'pending',
    response: null,
  });
  // Comes after the insert, so a question whose fields are refused doesn't leave the task waiting.
  move(call, task, 'waiting_human');
  return created(request);
}

const current = (call: CloudCall) => requestNow(call.need('ai_request', call.param('request')));

function close(call: CloudCall, status: 'responded' | 'cancelled', response: unknown): AiRequestRow {
  const request = current(call);
  // Covers cancelled questions too: whatever is no longer pending can't be closed a second time.
  if (request.status !== 'pending') throw conflict('This question was already answered.', 'already_answered');
  const closed = call.store.change('ai_request', request.id, { status, response });
  // Read after the change, so the question just closed no longer counts. With two pending
  // questions the first answer leaves the task waiting, and the second lets it go on.
  const open = call.store.list('ai_request', { under: request.task_id }).map(requestNow);
  if (!open.some((other) => other.status === 'pending')) move(call, request.task_id, 'in_progress');
  return closed;
}

export const cloudAiRequestRoutes: CloudRoutes = {
  'GET /v1/ai-requests/task/:task': (call) =>
    shown(call, call.store.list('ai_request', { under: taskOf(call, call.param('task')) })),
  'GET /v1/ai-requests/project/:project': (call) =>
    shown(call, call.store.list('ai_request', { project: call.project })),
  'GET /v1/ai-requests/:request': current,
  'POST /v1/ai-requests': ask,
  'PUT /v1/ai-requests/:request/respond': (call) =>
    close(call, 'responded', readNew({ response: anything() }, call.body).response),
  'PUT /v1/ai-requests/:request/cancel': (call) => close(call, 'cancelled', null),
};
