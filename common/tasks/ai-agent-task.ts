import { wordsOfPrompt } from '@/common/mentions/context-block.pure';

/** What kind of work an AI task is; picks the agent's picture, icon and colour. */
export const AiAgentTaskCategory = {
  AUTO: 'auto',
  GENERAL: 'general',
  PRESENTATION: 'presentation',
  DATA_ANALYSIS: 'data-analysis',
  OPERATIONS: 'operations',
  GRAPHIC_DESIGN: 'graphic-design',
  AUDIO: 'audio',
  VIDEO: 'video',
  COMPUTER: 'computer',
  SOFTWARE_ENGINEERING: 'software-engineering',
} as const;
export type AiAgentTaskCategory = (typeof AiAgentTaskCategory)[keyof typeof AiAgentTaskCategory];

export type AiAgentTaskStatus =
  'pending' | 'in_progress' | 'waiting_human' | 'completed' | 'failed' | 'cancelled';

export const TASK_STATUS_LABEL: Record<AiAgentTaskStatus, string> = {
  pending: 'Queued',
  in_progress: 'Working',
  waiting_human: 'Waiting on you',
  completed: 'Done',
  failed: 'Failed',
  cancelled: 'Stopped',
};

export interface AiAgentTaskFile {
  url: string;
  description: string;
  name?: string;
}

/** A task of the account's cloud agents, or one that this computer works on for them. */
export interface AiAgentTask {
  id: string;
  project_id: string;
  user_id: string;
  name: string | null;
  task: string;
  task_input: string;
  status: AiAgentTaskStatus;
  category: string;
  provider: string | null;
  model: string | null;
  is_primary: boolean;
  primary_task_id: string | null;
  is_collab: boolean;
  directory: string | null;
  device_id: string | null;
  employee_ai_agent_id: string | null;
  /** Set on runs that a schedule or another trigger started. */
  trigger_id: string | null;
  workflow_execution_id: string | null;
  files: AiAgentTaskFile[];
  metadata: Record<string, unknown> | null;
  current_step: string | null;
  error_message: string | null;
  created_at: string;
  updated_at: string;
  ended_at: string | null;
}

/** A task's name; until it has one, the first line of what was asked. */
export function taskTitle({ name, task }: Pick<AiAgentTask, 'name' | 'task'>): string {
  const [line = ''] = wordsOfPrompt(task ?? '').split('\n', 1);
  return name || line.trim() || 'Untitled task';
}
