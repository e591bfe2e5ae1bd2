/*
 * Serves conversations with their messages, trace steps, artifacts and interactions. Handlers
 * resolve the conversation by its id and then work on what belongs to it; conversations pass
 * through a view that can swap in a local folder without changing the stored row. Messages lie
 * below the conversation and are paged by `seq`, whereas steps are found by their
 * `conversation_id` and paged by creation time, because some of them come from attempts dispatched
 * from it.
 */
import { ConversationMessage, Conversation as ConversationRecord } from '@/common/records/conversation';
import { anything, oneOf, text, wordOf } from '@/common/records/schema';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { collection } from '@/stand-ins/cloud/collection';
import { notFound } from '@/stand-ins/cloud/failure';
import { fieldsOf, initially, readChanges, readNew, required } from '@/stand-ins/cloud/fields';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { ConversationRow } from '@/stand-ins/cloud/rows';
import {
  addArtifact,
  addTraceStep,
  cursorWindow,
  settleTraceStep,
  stepInList,
} from '@/stand-ins/cloud/trace';

/**
 * The two scope fields stand after the spread, so they win over what the record defines under the
 * same names.
 */
const CONVERSATION = {
  ...fieldsOf(ConversationRecord, {
    scope_label: { max: 120 },
    status: { oneOf: ['open', 'ended'] },
    last_message_at: 'ours',
  }),
  scope_type: wordOf('project', 'app', 'task'),
  scope_path: text(),
};

const MESSAGE = fieldsOf(ConversationMessage, {
  role: { required: true, oneOf: ['user', 'assistant', 'tool', 'system'] },
  sender: { initial: 'user' },
  message_type: { initial: 'text' },
  mentions: { initial: [] },
  seq: 'ours',
  user_id: 'ours',
  author: 'ours',
  ask_replies: 'ours',
});

/** The metadata with the sent keys replaced; a key sent as null goes. */
export function mergeMetadata(old: Record<string, unknown>, sent: unknown): Record<string, unknown> {
  // With {a: 1, b: 2} stored and {b: null, c: 3} sent, the result is {a: 1, c: 3}. Sending nothing
  // or null changes no key. The merge goes one level deep, so a nested object is replaced whole.
  const merged = { ...old, ...(sent as Record<string, unknown> | null) };
  return Object.fromEntries(Object.entries(merged).filter(([, value]) => value !== null));
}

/** An app's conversation works in the folder that the app has on the asking computer. */
function view(call: CloudCall, conversation: ConversationRow): ConversationRow {
  // A caller without a device, or a conversation without an app, gets the row with its stored
  // path.
  const { device } = call.who;
  if (!device || !conversation.web_app_id) return conversation;
  const folder = call.store.first('app_folder', {
    under: device.id,
    where: { web_app_id: conversation.web_app_id },
  });
  // The folder goes into a copy, because the path holds only for this device and must not reach
  // the stored row.
  return folder ? { ...conversation, scope_path: String(folder.local_path) } : conversation;
}

const current = (call: CloudCall) => call.need('conversation', call.param('conversation'));

function all(call: CloudCall) {
  const where = {
    scope_type: call.asked('scope'),
    web_app_id: call.asked('webAppId'),
    status: call.asked('status'),
  };
  const query = { under: call.project, where, order: 'updated_at desc' } as const;
  return call.listed('conversation', query, 50, (talks) => talks.map((talk) => view(call, talk)));
}

function open(call: CloudCall) {
  const project_id = call.project;
  const fields = readNew(CONVERSATION, call.body);
  // The metadata is merged into an empty object so that keys sent as null are dropped on opening
  // too.
  const conversation = call.store.insert('conversation', project_id, {
    project_id,
    ...fields,
    metadata: mergeMetadata({}, fields.metadata),
    user_id: call.user.id,
    last_message_at: null,
  });
  return created(view(call, conversation));
}

function change(call: CloudCall) {
  const old = current(call);
  // Metadata is split off because it is merged, while the other fields are replaced. When none was
  // sent, the key stays out of the change altogether, so the stored metadata is kept.
  const { metadata, ...changes } = readChanges(CONVERSATION, call.body);
  const merged = metadata === undefined ? {} : { metadata: mergeMetadata(old.metadata, metadata) };
  return view(call, call.store.change('conversation', old.id, { ...changes, ...merged }));
}

