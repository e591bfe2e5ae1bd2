import type { MessageMention } from '@/common/mentions/mention-tokens.pure';
import type { RunStepStatus } from './run-records';

/** What a conversation holds, as the cloud answers it. */

export interface ConversationMessage {
  id: string;
  seq?: number;
  role: 'user' | 'assistant' | 'system' | 'tool' | (string & {});
  /** An agent id, "user", or "brimlet" for what the daemon composed. */
  sender: string;
  /** May hold fenced cards and asks. */
  content: string;
  created_at: string;
  message_type?: string;
  /** The step of the plan that it was written for. */
  subtask_id?: string | null;
  agent_role?: string | null;
  agent_type?: string | null;
  agent_model?: string | null;
  context?: { model?: string | null; effort?: string | null } | null;
  mentions?: readonly MessageMention[] | null;
  user_id?: string | null;
  author?: { name?: string | null; email?: string | null; image_url?: string | null } | null;
  /** The questions that this message answers. */
  ask_replies?: readonly AskReply[] | null;
}

export interface AskReply {
  sourceMessageId: string;
  askId: string;
  text: string;
}

export interface ConversationStep {
  id: string;
  type: string;
  title: string | null;
  status: RunStepStatus | 'skipped' | (string & {});
  created_at: string;
  started_at?: string | null;
  ended_at?: string | null;
  /** The reply that it belongs to. */
  message_id?: string | null;
  subtask_id?: string | null;
  agent?: string | null;
  input?: Record<string, unknown> | null;
  /** Lists leave it out; the single step has it. */
  output?: Record<string, unknown> | null;
  error?: string | null;
  ref_type?: string | null;
  ref_id?: string | null;
}

/** The `ref_type` of a step that stands for a task of a cloud agent, named by `ref_id`: its cards show there. */
export const AI_TASK_REF = 'ai_agent_task';

export interface ConversationArtifact {
  id: string;
  kind: string;
  title?: string | null;
  mime_type?: string | null;
  size_bytes?: number | null;
  local_path?: string | null;
  cloud_url?: string | null;
  data?: Record<string, unknown> | null;
  ref_type?: string | null;
  subtask_id?: string | null;
  promoted_at?: string | null;
  promoted_note?: string | null;
  created_at?: string | null;
}

const SETTLED: ReadonlySet<string> = new Set(['completed', 'cancelled', 'skipped', 'failed']);
/** Whether nothing more will come of a step. */
export const isSettledStep = (step: { status: string }) => SETTLED.has(step.status);
