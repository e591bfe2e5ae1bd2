import { OWN_CHOICE_OF_MODEL } from '@/common/agents/model-names.pure';
import type { ChannelMessage } from '@/common/records/channel';
import type { ConversationMessage, ConversationStep } from '@/common/records/conversation';
import { mayChange } from '@/common/steps/conversation-records';
import { STOPPED } from '@/common/steps/talk.pure';
import { CloudError } from '@/src/actions/cloud-error';
import {
  getChannelMessageSteps,
  loadChannelMessages,
  loadChannelUpdates,
} from '@/src/actions/project-channels';
import { brokeOff } from '@/src/components/conversation/thread/turns.pure';
import { type Log, merge } from '@/src/quarn-client/use-log';

/** A message of a channel as conversations have it, with what only channels know of it. */
export interface ChannelEntry extends ConversationMessage {
  seq: number;
  pinned: boolean;
  taskIds: readonly string[];
}

interface ChannelStep extends ConversationStep {
  /** The message that was being answered. */
  request: ConversationStep['message_id'];
}

/** What is known of a channel. */
export interface ChannelRecords {
  messages: readonly ChannelEntry[];
  /** Each under the answer that it was done for. */
  steps: readonly ChannelStep[];
  /** Up to where steps were read. */
  lastStep: string;
  hasEarlier: boolean;
}

const PAGE = 50;
const STEPS = 300;

function toEntry(message: ChannelMessage): ChannelEntry {
  const byUser = message.authorKind === 'user';
  return {
    id: message.id,
    seq: message.seq,
    role: byUser ? 'user' : 'assistant',
    sender: byUser ? 'user' : (message.agentType ?? 'agent'),
    content: message.content,
    created_at: message.createdAt,
    agent_role: message.agentRole,
    agent_type: message.agentType,
    agent_model: message.agentModel === OWN_CHOICE_OF_MODEL ? null : message.agentModel,
    mentions: message.mentions,
    user_id: message.userId,
    author: message.author,
    ask_replies: message.askReplies,
    pinned: message.pinnedAt !== null,
    taskIds: message.attachments.filter(({ task }) => task).map(({ resourceId }) => resourceId),
  };
}

const bySeq = (a: ChannelEntry, b: ChannelEntry) => a.seq - b.seq;
const byTime = (a: ConversationStep, b: ConversationStep) => a.created_at.localeCompare(b.created_at);

/**
 * The messages in the order in which they are read: an answer stands under its request, also when a colleague has asked
 * something else meanwhile, or an older request is answered after all. What an agent says on the way stands with the
 * answer that it leads up to.
 */
export function underRequests(
  messages: readonly ChannelEntry[],
  steps: readonly ChannelStep[],
): readonly ChannelEntry[] {
  const answered = new Map(
    steps.flatMap(({ ref_type, ref_id, request }) =>
      ref_type === 'change_summary' && ref_id && request ? [[ref_id, request] as const] : [],
    ),
  );
  // Who breaks off, or is still at work, has filed steps, if no answer.
  const workedOn = (until?: string) => {
    const isBefore = ({ created_at }: { created_at: string }) => !until || created_at < until;
    const asked = messages.findLast((message) => message.role === 'user' && isBefore(message));
    const latest = steps.findLast(isBefore);
    const isUnderWay =
      latest && latest.ref_type !== 'change_summary' && latest.created_at > (asked?.created_at ?? '');
    return (isUnderWay && latest.request) || undefined;
  };
  const requests = new Map<string, string | undefined>();
  let request = workedOn();
  for (const message of messages.toReversed()) {
    const leadsOn = message.role !== 'user' && message.content !== STOPPED && !brokeOff(message);
    request = answered.get(message.id) ?? (leadsOn ? request : workedOn(message.created_at));
    requests.set(message.id, request);
  }
  const parts = new Map<string, ChannelEntry[]>();
  let part: ChannelEntry[] = [];
  const first = part;
  for (const message of messages) {
    if (message.role === 'user') {
      part = [message];
      parts.set(message.id, part);
    } else (parts.get(requests.get(message.id) ?? '') ?? part).push(message);
  }
  return [first, ...parts.values()].flat();
}