function remove(call: CloudCall) {
  const { id } = current(call);
  // Tasks that point at the conversation are kept and only lose the link.
  for (const task of call.store.list('project_task', { where: { conversation_id: id } }))
    call.store.change('project_task', task.id, { conversation_id: null });
  call.store.remove(id);
  return { deleted: true, id };
}

function messages(call: CloudCall) {
  const { id } = current(call);
  const { limit } = call.window(100);
  const cursor = (name: string) => (call.asked(name) === undefined ? undefined : call.askedNumber(name, 0));
  const read = (query: object) => call.store.list('message', { under: id, ...query });
  // The answer is the bare list without cursor fields, so a reader goes on from the `seq` of the
  // last message.
  return cursorWindow(read, 'seq', { after: cursor('after'), before: cursor('before'), limit });
}

function post(call: CloudCall) {
  const { id } = current(call);
  const { store, user } = call;
  const fields = readNew(MESSAGE, call.body);
  // Only a message with the role "user" is credited to the caller; the other roles get a null user
  // and author. The author's email and image are copied into the row, so later changes to the user
  // do not alter old messages.
  const own = fields.role === 'user';
  const message = store.insert('message', id, {
    conversation_id: id,
    seq: store.next(`message:${id}`),
    ...fields,
    user_id: own ? user.id : null,
    author: own ? { email: user.email, image_url: user.image_url } : null,
  });
  store.change('conversation', id, { last_message_at: message.created_at });
  return created(message);
}

function steps(call: CloudCall) {
  const { id } = current(call);
  const { limit } = call.window(200);
  // No parent is set here, unlike for messages: the conversation is passed as a filter instead, so
  // steps stored under another parent are found as well.
  const read = (query: object) => call.store.list('step', query);
  const window = { after: call.asked('after'), before: call.asked('before'), limit };
  return { data: cursorWindow(read, 'created_at', window, { conversation_id: id }).map(stepInList) };
}

/** A step of the conversation itself, or of an attempt that was dispatched from it. */
function step(call: CloudCall) {
  const { id } = current(call);
  const found = call.store.get('step', call.param('step'));
  // A step that does not exist also ends here, since `undefined` differs from the id. Missing and
  // foreign steps thus get the same answer.
  if (found?.conversation_id !== id) throw notFound('step');
  return found;
}

function artifacts(call: CloudCall) {
  const where = { conversation_id: current(call).id, kind: call.asked('kind') };
  return call.store.list('artifact', { where });
}

/**
 * Marks a step or artifact as the conversation's own: it names no run and no subtask.
 */
const own = (call: CloudCall) => ({ conversation_id: current(call).id, run_id: null, subtask_id: null });

export const cloudConversationRoutes: CloudRoutes = {
  'GET /conversations': all,
  'POST /conversations': open,
  'GET /conversations/:conversation': (call) => view(call, current(call)),
  'PATCH /conversations/:conversation': change,
  'DELETE /conversations/:conversation': remove,
  'GET /conversations/:conversation/messages': messages,
  'POST /conversations/:conversation/messages': post,
  'GET /conversations/:conversation/steps': steps,
  'POST /conversations/:conversation/steps': (call) =>
    created(addTraceStep(call, current(call).id, own(call))),
  'GET /conversations/:conversation/steps/:step': step,
  'PATCH /conversations/:conversation/steps/:step': (call) => settleTraceStep(call, step(call)),
  'GET /conversations/:conversation/artifacts': artifacts,
  'POST /conversations/:conversation/artifacts': (call) =>
    created(addArtifact(call, current(call).id, own(call))),
  ...collection({
    kind: 'interaction',
    path: '/conversations/:conversation/interactions',
    under: { kind: 'conversation', segment: 'conversation' },
    fields: {
      type: required(oneOf('permission', 'plan_review', 'question', 'todo', 'file_diff')),
      status: initially(oneOf('pending', 'answered', 'cancelled'), 'pending'),
      payload: anything(),
      response: anything(),
    },
    verbs: ['list', 'create', 'change'],
    order: 'oldest',
    filters: { status: (status) => ({ status }) },
    // The id from the path stands after the fields, so it wins over one sent in the body.
    complete: (call, fields) => ({ ...fields, conversation_id: call.param('conversation') }),
  }),
};
