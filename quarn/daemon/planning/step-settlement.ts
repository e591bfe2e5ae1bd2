import { changesFiles } from '@/common/agents/role-capabilities';
import { recordOf } from '@/common/daemon/json.pure';
import { ProjectTask } from '@/common/records/project-task';
import { readAs } from '@/common/records/schema';
import { isClosed } from '@/common/tasks/task-status.pure';
import type { LocalAppEntry } from '@/quarn/daemon/apps/app-workspace';
import { laneOfTask, lasting } from '@/quarn/daemon/cloud/lasting';
import { isRunActive } from '@/quarn/daemon/runs/active-runs';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { emitTaskChanged } from '@/quarn/daemon/server/task-events';
import { type DispatchContext, insist, moveTask, type PlanPlace, readTask, say } from './plan-context';
import { frees } from './step-order';
import { stepScope } from './step-scope';

/**
 * What becomes of a step's row when its run is over. The verdict belongs to that attempt alone: a row is read again before
 * it is written, and never written while another attempt lives or once the owner has decided.
 */

interface Verdict {
  id: string;
  /** Only a row that still reads so: an agent may have said it better. Absent: any that the owner hasn't decided about. */
  from?: string[];
  to: string;
  resultSummary?: string;
}

const endWork = lasting<Verdict>('end of work', async ({ id, from, to, resultSummary }, cloud) => {
  const path = upstreamPath('project-tasks', id);
  const answer = await cloud.call({ path });
  const row = readAs(ProjectTask, answer.data);
  if (!row || isRunActive(id) || !(from?.includes(row.status) ?? !isClosed(row.status))) return answer;
  if (resultSummary && !row.resultSummary) {
    // The move that follows tells of it.
    const kept = await cloud.call({ path, method: 'PATCH', body: { resultSummary }, changes: [] });
    if (!kept.ok) return kept;
  }
  return moveTask(cloud, id, to);
});

/** Resolves once the row says so, however long the cloud is away. */
export async function judge(
  { daemon, projectId }: Pick<PlanPlace, 'daemon' | 'projectId'>,
  verdict: Verdict,
  parentTaskId?: string,
): Promise<boolean> {
  const { ok } = await endWork(daemon.outbox, laneOfTask(verdict.id), verdict).taken;
  if (ok) emitTaskChanged({ taskId: verdict.id, ...(parentTaskId && { parentTaskId }), projectId });
  return ok;
}

/** "Ready" says that the step no longer runs and that its result stands there to be looked at. */
export async function settleStep(
  id: string,
  taskId: string,
  context: DispatchContext,
  reply: string | undefined,
): Promise<void> {
  await judge(context, { id, from: ['working'], to: 'ready', resultSummary: reply?.trim() }, taskId);
}

/**
 * A step that ran out must stop saying "working": its files would be kept from the others for ever. After a failed run, one
 * that its agent called ready is taken back, too: the end of the run knows better.
 */
export async function failStep(
  id: string,
  taskId: string,
  context: DispatchContext,
  from = ['working', 'ready'],
): Promise<void> {
  const isKept = await judge(context, { id, from, to: 'failed' }, taskId);
  if (!isKept)
    console.error(
      `[Brimlet Code] Step ${id} could not be marked as failed. The backend may be older than that status.`,
    );
}

interface Finding {
  taskId: string;
  stepId: string;
  note: string;
}

const sendBack = lasting<Finding>('work sent back', async ({ taskId, stepId, note }, cloud) => {
  const answer = await cloud.call({ path: upstreamPath('project-tasks', stepId) });
  // An earlier attempt has arrived, or somebody has taken the step up again.
  if (!frees(readAs(ProjectTask, answer.data)?.status)) return answer;
  const path = upstreamPath('project-tasks', taskId, 'send-back');
  return cloud.call({
    path,
    method: 'POST',
    body: { note, subtaskIds: [stepId] },
    changes: [{ kind: 'tasks', of: { taskId } }],
  });
});

/** Checking steps whose finding was handed back: once each, so that two agents can't send work to and fro. */
const handedBack = new Set<string>();

/** A role that checks can't change the code, so what its checks found goes back to the step that wrote it. */
export async function handBack(
  checkingId: string,
  taskId: string,
  context: DispatchContext,
  apps: readonly LocalAppEntry[],
  finding: string,
): Promise<void> {
  const { upstream, outbox } = context.daemon;
  if (handedBack.has(checkingId)) return;
  const { data: task } = await insist(() => readTask(upstream, taskId));
  const checking = task?.subtasks.find(({ id }) => id === checkingId);
  if (!task || isClosed(task.status) || !checking || handedBack.has(checkingId)) return;
  const folder = stepScope(checking, context, apps).cwd;
  const candidates = task.subtasks.filter(
    (step) =>
      step.id !== checkingId &&
      frees(step.status) &&
      changesFiles(step.role) &&
      stepScope(step, context, apps).cwd === folder,
  );
  const target = candidates.findLast(({ id }) => checking.dependsOn.includes(id)) ?? candidates.at(-1);
  if (!target) return;
  handedBack.add(checkingId);
  const note = `The checks did not pass after this step: ${finding}`;
  const { data } = await sendBack(outbox, laneOfTask(target.id), { taskId, stepId: target.id, note }).taken;
  const { reopened } = recordOf(data);
  if (Array.isArray(reopened) && reopened.length > 0) {
    emitTaskChanged({ taskId: target.id, parentTaskId: taskId, projectId: context.projectId });
    await say(
      context,
      taskId,
      `The checks didn't pass, so I've asked ${target.title} to be looked at again — ${finding}`,
    );
  }
}
