import { textOf } from '@/common/daemon/json.pure';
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

/** What the clock writes down with a task: the scheduled job whose turn it was. */
export const runOfJob = (jobId: string) => ({ cron_job_id: jobId });
export const jobOf = ({ metadata }: Pick<AiAgentTask, 'metadata'>) => textOf(metadata?.cron_job_id);

/** Of each scheduled job only its latest run: the others are kept with the job. The newest tasks come first. */
export function withLatestRuns<T extends { job?: string }>(tasks: readonly T[]): T[] {
  const seen = new Set<string>();
  return tasks.filter(({ job }) => {
    if (!job) return true;
    const isLatest = !seen.has(job);
    seen.add(job);
    return isLatest;
  });
}

/** A task's name; until it has one, the first line of what was asked. */
export function taskTitle({ name, task }: Pick<AiAgentTask, 'name' | 'task'>): string {
  const [line = ''] = wordsOfPrompt(task).split('\n', 1);
  return name || line.trim() || 'Untitled task';
}
