import type { AiAgentTask } from '@/common/tasks/ai-agent-task';

/** One step of an AI task. Cards carry what they show in `metadata`. */
export interface TaskStep {
  id: string;
  ai_agent_task_id: string;
  name: string;
  description: string | null;
  type: string;
  category: string | null;
  status: string;
  agent_id: string | null;
  results: unknown;
  errors: unknown;
  error_message: string | null;
  metadata: Record<string, unknown> | null;
  duration_ms: number | null;
  step_order: number;
  created_at: string;
  updated_at: string;
}

/** A file or address that an AI task made. */
export interface TaskArtifact {
  id: string;
  ai_agent_task_id: string;
  name: string;
  url: string;
  type: string;
  kind: string;
  file_hosted_type: 'external' | 'local';
  description: string | null;
  mime_type: string | null;
  file_size: number | null;
  size: number | null;
  metadata?: Record<string, unknown> | null;
  created_at: string;
  updated_at: string;
}

interface TaskEntry {
  task: AiAgentTask;
  artifacts: TaskArtifact[];
}

export interface TaskHistory {
  /** Also carries the task's own fields. */
  primary_task: TaskEntry & AiAgentTask;
  follow_up_tasks: TaskEntry[];
  total_tasks: number;
  total_artifacts: number;
}

export interface TaskHistoryWithSteps extends Omit<TaskHistory, 'follow_up_tasks'> {
  follow_up_tasks: (TaskEntry & { steps: TaskStep[] })[];
}
