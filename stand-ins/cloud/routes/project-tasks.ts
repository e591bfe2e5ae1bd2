/*
 * Serves a project's tasks and the single level of steps that can stand beneath them. Handlers
 * find the task named in the address through `current`, change rows in the store and answer
 * through `view`, so tasks go out in one shape. A top-level task carries the approval and owns a
 * conversation; its steps have no approval of their own and share that conversation, which is why
 * creating, deleting and dispatching branch on the parent. Moving, stopping and archiving go
 * through `moveStoredTask`, while sending back and reopening go through `reopenSteps`.
 */
import { TaskRow, taskBrief } from '@/common/records/project-task';
import { oneOf, record, text, textOr, texts } from '@/common/records/schema';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { badRequest, conflict, notFound } from '@/stand-ins/cloud/failure';
import { type FieldsSentTo, fieldsOf, only, readChanges, readNew, required } from '@/stand-ins/cloud/fields';
import {
  DONE,
  findTask,
  moveStoredTask,
  refuseWhileOpen,
  reopenSteps,
  STATUSES,
  stepsOfTask,
  taskView,
  taskViews,
} from '@/stand-ins/cloud/project-tasks';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { ProjectTaskRow } from '@/stand-ins/cloud/rows';

const CATEGORIES = ['data_reports', 'web', 'mobile', 'service', 'automation', 'docs', 'design', 'incident'];

const BRIEF = fieldsOf(record(taskBrief), {
  title: { required: true },
  category: { oneOf: CATEGORIES },
  priority: { oneOf: ['urgent', 'high', 'normal', 'low'], initial: 'normal' },
  estimate: { oneOf: ['10m', '30m', '45m', '1h', '1h+'] },
  attachments: { max: 20 },
});
const ROW = fieldsOf(TaskRow, { createdByKind: { oneOf: ['owner', 'agent', 'system'], initial: 'owner' } });

/**
 * The brief and the three overrides are open to both creation and change. The parent and the kind
 * of creator are added for creation alone, while the agent fields and the result summary are added
 * for changes alone.
 */
const TASK = { ...BRIEF, ...only(ROW, 'agent_override', 'agent_model_override', 'agent_effort_override') };
const NEW_TASK = { ...TASK, ...only(ROW, 'parent_task_id', 'created_by_kind') };
const CHANGES = {
  ...TASK,
  ...only(ROW, 'agent_type', 'agent_model', 'agent_effort', 'result_summary'),
} satisfies FieldsSentTo<'PATCH /project-tasks/:taskId'>;

const current = (call: CloudCall) => findTask(call, call.param('task'));
const view = (call: CloudCall, task: ProjectTaskRow) => taskView(call.store, task);

function all(call: CloudCall) {
  const parent = call.asked('parent');
  const statuses = call.asked('status')?.split(',');
  const label = call.asked('label');
  const archived = ['true', '1'].includes(call.asked('includeArchived') ?? '');
  const where = {
    status: statuses ? { in: statuses } : archived ? undefined : { not: 'archived' },
    labels: label ? { has: label } : undefined,
  };
  // `create` stores a step under its parent's id, so that id selects the steps here, while the
  // project id is used when no parent is named.
  const under = parent ? findTask(call, parent).id : call.project;
  // Steps read oldest first, as a plan does, and a project's tasks newest first. Asking for
  // `accepted` overrides both.
  const order =
    call.asked('order') === 'accepted'
      ? 'accepted_at desc'
      : parent
        ? ('oldest' as const)
        : ('newest' as const);
  return call.listed('project_task', { under, where, order }, 100, (tasks) => taskViews(call.store, tasks));
}

/**
 * The row points back at the task, so the task must be stored before this runs; `create` then
 * writes the returned id onto the task. The title is kept whole, but the scope label is cut to 120
 * characters.
 */
function openConversation(call: CloudCall, task: ProjectTaskRow): string {
  return call.store.insert('conversation', task.project_id, {
    project_id: task.project_id,
    web_app_id: null,
    project_task_id: task.id,
    title: task.title,
    scope_type: 'task',
    scope_label: task.title.slice(0, 120),
    scope_path: null,
    status: 'open',
    archived: false,
    agent_type: null,
    metadata: {},
    user_id: call.user.id,
    last_message_at: null,
  }).id;
}

