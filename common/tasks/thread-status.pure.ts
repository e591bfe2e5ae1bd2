import type { AiAgentTask } from '@/common/records/ai-agent-task';

/** An AI task with what was asked for afterwards is one thread, and stands where the whole of it stands. */
type Status = AiAgentTask['status'];

/** What waits for its owner is told before what goes on. */
const LIVE: readonly Status[] = ['waiting_human', 'in_progress'];
export const isLive = ({ status }: { status: Status }): boolean => LIVE.includes(status);

/** Of the first task and what followed on it, the latest last: what was asked last tells how it stands. */
export function threadStatus(
  first: { status: Status },
  followUps: readonly { status: Status }[],
  /** An agent has ended with a question. */
  asks = false,
): Status {
  const all = [first, ...followUps];
  const live = LIVE.find((wanted) => all.some((request) => request.status === wanted));
  if (live) return live;
  // What its owner stopped says nothing of what was done before.
  const { status } = all.findLast((request) => request.status !== 'cancelled') ?? first;
  return asks && status !== 'failed' ? 'waiting_human' : status;
}

/** First tasks for a list, each with the status of its thread. `followUps`: the latest first. */
export function asThreads(tasks: readonly AiAgentTask[], followUps: readonly AiAgentTask[]): AiAgentTask[] {
  const ordered = followUps.toReversed();
  return tasks.map((task) => {
    const own = ordered.filter(({ primary_task_id }) => primary_task_id === task.id);
    return { ...task, status: threadStatus(task, own) };
  });
}
