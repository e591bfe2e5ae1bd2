/*
 * Serves the channels of a project, together with their messages, pins, task attachments and trace
 * steps. One route table is spread twice, below a project and on the channel alone, so a handler
 * for one channel first resolves it through a shared helper and then works on the rows stored
 * under its id. Paging, catching up and reading around a message are all cut by `seq`, and empty
 * pages hand the asked cursor back. Posting also moves the channel's `last_message_at`, which the
 * channel list fills in from the newest message where it was never noted.
 */
import { ChannelMessage as ChannelMessageRecord, Channel as ChannelRecord } from '@/common/records/channel';
import { text, wordOf } from '@/common/records/schema';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { badRequest, conflict } from '@/stand-ins/cloud/failure';
import { fieldsOf, readChanges, readNew, required } from '@/stand-ins/cloud/fields';
import { findTask, taskView } from '@/stand-ins/cloud/project-tasks';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { ChannelMessageRow, ChannelRow, MessageAttachmentRow, StepRow } from '@/stand-ins/cloud/rows';
import { addTraceStep, cursorWindow, settleTraceStep, stepInList } from '@/stand-ins/cloud/trace';

/** The rooms of a project, where its owner talks to the team. */

const CHANNEL = fieldsOf(ChannelRecord, {
  name: { required: true, max: 120 },
  is_default: 'ours',
  last_message_at: 'ours',
});

/**
 * With a project in the path, the channel must lie below that project; without one, its id alone
 * finds it. `change` and `remove` then read `project_id` from the row, not from the call, so they
 * work the same on both paths.
 */
function current(call: CloudCall): ChannelRow {
  const id = call.param('channel');
  return call.params.project ? call.needBelow('channel', call.project, id) : call.need('channel', id);
}

/** One that was written in before that was noted on it. */
function withLast({ store }: CloudCall, channel: ChannelRow): ChannelRow {
  // `undefined` means never noted and `null` means noted as empty. A channel without messages is
  // therefore looked up once, stored as `null`, and passes straight through here afterwards.
  // Testing for a falsy value instead would repeat the lookup and the write on each list.
  if (channel.last_message_at !== undefined) return channel;
  const last = store.first('channel_message', { under: channel.id, order: 'newest' });
  return store.change('channel', channel.id, { last_message_at: last?.created_at ?? null });
}

/**
 * `is_default` counts as 1 or 0, so the default channel comes first. The sort is stable, so the
 * others keep the order in which the store listed them.
 */
const channelsOf = (call: CloudCall): ChannelRow[] =>
  call.store
    .list('channel', { under: call.project })
    .map((channel) => withLast(call, channel))
    .sort((a, b) => Number(b.is_default) - Number(a.is_default));

/**
 * Letter case is ignored and the sent name is trimmed, so " General " clashes with "general".
 * `own` is the id of the channel being renamed: leaving it out of the search lets a channel keep
 * its name or change only the case of it.
 */
function refuseTaken(call: CloudCall, project: string, name: unknown, own?: string): void {
  const same = (channel: ChannelRow) => channel.name.toLowerCase() === String(name).trim().toLowerCase();
  if (call.store.list('channel', { under: project }).some((channel) => same(channel) && channel.id !== own))
    throw conflict('This project already has a channel with this name.');
}

function create(call: CloudCall) {
  const project_id = call.project;
  const fields = readNew(CHANNEL, call.body);
  refuseTaken(call, project_id, fields.name);
  // `is_default` stands after the spread, so it wins over the sent fields and a channel made here
  // is not the default one.
  return created(call.store.insert('channel', project_id, { project_id, ...fields, is_default: false }));
}

function change(call: CloudCall) {
  const channel = current(call);
  const changes = readChanges(CHANNEL, call.body);
  // The name is compared only when one was sent, so a change to other fields skips the search.
  if (changes.name !== undefined) refuseTaken(call, channel.project_id, changes.name, channel.id);
  return call.store.change('channel', channel.id, changes);
}