function create(call: CloudCall) {
  const { store } = call;
  // These two are split off from the rest because the insert below sets them itself: the parent id
  // that is stored comes from the row that was found, not from the text that was sent.
  const { parent_task_id, created_by_kind, ...fields } = readNew(NEW_TASK, call.body);
  const parent = parent_task_id ? findTask(call, parent_task_id) : null;
  // A task that already has a parent cannot become one, which keeps the depth at one. The code
  // that deletes, lists and approves relies on this and looks only one step up or down.
  if (parent?.parent_task_id) throw badRequest('A plan is one level deep.');
  // A step belongs to its parent's project, even if the call names another one.
  const project = call.need('project', parent?.project_id ?? call.project);
  // An incident that the system itself noticed needs nobody's go-ahead.
  const urgent = !parent && fields.category === 'incident' && created_by_kind === 'system';
  const now = store.now();
  // It was put off without a plan: the first one is still to be decided on.
  if (parent?.approval_state === 'declined' && stepsOfTask(store, parent.id).length === 0)
    store.change('project_task', parent.id, { approval_state: 'awaiting' });
  // This has to come after the check above, because `stepsOfTask` would otherwise count the new
  // step and the plan would no longer look empty. Tasks and steps draw from one counter per
  // project, so with the prefix `AB` a task may be `AB-7` and its first step `AB-8`. A step gets a
  // null approval, since its parent's is the one that counts.
  const task = store.insert('project_task', parent?.id ?? project.id, {
    key: `${project.key_prefix}-${store.next(`key:${project.id}`)}`,
    project_id: project.id,
    parent_task_id: parent?.id ?? null,
    conversation_id: parent?.conversation_id ?? null,
    ...fields,
    status: urgent ? 'working' : 'todo',
    approval_state: parent ? null : urgent ? 'approved' : 'awaiting',
    approved_at: urgent ? now : null,
    approval_note: null,
    agent_type: null,
    agent_model: null,
    agent_effort: null,
    result_summary: null,
    created_by_kind,
    stopped_at: null,
    started_at: urgent ? now : null,
    ended_at: null,
    accepted_at: null,
  });
  // Read apart from the task's fields so that it is not spread into the task row; it only links
  // the new task to a message.
  const { channel_message_id } = readNew({ channel_message_id: text() }, call.body);
  if (channel_message_id) {
    const { id } = call.need('channel_message', channel_message_id);
    store.insert('message_attachment', id, { resource_type: 'task', resource_id: task.id });
  }
  // A step already took over its parent's conversation in the insert, so only a top-level task
  // goes on to open one.
  if (parent) return created(view(call, task));
  return created(
    view(call, store.change('project_task', task.id, { conversation_id: openConversation(call, task) })),
  );
}

function detail(call: CloudCall) {
  const task = current(call);
  // The caller sends this stamp back as `since`. While it still matches, the short answer spares
  // building the task and its steps again.
  const detailVersion = call.store.stamp(task.id, ['project_task', 'attempt', 'artifact']);
  if (call.asked('since') === detailVersion) return { unchanged: true };
  return {
    ...view(call, task),
    subtasks: stepsOfTask(call.store, task.id).map((step) => view(call, step)),
    detailVersion,
  };
}

function remove(call: CloudCall) {
  const { store } = call;
  const task = current(call);
  // The steps are checked along with the task, and before anything is changed, so a refusal leaves
  // the plan as it was.
  refuseWhileOpen(store, [task, ...stepsOfTask(store, task.id)]);
  // Built while the row is still stored, because the reply shows the task as it was before its
  // removal.
  const shown = view(call, task);
  // A step only shares its parent's conversation, so the conversation goes only when a top-level
  // task is removed.
  if (task.parent_task_id) {
    // What came after the step still comes after all that the step waited for.
    const before = task.depends_on ?? [];
    for (const step of stepsOfTask(store, task.parent_task_id)) {
      if (!step.depends_on?.includes(task.id)) continue;
      // If C waits for B and B waits for A, removing B gives C the set {B, A}, from which B is
      // deleted, leaving A. The step's own id is deleted too, so it can never end up waiting for
      // itself, and the set drops duplicates.
      const waitsFor = new Set([...step.depends_on, ...before]);
      for (const id of [task.id, step.id]) waitsFor.delete(id);
      store.change('project_task', step.id, { depends_on: [...waitsFor] });
    }
  } else if (task.conversation_id) store.remove(task.conversation_id);
  store.remove(task.id);
  return shown;
}

