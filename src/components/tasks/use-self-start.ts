'use client';

import { useEffect, useRef } from 'react';
import { toast } from 'sonner';
import type { TaskDetail } from '@/common/records/project-task';
import { type AutonomyLevel, startsByItself } from '@/common/tasks/plan-autonomy.pure';
import { isUndecided } from '@/common/tasks/task-vocabulary.pure';

/** Approves a filed plan where the owner has said so beforehand, once per plan. */
export function useSelfStart(
  task: TaskDetail | null,
  level: AutonomyLevel,
  filing: boolean,
  approve: () => Promise<unknown>,
): void {
  const latest = useRef(approve);
  // Renewed with each render, so the effect calls the newest `approve` without having to depend on
  // it.
  latest.current = approve;
  // The id of the task tried last. It is set before the call, so a failed approval isn't repeated
  // when `waits` turns false and true again for the same task; the toast leaves it to the owner.
  const tried = useRef<string | null>(null);
  const steps = task?.subtasks.length ?? 0;
  const isWhole = !filing && !task?.work.brokenOff;
  // Steps still being filed, or work that broke off, would mean approving half a plan.
  const waits = task !== null && isUndecided(task) && isWhole && startsByItself(level, steps);
  const taskId = task?.id;
  useEffect(() => {
    if (!waits || !taskId || tried.current === taskId) return;
    tried.current = taskId;
    latest.current().catch((failure: Error) => {
      toast.error('The plan didn’t start by itself. Approve it here.', { description: failure.message });
    });
  }, [waits, taskId]);
}
