import type { TaskChangedEvent } from '@/common/channels/quarn';
import { textOf } from '@/common/daemon/json.pure';
import { ProjectTask } from '@/common/records/project-task';
import { readAs } from '@/common/records/schema';
import { createOnce } from '@/quarn/daemon/cloud/create-once';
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

/** Where a new task stands. */
const lookFor = ({ title, projectId, parentTaskId }: Record<string, unknown>) => ({
  query: { project: textOf(projectId), parent: textOf(parentTaskId) },
  shown: { title },
});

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
  const body: Record<string, unknown> = { ...(!taskId && project && { projectId: project }), ...fields };
  const sent = method === 'DELETE' ? undefined : body;
  const isNew = !taskId && textOf(body.title) !== undefined;
  const request = { path, method, body: sent, changes: [] };
  const answer = await (isNew ? createOnce(upstream, request, lookFor(body)) : upstream.call(request));
  const event = answer.ok && taskMutationEvent(taskId, answer.data, textOf(body.projectId) ?? project);
  if (event) {
    // One look at the task, and it would seem to wait for its owner, half written.
    notePlanning(run?.id, event.parentTaskId ?? event.taskId, isNew && event.parentTaskId !== undefined);
    emitTaskChanged(event);
    // A step that is new, or back in the queue, is to be done.
    const isWanted = method === 'POST' && readAs(ProjectTask, answer.data)?.status === 'todo';
    const change = method === 'PATCH' ? 'edited' : isWanted ? 'extended' : undefined;
    if (event.parentTaskId) settlePlan(call.daemon, event.parentTaskId, change);
  }
  relayUpstream(response, answer);
  return { body, answer };
}
