'use client';

import { useMemo } from 'react';
import type { ProjectTask, TaskDetail } from '@/common/records/project-task';
import { NO_WORK } from '@/common/records/task-work';
import { isUndecided } from '@/common/tasks/task-vocabulary.pure';
import { isBeingPlanned } from '@/common/tasks/task-work';
import { planIsOverUnannounced } from '@/src/components/conversation/thread/manager-rules.pure';
import { useTaskAttempts } from '@/src/components/tasks/use-task-records';
import { lastTry, withTalk } from './task-progress.pure';
import type { TaskConversation } from './use-task-conversation';

const NO_SUBTASKS: readonly ProjectTask[] = [];

export type TaskProgress = ReturnType<typeof useTaskProgress>;

/** How far a task is: its steps, who works on which of them, and whether it is finished. */
export function useTaskProgress(
  taskId: string,
  task: TaskDetail | null,
  { running, messages }: TaskConversation,
) {
  const planned = task?.subtasks ?? NO_SUBTASKS;
  const attempts = useTaskAttempts(taskId);
  const subtasks = useMemo(
    () => planned.map((step) => ({ ...step, ...lastTry(attempts.get(step.id)) })),
    [planned, attempts],
  );
  const work = useMemo(
    () => withTalk(task?.work ?? NO_WORK, running, messages),
    [task?.work, running, messages],
  );
  const live = work.workers.length > 0;
  const over = live ? null : planIsOverUnannounced(task?.status, planned, running);
  const proposed = task !== null && isUndecided(task) && planned.length > 0;
  const activeSteps = useMemo(() => work.workers.flatMap(({ stepId }) => stepId ?? []), [work]);
  return {
    subtasks,
    work,
    /** Somebody works on it. */
    live,
    /** Its plan is being made. */
    filing: isBeingPlanned(work),
    /** Its owner has to decide on a plan. */
    proposed,
    finished: !proposed && (task?.status === 'ready' || over?.failed === 0),
    /** The ids of the steps that are worked on. */
    activeSteps,
    activeIds: useMemo(() => new Set(activeSteps), [activeSteps]),
  };
}
