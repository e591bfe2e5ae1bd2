/*
 * Keeps the tasks of AI agents with their steps, the cards shown in steps, and their artifacts.
 * Creating a task normally starts a cloud agent on it. A card is a step whose metadata holds a
 * `genui_type`; answering it takes two calls in order, first one that stores the answer in the
 * step, then one with the card's tokens that passes it on and lets the task continue. The stored
 * time of the answer links the two and keeps a repeated second call from passing it on again.
 * Changes of a task's status go through `changeAiTask`, not straight to the store.
 */
import { replaceSecrets } from '@/common/cards/card-answer.pure';
import { recordOf } from '@/common/daemon/json.pure';
import { AiAgentTask, TaskArtifact, TaskStep } from '@/common/records/ai-agent-task';
import { anyRecord, flag, flagOrNull, oneOf, text } from '@/common/records/schema';
import { changeAiTask, insertAiTask, TASK_OVER, waitpoint } from '@/stand-ins/cloud/ai-tasks';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { bearer } from '@/stand-ins/cloud/caller';
import { passOnAnswer } from '@/stand-ins/cloud/cards';
import { startCloudAgent } from '@/stand-ins/cloud/cloud-agent';
import { collection } from '@/stand-ins/cloud/collection';
import { badRequest, conflict, unauthorized } from '@/stand-ins/cloud/failure';
import { fieldsOf, initially, only, readChanges, readNew, required } from '@/stand-ins/cloud/fields';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { AiTaskRow, AiTaskStepRow, Row } from '@/stand-ins/cloud/rows';
import { FINAL } from '@/stand-ins/cloud/trace';
import { mergeMetadata } from './conversations';

/**
 * The fields marked as ours belong to the server; callers change some of them later through the
 * narrower table below.
 */
const TASK = {
  ...fieldsOf(AiAgentTask, {
    task: { required: true },
    is_primary: { initial: true },
    metadata: { initial: {} },
    status: 'ours',
    current_step: 'ours',
    error_message: 'ours',
    ended_at: 'ours',
  }),
  /** Taken from the task that it follows, where they aren't named. */
  category: text(),
  is_collab: flagOrNull(),
};

/**
 * Only these fields of a task can be changed once it exists; its text and its place in a thread
 * are not among them.
 */
const CHANGES = only(fieldsOf(AiAgentTask), 'status', 'error_message', 'name', 'current_step', 'metadata');

/** Creates a task. Unless the desktop does the work and reports it, a cloud agent takes it. */
export function createAiTask(call: CloudCall, project: string, more: Partial<AiTaskRow> = {}): AiTaskRow {
  // Values from the calling route stand after the body and win, so an employee agent's route
  // decides which agent the task names.
  const fields = readNew(TASK, { ...call.body, ...more }) as Partial<AiTaskRow> & { task: string };
  // Looked up before the insert, so a task can't follow one that the lookup refuses. The first
  // task of a thread follows nothing and passes null.
  const followed = fields.primary_task_id ? call.need('ai_task', fields.primary_task_id) : null;
  const task = insertAiTask(call.cloud, { project_id: project, user_id: call.user.id }, fields, followed);
  const { skip_agent_call } = readNew({ skip_agent_call: flag() }, call.body);
  return skip_agent_call || task.provider === 'local' ? task : startCloudAgent(call.cloud, task);
}

const current = (call: CloudCall) => call.need('ai_task', call.param('task'));

function ofProject(call: CloudCall) {
  // Tells three cases apart: an absent flag stays undefined, "true" and "1" are true, and any
  // other text, such as "no", is false.
  const flagOf = (name: string) => {
    const value = call.asked(name);
    return value === undefined ? undefined : value === 'true' || value === '1';
  };
  const where = {
    is_primary: flagOf('is_primary'),
    is_collab: flagOf('is_collab'),
    directory: call.asked('directory'),
    status: call.asked('status'),
  };
  const order = call.asked('sort') === 'asc' ? 'oldest' : 'newest';
  return call.store.list('ai_task', { under: call.project, where, order, ...call.window(20) });
}

/**
 * The list isn't bound to a project, so each task is checked on its own and those the caller may
 * not see are left out.
 */
const ofExecution = (call: CloudCall) =>
  call.store
    .list('ai_task', { where: { workflow_execution_id: call.param('execution') } })
    .filter((task) => call.maySee(task.id));

function change(call: CloudCall) {
  const task = current(call);
  const { metadata, ...changes } = readChanges(CHANGES, call.body);
  // Metadata is merged into what is stored, where the other fields replace. When none is sent the
  // key is left out, so the stored metadata isn't touched.
  const merged = metadata === undefined ? {} : { metadata: mergeMetadata(task.metadata, metadata) };
  return changeAiTask(call.cloud, task, { ...changes, ...merged });
}

function cancel(call: CloudCall) {
  const task = current(call);
  if (TASK_OVER.includes(task.status)) throw conflict('This task is already over.');
  return changeAiTask(call.cloud, task, { status: 'cancelled' });
}

