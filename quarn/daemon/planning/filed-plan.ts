import { type AutonomyLevel, startsByItself, toAutonomyLevel } from '@/common/tasks/plan-autonomy.pure';
import { isUndecided } from '@/common/tasks/task-vocabulary.pure';
import { isHalfPlanned } from '@/quarn/daemon/runs/half-plans';
import type { TurnEnd } from '@/quarn/daemon/runs/turn-options';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { emitTaskChanged } from '@/quarn/daemon/server/task-events';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { insist, readTask } from './plan-context';
import { carryOn } from './plan-dispatch';
import { taskRunnerContext } from './runner-context';
import { whileMovingOn } from './step-liveness';

/**
 * Approves the plans that the manager has filed in a turn, and starts them, where their owner has said so beforehand. They
 * need not be on the page any more. A plan that waited before is theirs to decide on, whatever the manager says about it.
 */
export async function startFiledPlans(
  daemon: DaemonParts,
  { outcome, filed = [] }: TurnEnd,
  /** What the owner chose when they asked for it. */
  choice: string | undefined,
  cwd: string,
): Promise<void> {
  const level = toAutonomyLevel(choice);
  if (outcome !== 'completed' || level === 'approve') return;
  await Promise.all(filed.map((taskId) => startFiledPlan(daemon, taskId, level, cwd)));
}

async function startFiledPlan(
  daemon: DaemonParts,
  taskId: string,
  level: AutonomyLevel,
  cwd: string,
): Promise<void> {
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
