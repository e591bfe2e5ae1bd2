import { startsByItself, toAutonomyLevel } from '@/common/tasks/plan-autonomy.pure';
import { isUndecided } from '@/common/tasks/task-vocabulary.pure';
import { isHalfPlanned } from '@/quarn/daemon/runs/half-plans';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { insist, readTask } from './plan-context';
import { carryOn } from './plan-dispatch';
import { taskRunnerContext } from './runner-context';

/**
 * Approves a plan that its manager has just filed, and starts it, where its owner has said so beforehand. They need not be
 * on its page any more.
 */
export async function startFiledPlan(
  daemon: DaemonParts,
  taskId: string,
  /** What the owner chose when they asked for the plan. */
  level: string,
  cwd: string,
): Promise<void> {
  const { upstream } = daemon;
  const { data: task } = await insist(() => readTask(upstream, taskId));
  if (!task?.conversationId || !isUndecided(task) || isHalfPlanned(task.id)) return;
  if (!startsByItself(toAutonomyLevel(level), task.subtasks.length)) return;
  // Once: later, it might undo what the owner has decided meanwhile.
  const approved = await upstream.call({
    path: upstreamPath('project-tasks', task.id, 'approval'),
    method: 'POST',
    body: { decision: 'approved' },
    changes: [{ kind: 'tasks', of: { taskId: task.id } }],
  });
  if (!approved.ok) return;
  const { projectId, conversationId } = task;
  const runner = await taskRunnerContext(upstream, projectId ?? '', insist);
  await carryOn(task.id, { daemon, projectId: projectId ?? '', conversationId, cwd, ...runner });
}
