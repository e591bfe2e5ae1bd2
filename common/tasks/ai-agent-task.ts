import { wordsOfPrompt } from '@/common/mentions/context-block.pure';
import type { AiAgentTask } from '@/common/records/ai-agent-task';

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

export const TASK_STATUS_LABEL: Record<AiAgentTask['status'], string> = {
  pending: 'Queued',
  in_progress: 'Working',
  waiting_human: 'Waiting on you',
  completed: 'Done',
  failed: 'Failed',
  cancelled: 'Stopped',
};

/** A task's name; until it has one, the first line of what was asked. */
export function taskTitle({ name, task }: Pick<AiAgentTask, 'name' | 'task'>): string {
  const [line = ''] = wordsOfPrompt(task).split('\n', 1);
  return name || line.trim() || 'Untitled task';
}
