/*
 * Describes the rows of conversations, job runs and the tasks and requests of AI agents. Most are
 * built from the shared records by `Kept`, then tightened or widened field by field. `WorkRows`
 * gives the kind name for each, which is how the store's generic methods find the type.
 */
import type { AiAgentTask, TaskStep } from '@/common/records/ai-agent-task';
import type { AiRequestStatus, AiRequestType } from '@/common/records/ai-request';
import type * as talk from '@/common/records/conversation';
import type { JobRun as JobRunRecord } from '@/common/records/job-run';
import type { Kept, Stamped } from './row';

export interface ConversationRow extends Kept<talk.Conversation> {
  scope_type: 'project' | 'app' | 'task';
  scope_path: string | null;
  status: 'open' | 'ended';
  metadata: Record<string, unknown>;
  user_id: string;
}

/**
 * Isn't exported by name; other code reaches it as `RowOf<'message'>`.
 */
interface Message extends Kept<talk.ConversationMessage, 'ask_replies'> {
  conversation_id: string;
  seq: number;
}

/**
 * `unknown` wouldn't fit a narrower inherited type, so the three fields are left out of the record
 * before they are declared again.
 */
export interface StepRow extends Kept<talk.ConversationStep, 'input' | 'output' | 'error'> {
  seq: number;
  /**
   * Either of the two ids may be null, so check before following one to its conversation or run.
   */
  conversation_id: string | null;
  run_id: string | null;
  input: unknown;
  output: unknown;
  error: unknown;
  started_at: string;
}

export interface ArtifactRow extends Kept<talk.ConversationArtifact, 'subtask_title' | 'data'> {
  conversation_id: string | null;
  run_id: string | null;
  location: 'local' | 'cloud';
  ref_id: string | null;
  data: unknown;
}

export interface JobRunRow extends Kept<JobRunRecord> {
  device_id: string;
  /**
   * Null and undefined are stripped from the record's type, so a reader can count on a status.
   */
  status: NonNullable<JobRunRecord['status']>;
}

export type AiTaskStatus = 'pending' | 'in_progress' | 'waiting_human' | 'completed' | 'failed' | 'cancelled';

export interface AiTaskRow extends Kept<AiAgentTask, 'files'> {
  user_id: string;
  task_input: string;
  files: unknown[];
  metadata: Record<string, unknown>;
  /** Whether an agent of this server took it, not the desktop. */
  by_cloud_agent?: boolean;
}

export interface AiTaskStepRow extends Kept<TaskStep> {
  metadata: Record<string, unknown>;
}

export interface AiRequestRow extends Stamped {
  task_id: string;
  project_id: string;
  type: AiRequestType;
  status: AiRequestStatus;
  priority: 'low' | 'normal' | 'high' | 'urgent';
  title: string;
  message: string;
  options: unknown;
  metadata: Record<string, unknown> | null;
  response: unknown;
  timeout_seconds: number | null;
}

export interface WorkRows {
  conversation: ConversationRow;
  message: Message;
  step: StepRow;
  artifact: ArtifactRow;
  job_run: JobRunRow;
  ai_task: AiTaskRow;
  ai_task_step: AiTaskStepRow;
  ai_request: AiRequestRow;
}
