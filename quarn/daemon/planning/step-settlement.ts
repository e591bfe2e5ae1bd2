import { type ProjectTask, readProjectTask } from '@/common/tasks/project-task';
import { capabilityFor } from '@/quarn/daemon/context/role-capabilities';
import { isRunActive } from '@/quarn/daemon/runs/active-runs';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { emitTaskChanged } from '@/quarn/daemon/server/task-events';
import { type DispatchContext, getTask, insist, moveTask, say } from './plan-context';
import { FINISHED } from './step-order';
import { stepScope } from './step-scope';

/**
 * What becomes of a step's row when its run is over. The verdict belongs to that attempt alone: a row is read again before
 * it is written, and never written while another attempt lives or once the owner has decided.
 */

async function readAgain({ upstream }: DispatchContext, stepId: string): Promise<ProjectTask | undefined> {
  const path = upstreamPath('project-tasks', stepId);
  return readProjectTask((await insist(() => upstream.call({ path }))).data);
}

/** "Ready" says that the step no longer runs and that its result stands there to be looked at. */
export async function settleStep(
  stepId: string,
  context: DispatchContext,
  reply: string | undefined,
): Promise<void> {
  const { upstream, projectId } = context;
  if (isRunActive(stepId)) return;
  const step = await readAgain(context, stepId);
  // An agent that reported the step done itself has said it better.
  if (step?.status !== 'working') return;
  const resultSummary = reply?.trim();
  if (resultSummary && !step.resultSummary) {
    await upstream.call({
      path: upstreamPath('project-tasks', stepId),
      method: 'PATCH',
      body: { resultSummary },
    });
  }
  await insist(() => moveTask(upstream, stepId, 'ready'));
  emitTaskChanged({ taskId: stepId, parentTaskId: step.parentTaskId ?? undefined, projectId });
}

/**
 * A step that ran out must stop saying "working": its files would be kept from the others for ever. One that its agent
 * called ready is taken back too, because the end of the run knows better.
 */
export async function failStep(stepId: string, context: DispatchContext): Promise<void> {
  const { upstream, projectId } = context;
  if (isRunActive(stepId)) return;
  const step = await readAgain(context, stepId);
  if (step?.status !== 'working' && step?.status !== 'ready') return;
  const { ok, status } = await insist(() => moveTask(upstream, stepId, 'failed'));
  if (!ok) {
    const answer = status === 502 ? 'unreachable' : status;
    console.error(
      `[Brimlet Code] Step ${stepId} could not be marked as failed (${answer}). A 400 means that the backend is older than that status.`,
    );
    return;
  }
  emitTaskChanged({ taskId: stepId, parentTaskId: step.parentTaskId ?? undefined, projectId });
}

/** Checking steps whose finding was handed back: once each, so that two agents can't send work to and fro. */
const handedBack = new Set<string>();

/** A role that checks can't change the code, so what its checks found goes back to the step that wrote it. */
export async function handBack(
  checkingId: string,
  taskId: string,
  context: DispatchContext,
  finding: string,
): Promise<void> {
  const { upstream } = context;
  if (handedBack.has(checkingId)) return;
  const task = await getTask(upstream, taskId);
  const checking = task?.subtasks.find(({ id }) => id === checkingId);
  if (!task || !checking || handedBack.has(checkingId)) return;
  const folder = stepScope(checking, context).cwd;
  const candidates = task.subtasks.filter(
    (step) =>
      step.id !== checkingId &&
      FINISHED.has(step.status) &&
      ['project-write', 'scoped-write'].includes(capabilityFor(step.role).fs) &&
      stepScope(step, context).cwd === folder,
  );
  const target = candidates.findLast(({ id }) => checking.dependsOn.includes(id)) ?? candidates.at(-1);
  if (!target) return;
  handedBack.add(checkingId);
  const answer = await upstream.call<{ reopened?: unknown[] }>({
    path: upstreamPath('project-tasks', taskId, 'send-back'),
    method: 'POST',
    body: { note: `The checks did not pass after this step: ${finding}`, subtaskIds: [target.id] },
  });
  if (answer.ok && answer.data?.reopened?.length) {
    emitTaskChanged({ taskId: target.id, parentTaskId: taskId, projectId: context.projectId });
    await say(
      context,
      taskId,
      `The checks didn't pass, so I've asked ${target.title} to be looked at again — ${finding}`,
    );
  }
}
