import type { TaskChangedEvent } from '@/common/channels/quarn';
import { textOf } from '@/common/daemon/json.pure';
import { ProjectTask } from '@/common/records/project-task';
import { readAs } from '@/common/records/schema';
import { byCloudClock, findArrived } from '@/quarn/daemon/cloud/arrival.pure';
import type { UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import { settlePlan } from '@/quarn/daemon/planning/project-task-runner';
import { notePlanning } from '@/quarn/daemon/runs/active-runs';
import { ownProject } from '@/quarn/daemon/server/record-scope';
import { sentFields, upstreamPath } from '@/quarn/daemon/server/relay';
import { relayUpstream } from '@/quarn/daemon/server/respond';
import { emitTaskChanged } from '@/quarn/daemon/server/task-events';
import type { Call } from '@/quarn/daemon/server/types';

/** What the routes of tasks and of their steps have in common. */

/** The project meant by a list that names none: a shell's own, for a page the one that is open. */
export const meantProject = (call: Call): string | undefined =>
  ownProject(call) ?? (call.internal ? call.daemon.openProject.getActiveScope().projectId : undefined);

/** Who is to be told about a change: by the row the cloud answered, else by what was asked for. */
export function taskMutationEvent(
  addressedId: string | undefined,
  row: unknown,
  projectId: string | undefined,
): TaskChangedEvent | null {
  const task = readAs(ProjectTask, row);
  const taskId = task?.id ?? addressedId;
  if (!taskId) return null;
  const parentTaskId = task?.parentTaskId;
  const project = task?.projectId ?? projectId;
  return { taskId, ...(parentTaskId && { parentTaskId }), ...(project && { projectId: project }) };
}

/** Where only the answer got lost, the task is there: whoever asked for it would make a second one. */
async function findNewTask(
  { upstream }: Call,
  body: Record<string, unknown>,
  since: number,
): Promise<UpstreamResult | undefined> {
  const title = textOf(body.title);
  if (!title) return undefined;
  const query = { project: textOf(body.projectId), parent: textOf(body.parentTaskId) };
  const answer = await upstream.call({ path: '/project-tasks', query });
  const data = answer.ok && findArrived(answer.data, { title }, { since: byCloudClock(since, answer) });
  return data ? { ok: true, status: 201, data } : undefined;
}

/** A change to the task or step that the path names, or a new one. */
export type TaskCall = Call & { readonly taskId?: string };

/**
 * Hands a change on to the cloud and tells the windows when it landed. Gives the request's body and the cloud's answer, or
 * nothing when the request was refused.
 */
export async function forwardChange(
  call: TaskCall,
  path = upstreamPath(...call.segments),
): Promise<{ body: Record<string, unknown>; answer: UpstreamResult } | undefined> {
  const { response, method, upstream, run, taskId } = call;
  const fields = await sentFields(call);
  const project = meantProject(call);
  // What is new belongs to the project the caller is in, not to the one this computer is linked to.
  const body = { ...(!taskId && project && { projectId: project }), ...fields };
  const sent = method === 'DELETE' ? undefined : body;
  const since = Date.now();
  const asked = await upstream.call({ path, method, body: sent, changes: [] });
  const isLost = !taskId && (asked.status === 502 || asked.status === 504);
  const answer = (isLost && (await findNewTask(call, body, since))) || asked;
  const event = answer.ok && taskMutationEvent(taskId, answer.data, textOf(body.projectId) ?? project);
  if (event) {
    // One look at the task, and it would seem to wait for its owner, half written.
    notePlanning(run?.id, event.parentTaskId ?? event.taskId);
    emitTaskChanged(event);
    // A step that is new, or back in the queue, is to be done.
    const isWanted = method === 'POST' && readAs(ProjectTask, answer.data)?.status === 'todo';
    const change = method === 'PATCH' ? 'edited' : isWanted ? 'extended' : undefined;
    if (event.parentTaskId) settlePlan(call.daemon, event.parentTaskId, change);
  }
  relayUpstream(response, answer);
  return { body, answer };
}
