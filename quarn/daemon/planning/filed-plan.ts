import { type AutonomyLevel, startsByItself, toAutonomyLevel } from '@/common/tasks/plan-autonomy.pure';
import { isUndecided } from '@/common/tasks/task-vocabulary.pure';
import { isHalfPlanned } from '@/quarn/daemon/runs/half-plans';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { emitTaskChanged } from '@/quarn/daemon/server/task-events';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { insist, readTask } from './plan-context';
import { carryOn } from './plan-dispatch';
import { taskRunnerContext } from './runner-context';
import { whileMovingOn } from './step-liveness';

/**
 * Approves a plan that its manager has just filed, and starts it, where its owner has said so beforehand. They need not be
 * on its page any more.
 */
export async function startFiledPlan(
  daemon: DaemonParts,
  taskId: string,
  /** What the owner chose when they asked for the plan. */
  choice: string,
  cwd: string,
): Promise<void> {
  const level = toAutonomyLevel(choice);
  if (level === 'approve') return;
  let isStarted = false;
  try {
    // Meanwhile it waits for nobody, and its owner isn't called to it.
    isStarted = await whileMovingOn({ parentTaskId: taskId }, () => start(daemon, taskId, level, cwd));
  } finally {
    if (!isStarted) emitTaskChanged({ taskId });
  }
}

async function start(
  daemon: DaemonParts,
  taskId: string,
  level: AutonomyLevel,
  cwd: string,
): Promise<boolean> {
  const { upstream } = daemon;
  const { data: task } = await insist(() => readTask(upstream, taskId));
  if (!task?.conversationId || !isUndecided(task) || isHalfPlanned(task.id)) return false;
  if (!startsByItself(level, task.subtasks.length)) return false;
  // Once: later, it might undo what the owner has decided meanwhile.
  const approved = await upstream.call({
    path: upstreamPath('project-tasks', task.id, 'approval'),
    method: 'POST',
    body: { decision: 'approved' },
    changes: [{ kind: 'tasks', of: { taskId: task.id } }],
  });
  if (!approved.ok) return false;
  const { projectId, conversationId } = task;
  const runner = await taskRunnerContext(upstream, projectId ?? '', insist);
  await carryOn(task.id, { daemon, projectId: projectId ?? '', conversationId, cwd, ...runner });
  return true;
}