function remove(call: CloudCall) {
  const { store } = call;
  const { id, project_id } = current(call);
  // Tasks outlive their channel: they lose the link and stay in the project.
  for (const task of store.list('project_task', { under: project_id, where: { channel_id: id } }))
    store.change('project_task', task.id, { channel_id: null });
  // The removal has to come before the list below. Otherwise the first channel listed could be the
  // one that is going, and the goals would be moved onto it.
  store.remove(id);
  // A goal goes on where its team still hears of it.
  const [other] = store.list('channel', { under: project_id });
  // Goals move to the first channel that is left, or to `null` when the last one was removed.
  for (const goal of store.list('goal', { under: project_id, where: { channel_id: id } }))
    store.change('goal', goal.id, { channel_id: other?.id ?? null });
  return { deleted: true, id };
}

/**
 * Gives a list of one entry, or an empty one when the task is gone, so that `flatMap` in `view`
 * simply drops an attachment that points at nothing.
 */
function attachmentView(call: CloudCall, { id, resource_type, resource_id }: MessageAttachmentRow) {
  const found = call.store.get('project_task', resource_id);
  if (!found) return [];
  const { key, title, status, approval_state, subtaskTotal, subtaskDone } = taskView(call.store, found);
  const task = { id: resource_id, key, title, status, approval_state, subtaskTotal, subtaskDone };
  return [{ id, resourceType: resource_type, resourceId: resource_id, task }];
}

function view(call: CloudCall, message: ChannelMessageRow) {
  // Messages of agents are stored with a null `user_id`, so they leave with `author: null`, as
  // does a message whose user is no longer found. Readers need `authorKind` to tell the two apart.
  const author = message.user_id ? call.store.get('user', message.user_id) : undefined;
  return {
    id: message.id,
    channelId: message.channel_id,
    seq: message.seq,
    authorKind: message.author_kind,
    userId: message.user_id,
    author: author
      ? { name: author.full_name ?? author.email, email: author.email, image_url: author.image_url }
      : null,
    agentRole: message.agent_role,
    agentType: message.agent_type,
    agentModel: message.agent_model,
    content: message.content,
    mentions: message.mentions,
    askReplies: message.ask_replies,
    attachments: call.store
      .list('message_attachment', { under: message.id })
      .flatMap((attachment) => attachmentView(call, attachment)),
    pinnedAt: message.pinned_at,
    createdAt: message.created_at,
  };
}

/** A page of messages. Its cursor stays usable when nothing new came. */
function pageOf(call: CloudCall, channel: string, messages: ChannelMessageRow[], asked?: number) {
  // The first and last entries are taken as the lowest and highest `seq`, so callers must pass the
  // messages in rising order.
  const first = messages[0]?.seq;
  // `asked` stands in on an empty page. Asked after 40 with nothing new, the answer has `lastSeq:
  // null` but `nextAfterSeq: "40"`; with messages 41 to 43 both are "43". Without messages and
  // without a cursor, both are null.
  const last = messages.at(-1)?.seq ?? asked;
  const where = { seq: { below: first ?? 0 } };
  return {
    data: messages.map((message) => view(call, message)),
    firstSeq: first === undefined ? null : String(first),
    lastSeq: messages.length > 0 ? String(last) : null,
    hasMoreBefore: call.store.count('channel_message', { under: channel, where }) > 0,
    nextAfterSeq: last === undefined ? null : String(last),
  };
}

/**
 * Keeps a cursor that was not sent apart from a cursor of 0: the first reaches `cursorWindow` as
 * `undefined`.
 */
const cursor = (call: CloudCall, name: string) =>
  call.asked(name) === undefined ? undefined : call.askedNumber(name, 0);

function messages(call: CloudCall) {
  const { id } = current(call);
  const after = cursor(call, 'afterSeq');
  const window = { after, before: cursor(call, 'beforeSeq'), limit: call.window(50).limit };
  // The channel is bound here, so `cursorWindow` hands in just the rest of the query.
  const read = (query: object) => call.store.list('channel_message', { under: id, ...query });
  return pageOf(call, id, cursorWindow(read, 'seq', window), after);
}

/**
 * The fields marked `ours` get their values in this module: `post` sets the number, the author
 * kind and the user, `view` builds the author and the attachments, and `pin` sets the time.
 */
const MESSAGE = fieldsOf(ChannelMessageRecord, {
  content: { required: true },
  seq: 'ours',
  authorKind: 'ours',
  userId: 'ours',
  author: 'ours',
  attachments: 'ours',
  pinnedAt: 'ours',
});