/** The whole thread that a task belongs to: the first task and everything that followed. */
function history(call: CloudCall) {
  const named = current(call);
  // A follow-up leads to the first task of its thread, and a first task is its own start. Any task
  // of the thread thus gives the same history.
  const primary = named.primary_task_id ? call.need('ai_task', named.primary_task_id) : named;
  const followUps = call.store.list('ai_task', {
    under: primary.project_id,
    where: { primary_task_id: primary.id },
  });
  const entry = (task: AiTaskRow) => ({
    task,
    artifacts: call.store.list('ai_task_artifact', { under: task.id }).map(artifactView),
  });
  // The first task is counted apart from its follow-ups: with two of those, `total_tasks` is 3,
  // and the artifacts of all three are added up.
  const first = entry(primary);
  const others = followUps.map(entry);
  return {
    // One page reads this as an entry, another as the task itself.
    primary_task: { ...primary, ...first },
    follow_up_tasks: others,
    total_tasks: 1 + others.length,
    total_artifacts: [first, ...others].reduce((sum, { artifacts }) => sum + artifacts.length, 0),
  };
}

const STEP = fieldsOf(TaskStep, {
  status: { initial: 'in_progress' },
  type: { initial: 'task' },
  metadata: { initial: {} },
  ai_agent_task_id: 'ours',
  error_message: 'ours',
  duration_ms: 'ours',
  step_order: 'ours',
});

/**
 * A limit of 0, or one that is no number, becomes -1 as well and so gives the same as naming none.
 */
const steps = (call: CloudCall) =>
  call.store.list('ai_task_step', { under: current(call).id, limit: call.askedNumber('limit', -1) || -1 });

/**
 * Takes the text out of the sent errors; a missing message, or one that isn't a string, gives
 * null.
 */
const messageOf = (errors: unknown) => {
  const { message } = recordOf(errors);
  return typeof message === 'string' ? message : null;
};

function addStep(call: CloudCall) {
  const { id } = current(call);
  const fields = readNew(STEP, call.body);
  // The counter is named after the task, so each task numbers its steps on its own. The step must
  // be stored before `waitpoint` gets it, and what that returns is the reply.
  const step = call.store.insert('ai_task_step', id, {
    ai_agent_task_id: id,
    ...fields,
    error_message: messageOf(fields.errors),
    duration_ms: null,
    step_order: call.store.next(`ai-step:${id}`),
  });
  return created(waitpoint(call.cloud, step));
}

const currentStep = (call: CloudCall) => call.needBelow('ai_task_step', current(call).id, call.param('step'));

function changeStep(call: CloudCall) {
  const step = currentStep(call);
  const { metadata, ...changes } = readChanges(STEP, call.body);
  // The duration is set once, when a final status arrives for a step that has none. A step created
  // 4 seconds ago gets 4000, and a later change leaves that as it is.
  const ends = FINAL.includes(changes.status ?? '') && step.duration_ms === null;
  // Each part is added only when it applies. Sent errors always renew the message, so errors
  // without one reset it to null.
  return call.store.change('ai_task_step', step.id, {
    ...changes,
    ...(changes.errors !== undefined && { error_message: messageOf(changes.errors) }),
    ...(metadata && { metadata: mergeMetadata(step.metadata, metadata) }),
    ...(ends && { duration_ms: Date.now() - new Date(step.created_at).getTime() }),
  });
}

/**
 * Repeats the address and token of the waitpoint at the top level, where the caller finds them
 * without looking into the metadata.
 */
const withWaitpoint = ({ metadata, ...rest }: AiTaskStepRow) => ({
  ...rest,
  metadata,
  waitpoint_token_url: metadata.waitpoint_token_url,
  waitpoint_public_access_token: metadata.waitpoint_public_access_token,
});

const ANSWER = {
  action_type: required(oneOf('select', 'submit', 'approve', 'execute', 'cancel', 'dismiss')),
  action_data: initially(anyRecord(), {}),
};

/**
 * A card is answered once; whoever comes second learns how. Only a form that says so takes changed answers, as long as
 * its task goes on.
 */
function answerCard(call: CloudCall) {
  const step = currentStep(call);
  // A stored `genui_state` is what marks a card as answered.
  const { genui_state: given, genui_type, genui_data } = step.metadata;
  const card = { genui_type, genui_data: recordOf(genui_data) };
  const action = readNew(ANSWER, call.body);
  // All four must hold: the card allows it, the earlier answer and this one are both submits, and
  // the task isn't over. An approval, for example, can't be changed.
  const changes =
    card.genui_data.allow_resubmit === true &&
    recordOf(given).action_type === 'submit' &&
    action.action_type === 'submit' &&
    !TASK_OVER.includes(current(call).status);
  // The conflict carries the step, so the second caller can show the answer that was given.
  if (given && !changes)
    throw conflict('This was already answered.', 'already_answered', { step: withWaitpoint(step) });
  // Asked only for a card without an answer. A form that is sent again already has a final status
  // from its first answer and must get past this.
  if (!given && FINAL.includes(step.status)) throw badRequest('Nobody waits for this answer any more.');
  // The answer is stored as `replaceSecrets` returns it, not as it was sent, so this has to come
  // before the change.
  const action_data = replaceSecrets(card, action.action_data);
  const genui_state = { ...action, action_data, acted_at: call.store.now() };
  // Only "cancel" makes the step failed; "dismiss" completes it like the other actions. A changed
  // answer also renews the duration, counted from the creation of the step.
  return withWaitpoint(
    call.store.change('ai_task_step', step.id, {
      status: action.action_type === 'cancel' ? 'failed' : 'completed',
      duration_ms: Date.now() - new Date(step.created_at).getTime(),
      metadata: { ...step.metadata, genui_state },
    }),
  );
}

