import type { AiAgentTask } from '@/common/records/ai-agent-task';

/** An AI task with what was asked for afterwards is one thread, and stands where the whole of it stands. */
type Status = AiAgentTask['status'];

const LIVE: readonly Status[] = ['in_progress', 'waiting_human'];
export const isLive = ({ status }: { status: Status }): boolean => LIVE.includes(status);

/** Of the first task and what followed on it, the latest last. */
export function threadStatus(
  { status }: { status: Status },
  followUps: readonly { status: Status }[],
  /** An agent has ended with a question. */
  asks = false,
): Status {
  if (status === 'failed' || status === 'waiting_human') return status;
  if ([{ status }, ...followUps].some(isLive)) return 'in_progress';
  // What was asked last didn't get its answer, however well the rest went.
  if (followUps.at(-1)?.status === 'failed') return 'failed';
  return asks ? 'waiting_human' : status;
}

/** First tasks for a list, each with the status of its thread. `followUps`: the latest first. */
export function asThreads(tasks: readonly AiAgentTask[], followUps: readonly AiAgentTask[]): AiAgentTask[] {
  const ordered = followUps.toReversed();
  return tasks.map((task) => {
    const own = ordered.filter(({ primary_task_id }) => primary_task_id === task.id);
    return { ...task, status: threadStatus(task, own) };
  });
}
