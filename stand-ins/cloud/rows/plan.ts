import type { TaskAttachment, TaskTarget } from '@/common/records/project-task';
import type { Stamped } from './account';
import type { Mention } from './work';

export type TaskStatus =
  'backlog' | 'todo' | 'working' | 'checking' | 'ready' | 'accepted' | 'archived' | 'failed';

/** As it was sent. */
export type StoredTarget = Partial<TaskTarget>;

/** A task, or with a parent a step of its plan. */
export interface ProjectTask extends Stamped {
  key: string;
  project_id: string;
  parent_task_id: string | null;
  conversation_id: string | null;
  channel_id: string | null;
  goal_id: string | null;
  phase: string | null;
  title: string;
  summary: string | null;
  category: string | null;
  priority: 'urgent' | 'high' | 'normal' | 'low';
  status: TaskStatus;
  approval_state: 'awaiting' | 'approved' | 'declined' | null;
  approved_at: string | null;
  approval_note: string | null;
  role: string | null;
  depends_on: string[] | null;
  scope_paths: string[] | null;
  estimate: string | null;
  labels: string[];
  targets: StoredTarget[];
  attachments: Partial<TaskAttachment>[];
  agent_type: string | null;
  agent_model: string | null;
  agent_effort: string | null;
  agent_override: string | null;
  agent_model_override: string | null;
  agent_effort_override: string | null;
  result_summary: string | null;
  created_by_kind: 'owner' | 'agent' | 'system';
  stopped_at: string | null;
  started_at: string | null;
  ended_at: string | null;
  accepted_at: string | null;
}

export interface Attempt extends Stamped {
  subtask_id: string;
  attempt: number;
  status: 'running' | 'passed' | 'failed' | 'changes_requested' | 'interrupted';
  agent_type: string | null;
  agent_model: string | null;
  agent_effort: string | null;
  conversation_id: string | null;
  device_id: string | null;
  result_summary: string | null;
  reason: string | null;
  started_at: string;
  ended_at: string | null;
}

export interface Criterion {
  id: string;
  text: string;
  met: boolean | null;
  note: string | null;
  checkedAt: string | null;
}

export interface Goal extends Stamped {
  project_id: string;
  channel_id: string | null;
  title: string;
  outcome: string | null;
  status: 'proposed' | 'agreed' | 'working' | 'delivered' | 'abandoned';
  /** Set by hand; otherwise the current phase follows from the work. */
  chosen_phase: string | null;
  phases: { name: string; criteria: Criterion[] }[];
}

export interface Channel extends Stamped {
  project_id: string;
  name: string;
  description: string | null;
  is_default: boolean;
}

export interface ChannelMessage extends Stamped {
  channel_id: string;
  seq: number;
  author_kind: 'user' | 'agent';
  user_id: string | null;
  agent_role: string | null;
  agent_type: string | null;
  agent_model: string | null;
  content: string;
  mentions: Mention[];
  ask_replies: { sourceMessageId: string; askId: string; text: string }[];
  pinned_at: string | null;
}

export interface MessageAttachment extends Stamped {
  resource_type: 'task';
  resource_id: string;
}

export interface PlanRows {
  project_task: ProjectTask;
  attempt: Attempt;
  goal: Goal;
  channel: Channel;
  channel_message: ChannelMessage;
  message_attachment: MessageAttachment;
}
