import {
  anyRecord,
  anything,
  count,
  flag,
  id,
  listIn,
  number,
  optional,
  type Read,
  record,
  text,
  textOr,
  wordOf,
} from './schema';

const AiAgentTaskFile = record({ url: textOr(''), description: textOr(''), name: optional(text()) });

/** A task of the account's cloud agents, or one that this computer works on for them. */
export const AiAgentTask = record({
  id: id(),
  project_id: textOr(''),
  name: text(),
  task: textOr(''),
  status: wordOf('pending', 'in_progress', 'waiting_human', 'completed', 'failed', 'cancelled'),
  category: textOr('general'),
  provider: text(),
  model: text(),
  is_primary: flag(),
  primary_task_id: text(),
  is_collab: flag(),
  directory: text(),
  device_id: text(),
  employee_ai_agent_id: text(),
  /** Set on runs that a schedule or another trigger started. */
  trigger_id: text(),
  workflow_execution_id: text(),
  files: listIn(AiAgentTaskFile),
  metadata: anyRecord(),
  current_step: text(),
  error_message: text(),
  created_at: textOr(''),
  updated_at: textOr(''),
  ended_at: text(),
});

/** One step of an AI task. Cards carry what they show in `metadata`. */
export const TaskStep = record({
  id: id(),
  ai_agent_task_id: textOr(''),
  name: textOr(''),
  description: text(),
  type: textOr(''),
  category: text(),
  status: textOr('pending'),
  agent_id: text(),
  results: anything(),
  errors: anything(),
  error_message: text(),
  metadata: anyRecord(),
  duration_ms: number(),
  step_order: count(),
  created_at: textOr(''),
  updated_at: textOr(''),
});

/** A file or address that an AI task made. */
export const TaskArtifact = record({
  id: id(),
  ai_agent_task_id: textOr(''),
  name: textOr(''),
  url: textOr(''),
  type: textOr('other'),
  kind: textOr('other'),
  file_hosted_type: wordOf('external', 'local'),
  description: text(),
  mime_type: text(),
  file_size: number(),
  size: number(),
  metadata: optional(anyRecord()),
  created_at: textOr(''),
  updated_at: textOr(''),
});

const TaskEntry = record({ task: AiAgentTask, artifacts: listIn(TaskArtifact) });

/** The thread of a task: the first request, and what was asked afterwards. */
export const TaskHistory = record({ primary_task: TaskEntry, follow_up_tasks: listIn(TaskEntry) });

export type AiAgentTaskFile = Read<typeof AiAgentTaskFile>;
export type AiAgentTask = Read<typeof AiAgentTask>;
export type TaskStep = Read<typeof TaskStep>;
export type TaskArtifact = Read<typeof TaskArtifact>;
type TaskEntry = Read<typeof TaskEntry>;
export type TaskHistory = Read<typeof TaskHistory>;
export type TaskHistoryWithSteps = Omit<TaskHistory, 'follow_up_tasks'> & {
  /** `unread`: why its steps aren't there. */
  follow_up_tasks: (TaskEntry & { steps: TaskStep[]; unread?: string })[];
};