/** Lets the agent that shows a card go on. */
function completeWaitpoint(call: CloudCall) {
  // Two tokens are needed, the waitpoint's in the path and the card's in the header, and both must
  // lead to the same step. The check for a missing step comes first, because two unknown tokens
  // would otherwise count as equal.
  const step = call.store.recognise('waitpoint', call.param('token'))?.owner;
  const access = call.store.recognise('card', bearer(call.headers.authorization) ?? '')?.owner;
  if (!step || step !== access) throw unauthorized('This waitpoint needs the token of its card.');
  const { metadata } = call.store.get('ai_task_step', step)!;
  // Until the card is answered there is no time here, and the call succeeds without doing
  // anything. A changed answer has a new time, so it is passed on again.
  const { acted_at } = recordOf(metadata.genui_state);
  // Told again after an answer got lost, it has nothing new to say.
  if (!acted_at || metadata.waitpoint_completed === acted_at) return { success: true };
  // Marked before the answer is passed on, so a repeated call for the same answer stops at the
  // check above.
  call.store.change('ai_task_step', step, { metadata: { ...metadata, waitpoint_completed: acted_at } });
  // Passes on the answer from this request's body, not the stored one, which went through
  // `replaceSecrets`.
  passOnAnswer(step, readNew(ANSWER, call.body));
  goOnAfterAnswer(call, call.store.get('ai_task', call.store.place(step)!.parent)!);
  return { success: true };
}

/** Once the last card is answered, a task doesn't wait for a person any more. */
function goOnAfterAnswer({ cloud, store }: CloudCall, { id, status }: AiTaskRow): void {
  // Only steps that show a card can hold the task back, and only until they reach a final status.
  // With two cards, the task waits until both are over.
  const isOpen = ({ metadata, status: state }: AiTaskStepRow) =>
    Boolean(metadata.genui_type) && !FINAL.includes(state);
  if (status !== 'waiting_human' || store.list('ai_task_step', { under: id }).some(isOpen)) return;
  changeAiTask(cloud, store.get('ai_task', id)!, { status: 'in_progress' });
}

/**
 * Callers send `size` and the row keeps it as `file_size`; the view below gives it back under both
 * names.
 */
const ARTIFACT = fieldsOf(TaskArtifact, {
  name: { required: true },
  url: { required: true },
  file_size: { from: 'size' },
  ai_agent_task_id: 'ours',
  kind: 'ours',
  size: 'ours',
});

/**
 * The kind named in the metadata wins, and the type stands in when there is none or no metadata at
 * all.
 */
const artifactView = (row: Row) => ({
  ...row,
  kind: (row.metadata as { kind?: string } | null)?.kind ?? row.type,
  size: row.file_size,
});

/**
 * The waitpoint route is open because `completeWaitpoint` checks its two tokens itself. It and the
 * card's answer are marked confidential, since what people type into a card may hold secrets and
 * must stay out of the request log.
 */
export const cloudAiTaskRoutes: CloudRoutes = {
  'POST /v1/ai-agent-tasks': (call) => created(createAiTask(call, call.project)),
  'GET /v1/ai-agent-tasks/project/:project': ofProject,
  'GET /v1/ai-agent-tasks/workflow-execution/:execution': ofExecution,
  'GET /v1/ai-agent-tasks/:task': current,
  'PUT /v1/ai-agent-tasks/:task': change,
  'POST /v1/ai-agent-tasks/:task/cancel': cancel,
  'GET /v1/ai-agent-tasks/:task/history': history,
  'GET /v1/ai-agent-tasks/:task/steps': steps,
  'POST /v1/ai-agent-tasks/:task/steps': addStep,
  'PUT /v1/ai-agent-tasks/:task/steps/:step': changeStep,
  'POST /v1/ai-agent-tasks/:task/steps/:step/genui-action': { confidential: true, answer: answerCard },
  'POST /waitpoints/:token': { open: true, confidential: true, answer: completeWaitpoint },
  ...collection({
    kind: 'ai_task_artifact',
    path: '/v1/ai-agent-tasks/:task/artifacts',
    under: { kind: 'ai_task', segment: 'task' },
    fields: ARTIFACT,
    verbs: ['list', 'create', 'read', 'replace', 'remove'],
    order: 'oldest',
    // The task id from the path is written last, so the artifact names the task it is created
    // under whatever the body says.
    complete: (call, fields) => ({ ...fields, ai_agent_task_id: call.param('task') }),
    view: artifactView,
  }),
};
