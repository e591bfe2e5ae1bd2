import { MessageMention } from './mention';
import {
  anyRecord,
  dictionary,
  flag,
  id,
  listIn,
  listOf,
  maybe,
  number,
  optional,
  type Read,
  record,
  text,
  textOr,
} from './schema';

const AgentSession = record({ sessionId: optional(text()), updatedAt: optional(text()) });

export const Conversation = record({
  id: id(),
  title: optional(text()),
  /** What it is about, where it has no title. */
  scope_label: optional(text()),
  status: textOr('open'),
  archived: optional(flag()),
  project_id: optional(text()),
  project_task_id: optional(text()),
  web_app_id: optional(text()),
  agent_type: optional(text()),
  metadata: optional(
    maybe(
      record({
        /** By agent; keys that begin with "role:" are the sessions of teammates. */
        agentSessions: optional(maybe(dictionary(AgentSession))),
        /** From before there was one session for each agent. */
        agentSession: optional(maybe(record({ agent: optional(text()), sessionId: optional(text()) }))),
        /** The oldest form: always one of Claude Code. */
        claudeSessionId: optional(text()),
        /** Chosen for it by its owner. */
        model: optional(text()),
        /** The card of the board that it is about. */
        workItemId: optional(text()),
      }),
    ),
  ),
  created_at: textOr(''),
  last_message_at: optional(text()),
});

export type AgentSession = Read<typeof AgentSession>;
export type Conversation = Read<typeof Conversation>;

export const AskReply = record({ sourceMessageId: textOr(''), askId: textOr(''), text: textOr('') });

export const MessageAuthor = record({
  name: optional(text()),
  email: optional(text()),
  image_url: optional(text()),
});

export const ConversationMessage = record({
  id: id(),
  /** Grows with every message of the conversation; pages page by it. */
  seq: optional(number()),
  /** "user", "assistant", "system" or "tool". */
  role: textOr('assistant'),
  /** An agent id, "user", or "brimlet" for what the daemon composed. */
  sender: textOr(''),
  /** May hold fenced cards and asks. */
  content: textOr(''),
  created_at: textOr(''),
  message_type: optional(text()),
  /** The step of the plan that it was written for. */
  subtask_id: optional(text()),
  agent_role: optional(text()),
  agent_type: optional(text()),
  agent_model: optional(text()),
  /** `run`: when the run began that it is of; two can answer in one talk, each on its computer. */
  context: optional(
    maybe(record({ model: optional(text()), effort: optional(text()), run: optional(text()) })),
  ),
  mentions: optional(maybe(listOf(MessageMention))),
  user_id: optional(text()),
  author: optional(maybe(MessageAuthor)),
  /** The questions that this message answers. */
  ask_replies: optional(maybe(listOf(AskReply))),
});

export const ConversationStep = record({
  id: id(),
  type: textOr(''),
  title: text(),
  /** Of a run’s step. */
  status: textOr('pending'),
  created_at: textOr(''),
  started_at: optional(text()),
  ended_at: optional(text()),
  /** The reply that it belongs to. */
  message_id: optional(text()),
  subtask_id: optional(text()),
  agent: optional(text()),
  input: optional(anyRecord()),
  /** Lists leave it out; the single step has it. */
  output: optional(anyRecord()),
  error: optional(text()),
  ref_type: optional(text()),
  ref_id: optional(text()),
});

export const ConversationArtifact = record({
  id: id(),
  kind: textOr('other'),
  title: optional(text()),
  description: optional(text()),
  mime_type: optional(text()),
  size_bytes: optional(number()),
  local_path: optional(text()),
  cloud_url: optional(text()),
  data: optional(anyRecord()),
  ref_type: optional(text()),
  subtask_id: optional(text()),
  /** Of the step that made it. */
  subtask_title: optional(text()),
  promoted_at: optional(text()),
  promoted_note: optional(text()),
  created_at: optional(text()),
});

/** Steps are read in pages. */
export const StepPage = record({ data: listIn(ConversationStep) });

export type AskReply = Read<typeof AskReply>;
export type ConversationMessage = Read<typeof ConversationMessage>;
export type ConversationStep = Read<typeof ConversationStep>;
export type ConversationArtifact = Read<typeof ConversationArtifact>;