function post(call: CloudCall) {
  const { id } = current(call);
  const fields = readNew(MESSAGE, call.body);
  // Either a type or a role makes it an agent's message, which is then not credited to the calling
  // user. A type also requires a model, while a role alone does not.
  const byAgent = Boolean(fields.agent_type || fields.agent_role);
  if (fields.agent_type && !fields.agent_model) throw badRequest('A message of an agent names its model.');
  // Refusals come before this point, so a rejected message uses up no number. The counter's name
  // holds the channel id, which gives each channel its own count.
  const message = call.store.insert('channel_message', id, {
    channel_id: id,
    seq: call.store.next(`message:${id}`),
    ...fields,
    author_kind: byAgent ? 'agent' : 'user',
    user_id: byAgent ? null : call.user.id,
    pinned_at: null,
  });
  // Takes the message's own time, so the value agrees with what `withLast` would find as the
  // newest message.
  call.store.change('channel', id, { last_message_at: message.created_at });
  return created(view(call, message));
}

/**
 * Resolves the channel first and then looks for the message below it, so a message id is tied to
 * the channel in the path.
 */
const message = (call: CloudCall) =>
  call.needBelow('channel_message', current(call).id, call.param('message'));

/**
 * Empty pieces are dropped: "a,,b" gives a and b. A parameter that was not sent gives an empty
 * list.
 */
const ids = (call: CloudCall, name: string) => call.asked(name)?.split(',').filter(Boolean) ?? [];

/** Everything that a page which shows the channel needs to catch up. */
function updates(call: CloudCall) {
  const { store } = call;
  const { id } = current(call);
  const after = call.askedNumber('afterSeq', 0);
  const afterStep = call.askedNumber('afterStepSeq', 0);
  const { limit } = call.window(100);
  const fresh = store.list('channel_message', { under: id, where: { seq: { above: after } }, limit });
  const steps = store.list('step', { under: id, where: { seq: { above: afterStep } }, limit });
  // Steps the page already has but still holds as open are sent again, so that it can learn how
  // they ended. `afterStep + 1` makes the bound inclusive: with `afterStepSeq` 7, a listed step
  // numbered 7 or lower comes from here and one numbered 8 from `steps`, so none is sent twice.
  const open = ids(call, 'openStepIds');
  const settled = store.list('step', {
    under: id,
    where: { id: { in: open }, seq: { below: afterStep + 1 } },
  });
  // Each cursor comes from the new rows alone and stays at the asked value when there are none.
  // The `settled` rows lie at or before the step cursor, so counting them could move it backwards.
  return {
    messages: fresh.map((entry) => view(call, entry)),
    steps: [...settled, ...steps].map(stepInList),
    tasks: ids(call, 'taskIds').flatMap((task) => {
      // A task that is gone, or that the caller may not see, is left out silently, so one stale id
      // does not fail the whole answer.
      const found = store.get('project_task', task);
      return found && call.maySee(task) ? taskView(store, found) : [];
    }),
    lastSeq: String(fresh.at(-1)?.seq ?? after),
    lastStepSeq: String(steps.at(-1)?.seq ?? afterStep),
  };
}

function search(call: CloudCall) {
  const [q, author, role] = [call.asked('q'), call.asked('author'), call.asked('role')];
  const [from, to] = [call.asked('from'), call.asked('to')];
  // Other values, "false" among them, leave the search unfiltered; they do not ask for unpinned
  // messages.
  const pinned = ['true', '1'].includes(call.asked('pinned') ?? '');
  // No limit goes into this query, because the time and author filters run after it and a limit
  // would cut matches too early. Times are compared as text with both ends included. `author` may
  // be a user id, an agent type or an author kind, so "agent" finds the messages of all agents.
  const found = call.store
    .list('channel_message', {
      under: current(call).id,
      where: {
        content: q ? { found: q } : undefined,
        agent_role: role,
        pinned_at: pinned ? { above: '' } : undefined,
      },
      order: 'newest',
    })
    .filter(({ created_at }) => (!from || created_at >= from) && (!to || created_at <= to))
    .filter((entry) => !author || [entry.user_id, entry.agent_type, entry.author_kind].includes(author));
  // `total` counts the matches before the cut: 120 matches with a limit of 50 give 50 entries and
  // a total of 120.
  return {
    data: found.slice(0, call.window(50).limit).map((entry) => view(call, entry)),
    total: found.length,
  };
}

