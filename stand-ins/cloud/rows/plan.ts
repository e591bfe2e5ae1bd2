/*
 * Describes the rows behind a project's plan: tasks with their attempts, goals, channels and
 * messages. Most shapes are derived with `Kept` from the shared records, which turns field names
 * into snake case, and the fields written out here are added or narrowed. `PlanRows` at the end
 * links each shape to the kind name under which the store keeps it.
 */
import type {
  ChannelMessage as ChannelMessageRecord,
  Channel as ChannelRecord,
} from '@/common/records/channel';
import type { GoalCriterion, Goal as GoalRecord } from '@/common/records/goal';
import type { TaskAttachment, TaskRow, TaskTarget } from '@/common/records/project-task';
import type { Kept, Stamped } from './row';

export type StoredTaskStatus =
  'backlog' | 'todo' | 'working' | 'checking' | 'ready' | 'accepted' | 'archived' | 'failed';

/** As it was sent. */
export type StoredTarget = Partial<TaskTarget>;

/** What is worked out whenever a task is read, or kept as it was sent. */
type NotInTask = 'plannedRunner' | 'work' | 'subtaskTotal' | 'subtaskDone' | 'targets' | 'attachments';

/** A task, or with a parent a step of its plan. */
export interface ProjectTaskRow extends Kept<TaskRow, NotInTask> {
  /**
   * An interface may redeclare an inherited field only with a type that fits the inherited one.
   * `targets` and `attachments` are therefore left out of the record first, which frees their
   * names for the partial shapes below.
   */
  key: string;
  project_id: string;
  priority: 'urgent' | 'high' | 'normal' | 'low';
  status: StoredTaskStatus;
  approval_note: string | null;
  targets: StoredTarget[];
  attachments: Partial<TaskAttachment>[];
  created_by_kind: 'owner' | 'agent' | 'system';
}

export interface AttemptRow extends Stamped {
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

/**
 * With `Required`, code that reads a stored criterion needn't handle an omitted field.
 */
export type Criterion = Required<GoalCriterion>;

/**
 * The names left out are those of the record, in camel case, while the row's own fields are in
 * snake case.
 */
export interface GoalRow
  extends Kept<GoalRecord, 'currentPhase' | 'taskTotal' | 'taskDone' | 'progress' | 'projectName'> {
  project_id: string;
  status: 'proposed' | 'agreed' | 'working' | 'delivered' | 'abandoned';
  /** Set by hand; otherwise the current phase follows from the work. */
  chosen_phase: string | null;
  phases: { name: string; criteria: Criterion[] }[];
}

export interface ChannelRow extends Kept<ChannelRecord> {
  project_id: string;
}

/**
 * A message row carries no attachments; they have a kind of their own, `message_attachment`.
 */
export interface ChannelMessageRow extends Kept<ChannelMessageRecord, 'author' | 'attachments'> {
  channel_id: string;
}

export interface MessageAttachmentRow extends Stamped {
  resource_type: 'task';
  resource_id: string;
}

export interface PlanRows {
  project_task: ProjectTaskRow;
  attempt: AttemptRow;
  goal: GoalRow;
  channel: ChannelRow;
  channel_message: ChannelMessageRow;
  message_attachment: MessageAttachmentRow;
}