/**
 * The daemon files a step under the message that is being answered; readers find it under the answer. What an agent
 * records after its last word belongs there too, not to the next answer.
 */
function underReplies(
  steps: readonly ChannelStep[],
  messages: readonly ChannelEntry[],
): readonly ChannelStep[] {
  const replyTo = new Map<string, string>();
  let turn: string[] = [];
  for (const { id, role } of underRequests(messages, steps)) {
    if (role === 'user') turn = [];
    turn.push(id);
    if (role !== 'user') for (const said of turn) replyTo.set(said, id);
  }
  let moved = false;
  const placed = steps.map((step) => {
    const reply = step.request && replyTo.get(step.request);
    if (!reply || reply === step.message_id) return step;
    moved = true;
    return { ...step, message_id: reply };
  });
  return moved ? placed : steps;
}

/** Work on a message further back than the page waits for that message: here it would seem to be the newest. */
export function stepsOnPage({
  messages: [first],
  steps,
  hasEarlier,
}: ChannelRecords): readonly ConversationStep[] {
  const start = first?.created_at;
  return hasEarlier && start ? steps.filter(({ created_at }) => created_at >= start) : steps;
}

/** The records with some more; those that say nothing new stay the same objects. */
function withMore(
  known: ChannelRecords,
  {
    messages = [],
    steps = [],
    ...rest
  }: Partial<Omit<ChannelRecords, 'steps'>> & { steps?: readonly ConversationStep[] },
): ChannelRecords {
  const all = merge(known.messages, messages, bySeq);
  const done = steps.map((step) => ({ ...step, request: step.message_id }));
  return { ...known, ...rest, messages: all, steps: underReplies(merge(known.steps, done, byTime), all) };
}

/** A message that a request has just answered. */
export const withMessage = (known: ChannelRecords, message: ChannelMessage) =>
  withMore(known, { messages: [toEntry(message)] });

interface ChannelAnswer<T> {
  data: T | null;
  error: string | null;
  status: number | null;
}

/** What a request brought; where it brought nothing, reading on has failed. */
function answerOf<T>({ data, error, status }: ChannelAnswer<T>): T {
  if (data) return data;
  throw new CloudError(error ?? 'The channel couldn’t be read. Try again.', status);
}

/** Reads a channel from its end, then only what is new, and older pages when asked. */
export const channelLog = (projectId: string, channelId: string): Log<ChannelRecords> => ({
  async open() {
    const [page, steps] = await Promise.all([
      loadChannelMessages(projectId, channelId, { limit: PAGE }),
      getChannelMessageSteps(projectId, channelId, { limit: STEPS }),
    ]);
    const { data, hasMoreBefore } = answerOf(page);
    return withMore(
      { messages: [], steps: [], lastStep: steps.data?.lastSeq ?? '0', hasEarlier: hasMoreBefore },
      { messages: data.map(toEntry), steps: steps.data?.data ?? [] },
    );
  },

  async news({ messages, steps, lastStep }) {
    const updates = await loadChannelUpdates(projectId, channelId, {
      // The last request comes again: the tasks that are filed for it are attached to it.
      afterSeq: (messages.findLast(({ role }) => role === 'user')?.seq ?? 1) - 1,
      afterStepSeq: lastStep,
      openStepIds: steps.filter(mayChange).map(({ id }) => id),
    });
    const { lastStepSeq, ...news } = answerOf(updates);
    const more = {
      lastStep: lastStepSeq,
      messages: news.messages.map(toEntry),
      steps: news.steps,
    };
    return { add: (known) => withMore(known, more) };
  },

  async earlier({ messages: [first], hasEarlier }) {
    if (!first || !hasEarlier) return undefined;
    const page = await loadChannelMessages(projectId, channelId, { limit: PAGE, beforeSeq: first.seq });
    const { data, hasMoreBefore } = answerOf(page);
    const more = { messages: data.map(toEntry), hasEarlier: hasMoreBefore };
    return (known) => withMore(known, more);
  },
});