function context(call: CloudCall) {
  const { seq, channel_id: under } = message(call);
  // `seq - 1` lets the message itself into the later half, which is why that half takes 26 and the
  // earlier one 25. Around number 100, with no gaps, the page runs from 75 to 125.
  const where = { seq: { above: seq - 1 } };
  // Read from the highest number down, so that the limit keeps the nearest 25 and not the oldest.
  // The reversal restores the rising order that `pageOf` relies on.
  const before = call.store
    .list('channel_message', { under, where: { seq: { below: seq } }, order: 'seq desc', limit: 25 })
    .reverse();
  const after = call.store.list('channel_message', { under, where, limit: 26 });
  return pageOf(call, under, [...before, ...after]);
}

/**
 * Builds the handler for both verbs. Pinning a pinned message again replaces its time with the
 * present one.
 */
const pin = (pinned: boolean) => (call: CloudCall) =>
  view(
    call,
    call.store.change('channel_message', message(call).id, { pinned_at: pinned ? call.store.now() : null }),
  );

function attach(call: CloudCall) {
  const { id } = message(call);
  const sent = readNew({ resource_type: wordOf('task'), resource_id: required(text()) }, call.body);
  // The row stores the id of the task that was found, not the text that was sent, and the search
  // for an existing row uses that same id.
  const resource_id = findTask(call, sent.resource_id).id;
  // Attaching the same task twice gives back the first row and adds no second.
  const known = call.store.first('message_attachment', { under: id, where: { resource_id } });
  const row = known ?? call.store.insert('message_attachment', id, { resource_type: 'task', resource_id });
  return created(attachmentView(call, row)[0]);
}

function detach(call: CloudCall) {
  // Checks the whole chain: the attachment must lie below the message, and the message below the
  // channel.
  const { id } = call.needBelow('message_attachment', message(call).id, call.param('attachment'));
  call.store.remove(id);
  return { deleted: true, id };
}

function steps(call: CloudCall) {
  const { id } = current(call);
  const after = cursor(call, 'afterSeq');
  const read = (query: object) => call.store.list('step', { under: id, ...query });
  const rows = cursorWindow(read, 'seq', { after, limit: call.window(200).limit });
  // An empty page returns the asked cursor, or "0" when none was sent, so a reader can always pass
  // the value back.
  return { data: rows.map(stepInList), lastSeq: String(rows.at(-1)?.seq ?? after ?? 0) };
}

const step = (call: CloudCall): StepRow => call.needBelow('step', current(call).id, call.param('step'));

function addChannelStep(call: CloudCall) {
  const { id } = current(call);
  // The step belongs to the channel alone, so its links to a conversation, a run and a subtask are
  // null.
  return created(addTraceStep(call, id, { conversation_id: null, run_id: null, subtask_id: null }));
}

/** One channel, alike below its project and on its own, because the daemon knows only the channel. */
const below = (path: string): CloudRoutes => ({
  [`GET ${path}`]: current,
  [`PATCH ${path}`]: change,
  [`DELETE ${path}`]: remove,
  [`GET ${path}/messages`]: messages,
  [`POST ${path}/messages`]: post,
  [`GET ${path}/updates`]: updates,
  [`GET ${path}/search`]: search,
  [`GET ${path}/messages/:message/context`]: context,
  [`POST ${path}/messages/:message/pin`]: pin(true),
  [`DELETE ${path}/messages/:message/pin`]: pin(false),
  [`POST ${path}/messages/:message/attachments`]: attach,
  [`DELETE ${path}/messages/:message/attachments/:attachment`]: detach,
  [`GET ${path}/steps`]: steps,
  [`POST ${path}/steps`]: addChannelStep,
  [`GET ${path}/steps/:step`]: step,
  // `step` runs first, so the step has been found below this channel before it is settled.
  [`PATCH ${path}/steps/:step`]: (call) => settleTraceStep(call, step(call)),
});

export const cloudChannelRoutes: CloudRoutes = {
  'GET C/projects/:project/channels': channelsOf,
  'POST C/projects/:project/channels': create,
  'GET /project-channels': channelsOf,
  ...below('C/projects/:project/channels/:channel'),
  ...below('/project-channels/:channel'),
};
