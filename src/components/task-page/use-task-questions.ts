'use client';

import { type RefObject, useMemo } from 'react';
import type { TaskDetail } from '@/common/records/project-task';
import { openAsks } from '@/common/steps/talk.pure';
import { primaryApp } from '@/common/tasks/project-task';
import { isClosed } from '@/common/tasks/task-status.pure';
import { answerTo } from '@/src/components/composer/send-target.pure';
import { useAsks } from '@/src/components/conversation/questions/use-asks';
import { showQuestion } from '@/src/components/conversation/thread/show-question';
import { stepAsks } from '@/src/components/conversation/thread/turns.pure';
import type { TaskThreadHandle } from '@/src/components/conversation/thread/types';
import type { useTeammates } from '@/src/components/tasks/use-teammates';
import type { TaskConversation } from './use-task-conversation';
import type { TaskProgress } from './use-task-progress';

/** What a task's team wants to know: the questions that agents wait with, and those that stand in what they wrote. */
export function useTaskQuestions({
  projectId,
  task,
  talk,
  progress: { live, subtasks, activeIds },
  teammates,
  thread,
}: {
  projectId: string;
  task: TaskDetail | null;
  talk: TaskConversation;
  progress: TaskProgress;
  teammates: ReturnType<typeof useTeammates>;
  thread: RefObject<TaskThreadHandle | null>;
}) {
  const { messages } = talk;
  const asks = useAsks({
    place: task?.conversationId ? { conversationId: task.conversationId } : null,
    live,
    steps: talk.steps,
    projectId,
    appId: task && primaryApp(task.targets)?.appId,
    onSend: (text, replies) => {
      const asked = messages.find(({ id }) => id === replies[0]?.sourceMessageId);
      const ids = replies.map(({ askId }) => askId);
      return talk.send({ text, ...answerTo(asked?.agent_role, teammates, ids) });
    },
  });
  const inTalk = useMemo(() => openAsks(messages), [messages]);
  // Whoever works on a step can't be answered there yet; the others can, while the plan goes on.
  const inSteps = useMemo(
    () => stepAsks(messages, subtasks).filter((ask) => ask.live && !activeIds.has(ask.turnId)),
    [messages, subtasks, activeIds],
  );
  const isOver = isClosed(task?.status);
  const written = [...(talk.running ? [] : inTalk), ...(isOver ? [] : inSteps)];
  return {
    ...asks,
    /** All that are still to be answered. */
    open: [...written.map(({ ask }) => ask), ...asks.pendingAsks],
    show: () => showQuestion(thread, messages, written[0]),
  };
}
