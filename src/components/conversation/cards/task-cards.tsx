'use client';

import type { ConversationStep } from '@/common/records/conversation';
import { AI_TASK_REF, isSettledStep } from '@/common/steps/conversation-records';
import { useTaskSteps } from '@/src/components/conversation/use-ai-task';
import { cardOf, GenUIRenderer, isWaitingCard } from './genui-renderer';

/** Agents of the cloud work in tasks of their own. A conversation shows the cards of those that its steps refer to. */
export function AiTaskCards({ steps }: { steps: readonly ConversationStep[] }) {
  // Keyed by task id, so a task that several steps refer to is shown once. The last of those steps
  // decides whether it counts as live.
  const live = new Map<string, boolean>();
  for (const step of steps) {
    if (step.ref_type === AI_TASK_REF && step.ref_id) live.set(step.ref_id, !isSettledStep(step));
  }
  return [...live].map(([taskId, works]) => <TaskCards key={taskId} taskId={taskId} live={works} />);
}

function TaskCards({ taskId, live }: { taskId: string; live: boolean }) {
  // The condition also holds for a settled task as long as one of its cards waits for an answer.
  const { data, reload } = useTaskSteps(taskId, (steps) => live || (steps ?? []).some(isWaitingCard));
  const cards = (data ?? []).filter((step) => cardOf(step));
  // Without cards the wrapper is left out too, and with it its top margin.
  if (cards.length === 0) return null;
  return (
    <div className="mt-3 space-y-2">
      {cards.map((step) => (
        <GenUIRenderer key={step.id} step={step} taskId={taskId} onActionComplete={reload} />
      ))}
    </div>
  );
}
