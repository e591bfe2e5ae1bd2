/*
 * Keeps conversations with a voice agent, their messages and the ids of tasks tied to them.
 * Messages are rows of their own under the talk, while tasks are only referred to by id in the
 * talk's row. `view` brings both together on each read and works out there whether the talk is
 * still active, so handlers that answer with a talk go through it.
 */
import { anyRecord, flag, oneOf, text } from '@/common/records/schema';
import { VoiceMessage } from '@/common/records/voice-conversation';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { fieldsOf, initially, readChanges, readNew, required } from '@/stand-ins/cloud/fields';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { Row } from '@/stand-ins/cloud/rows';

/** Talks with the voice assistant: what was said, and the tasks that came of it. */

const HOUR_MS = 60 * 60 * 1000;

const TALK = {
  sub_agent_id: text(),
  voice_agent_id: required(text()),
  metadata: initially(anyRecord(), {}),
  is_collab: flag(),
  directory: text(),
};

const MESSAGE = fieldsOf(VoiceMessage, {
  role: { required: true },
  content: { required: true },
  metadata: { initial: {} },
  timestamp: 'ours',
});

/**
 * The row's `created_at` is given out as the message's timestamp, the same moment that `say`
 * answers with.
 */
const messages = (call: CloudCall, under: string) =>
  call.store.list('voice_message', { under }).map(({ role, content, metadata, created_at: timestamp }) => ({
    role,
    content,
    metadata,
    timestamp,
  }));

/** A talk is over when the app says so. Where it could not any more, an hour after the last word. */
function view(call: CloudCall, talk: Row) {
  const said = messages(call, talk.id);
  // A talk without messages is measured from its own creation.
  const last = Date.parse(said.at(-1)?.timestamp ?? talk.created_at);
  // An id whose task is gone from the store is dropped from the answer, though it stays in
  // `task_ids`.
  const tasks = (talk.task_ids as string[]).flatMap((id) => call.store.get('ai_task', id) ?? []);
  const { task_ids: _, ...shown } = talk;
  // Worked out on reading and not stored. With the last word at 10:00 a talk is active at 10:59
  // and ended from 11:00 on; a new message makes it active again, unless 'ended' was stored.
  const status = talk.status === 'ended' || Date.now() - last >= HOUR_MS ? 'ended' : 'active';
  return { ...shown, status, messages: said, tasks };
}

const current = (call: CloudCall): Row => call.need('voice_conversation', call.param('talk'));

function begin(call: CloudCall) {
  const project_id = call.project;
  const fields = { project_id, ...readNew(TALK, call.body), task_ids: [] };
  return created(view(call, call.store.insert('voice_conversation', project_id, fields)));
}

function all(call: CloudCall) {
  const collab = call.asked('is_collab');
  const where = { directory: call.asked('directory'), is_collab: collab && ['true', '1'].includes(collab) };
  // Without the query parameter the filter must be undefined and not false, since false asks for
  // talks that are no collaboration. Of the values given, 'true' and '1' mean true and others
  // false.
  const query = { under: call.project, where: { ...where, is_collab: collab ? where.is_collab : undefined } };
  return call.store
    .list('voice_conversation', { ...query, order: 'newest', ...call.window(50) })
    .map((talk) => view(call, talk));
}

function say(call: CloudCall) {
  const fields = readNew(MESSAGE, call.body);
  const { created_at: timestamp } = call.store.insert('voice_message', current(call).id, fields);
  return created({ ...fields, timestamp });
}

function addTask(call: CloudCall) {
  const talk = current(call);
  const { task_id } = readNew({ task_id: required(text()) }, call.body);
  const { id } = call.need('ai_task', task_id);
  // The set keeps a task that is added twice from being listed twice, so the request can be
  // repeated.
  const task_ids = [...new Set([...(talk.task_ids as string[]), id])];
  return view(call, call.store.change('voice_conversation', talk.id, { task_ids }));
}

function change(call: CloudCall) {
  // 'ended' is the one status accepted, so this route can close a talk but not reopen it.
  const changes = readChanges({ status: oneOf('ended') }, call.body);
  return view(call, call.store.change('voice_conversation', current(call).id, changes));
}

const TALKS = '/v1/voice-conversations';

export const cloudVoiceRoutes: CloudRoutes = {
  [`POST ${TALKS}`]: begin,
  [`GET ${TALKS}`]: all,
  [`GET ${TALKS}/:talk`]: (call) => view(call, current(call)),
  [`PATCH ${TALKS}/:talk`]: change,
  [`POST ${TALKS}/:talk/messages`]: say,
  [`POST ${TALKS}/:talk/tasks`]: addTask,
};