function archiveAccepted(call: CloudCall) {
  const accepted = call.store.list('project_task', { under: call.project, where: { status: 'accepted' } });
  for (const task of accepted) moveStoredTask(call.store, task, 'archived');
  // With nothing accepted, `first` is undefined, the spread adds no fields and the reply is just a
  // count of 0.
  const [first] = accepted;
  return { archived: accepted.length, ...(first && { id: first.id, project_id: first.project_id }) };
}

function move(call: CloudCall) {
  const { status } = readNew({ status: required(oneOf(...STATUSES)) }, call.body);
  return view(call, moveStoredTask(call.store, current(call), status));
}

function decide(call: CloudCall) {
  const sent = { decision: required(oneOf('approved', 'declined')), note: text() };
  const { decision, note } = readNew(sent, call.body);
  // Declining also clears `approved_at`, so a time of approval never outlives the approval. A
  // declined task without steps returns to `awaiting` once `create` gives it a first one.
  const changes = {
    approval_state: decision,
    approval_note: note,
    approved_at: decision === 'approved' ? call.store.now() : null,
  };
  return view(call, call.store.change('project_task', current(call).id, changes));
}

function mayDispatch(call: CloudCall) {
  const task = current(call);
  // A step is judged by its parent, since its own approval is stored as null. A parent that cannot
  // be found counts as not approved.
  const judged = task.parent_task_id ? call.store.get('project_task', task.parent_task_id) : task;
  if (judged?.approval_state === 'approved') return { approved: true };
  throw conflict('This plan is not approved yet. Approve it to start the work.', 'not_approved');
}

function stop(call: CloudCall) {
  const stopped = moveStoredTask(call.store, current(call), 'todo');
  return view(call, call.store.change('project_task', stopped.id, { stopped_at: call.store.now() }));
}

const REASON = { note: { ...textOr(''), from: 'reason' } };

function sendBack(call: CloudCall) {
  const task = current(call);
  const { note, subtask_ids } = readNew({ ...REASON, subtask_ids: texts() }, call.body);
  const steps = stepsOfTask(call.store, task.id);
  // Without ids, the steps whose status is in `DONE` are sent back. With ids, each may be a step's
  // id or its key, and those that match no step of this task are passed over silently.
  const chosen = subtask_ids.length
    ? steps.filter(({ id, key }) => subtask_ids.includes(id) || subtask_ids.includes(key))
    : steps.filter(({ status }) => DONE.includes(status));
  return { reopened: reopenSteps(call.store, task, chosen, note).map((step) => view(call, step)) };
}

function reopen(call: CloudCall) {
  const step = current(call);
  // Only a step can be reopened here; for a top-level task, `sendBack` does this through its
  // steps.
  if (!step.parent_task_id) throw notFound('step');
  refuseWhileOpen(call.store, [step]);
  const parent = call.store.get('project_task', step.parent_task_id)!;
  const { note } = readNew(REASON, call.body);
  // One step goes in, so the single reopened row is taken out of the list for the reply.
  const [reopened] = reopenSteps(call.store, parent, [step], note);
  return view(call, reopened!);
}

export const cloudProjectTaskRoutes: CloudRoutes = {
  'GET /project-tasks': all,
  'POST /project-tasks': create,
  'POST /project-tasks/archive-accepted': archiveAccepted,
  'GET /project-tasks/:task': detail,
  'PATCH /project-tasks/:task': (call) => {
    const changes = readChanges(CHANGES, call.body);
    return view(call, call.store.change('project_task', current(call).id, changes));
  },
  'DELETE /project-tasks/:task': remove,
  'POST /project-tasks/:task/move': move,
  'POST /project-tasks/:task/approval': decide,
  'POST /project-tasks/:task/dispatch-check': mayDispatch,
  'POST /project-tasks/:task/stop': stop,
  'POST /project-tasks/:task/send-back': sendBack,
  'POST /project-subtasks/tasks/:task/send-back': sendBack,
  'POST /project-subtasks/:task/reopen': reopen,
};
