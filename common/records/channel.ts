import { AskReply, ConversationStep, MessageAuthor } from './conversation';
import { MessageMention } from './mention';
import {
  count,
  flag,
  id,
  listIn,
  listOf,
  maybe,
  optional,
  type Read,
  record,
  text,
  textOr,
  wordOf,
} from './schema';

/** A room of a project, where its owner talks to the team. */
export const Channel = record({
  id: id(),
  name: textOr(''),
  description: text(),
  is_default: flag(),
  project_id: text(),
  /** Null before the first message; an older cloud doesn't say. */
  last_message_at: optional(text()),
});

/** Something that was filed for a message. */
const Attachment = record({
  id: id(),
  resourceId: id(),
  resourceType: textOr('task'),
  /** Nothing when it is gone. */
  task: maybe(record({ id: id(), key: text(), title: textOr('Untitled') })),
});

/** What a message says. */
export const ChannelWords = record({
  content: textOr(''),
  mentions: listIn(MessageMention),
  askReplies: listIn(AskReply),
});

export const ChannelMessage = record({
  id: id(),
  /** Grows with every message of the channel; pages page by it. */
  seq: count(),
  authorKind: wordOf('agent', 'user'),
  userId: text(),
  author: maybe(MessageAuthor),
  agentRole: text(),
  agentType: text(),
  agentModel: text(),
  content: textOr(''),
  mentions: listIn(MessageMention),
  askReplies: listIn(AskReply),
  attachments: listIn(Attachment),
  pinnedAt: text(),
  createdAt: textOr(''),
});

/** Some messages of a channel, the oldest first. */
export const ChannelPage = record({ data: listOf(ChannelMessage), hasMoreBefore: flag() });

/** What agents did while they answered. */
export const ChannelSteps = record({ data: listOf(ConversationStep), lastSeq: textOr('0') });

export const ChannelUpdates = record({
  messages: listOf(ChannelMessage),
  steps: listOf(ConversationStep),
  lastStepSeq: textOr('0'),
});

export const ChannelSearch = record({ data: listOf(ChannelMessage) });

export type Channel = Read<typeof Channel>;
export type ChannelWords = Read<typeof ChannelWords>;
export type ChannelMessage = Read<typeof ChannelMessage>;
