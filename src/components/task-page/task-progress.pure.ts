import type { ConversationMessage } from '@/common/records/conversation';
import type { TaskWork } from '@/common/records/task-work';
import { addresseeOf, isFromUser } from '@/common/steps/talk.pure';
import type { ThreadSubtask } from '@/src/components/conversation/thread/types';
import type { StepTry } from '@/src/components/tasks/delivery-evidence.pure';

/** When the last attempt at a step began, and who had failed before. */
export function lastTry(attempts: readonly StepTry[] = []): Pick<ThreadSubtask, 'resumedAt' | 'failedOn'> {
  const [before, last] = attempts.length > 1 ? attempts.slice(-2) : [undefined, attempts[0]];
  const hasFailed = before?.status === 'failed' || before?.status === 'interrupted';
  return { resumedAt: last?.started_at, ...(hasFailed && { failedOn: before.agent_type ?? null }) };
}

/** An answer that was just asked for here is known before the daemon tells of it. */
export function withTalk(
  work: TaskWork,
  running: boolean,
  messages: readonly ConversationMessage[],
): TaskWork {
  if (!running || work.workers.some(({ stepId }) => stepId === null)) return work;
  const { role, identity } = addresseeOf(messages.findLast(isFromUser) ?? null);
  const worker = { stepId: null, role: role ?? identity?.name ?? null, agentType: null, here: true };
  return {
    ...work,
    workers: [...work.workers, worker],
    questions: work.questions.filter((stepId) => stepId !== null),
    brokenOff: false,
  };
}
