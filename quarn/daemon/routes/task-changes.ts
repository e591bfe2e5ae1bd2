import type { IncomingMessage, ServerResponse } from 'node:http';
import type { TaskChangedEvent } from '@/common/channels/quarn';
import { isRecord, textOf } from '@/common/daemon/json.pure';
import { notePlanning } from '@/quarn/daemon/runs/active-runs';
import { getActiveScope } from '@/quarn/daemon/server/project-scope';
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody, upstreamPath } from '@/quarn/daemon/server/relay';
import { relayUpstream } from '@/quarn/daemon/server/respond';
import { emitTaskChanged } from '@/quarn/daemon/server/task-events';
import type { RouteContext } from '@/quarn/daemon/server/types';
import type { UpstreamResult } from '@/quarn/daemon/server/upstream';
import { ownProject } from './record-scope';

/** What the routes of tasks and of their steps have in common. */

/** Reads the task or step, to find out whose it is. */
export const taskIn =
  ({ upstream }: RouteContext, id: string) =>
  () =>
    upstream.call({ path: upstreamPath('project-tasks', id) });

/** The project meant by a list that names none: a shell's own, for a page the one that is open. */
export const meantProject = (context: RouteContext): string | undefined =>
  ownProject(context) ?? (context.internal ? getActiveScope().projectId : undefined);

/** Who is to be told about a change: by the row the cloud answered, else by what was asked for. */
export function taskMutationEvent(
  addressedId: string | undefined,
  row: unknown,
  projectId: string | undefined,
): TaskChangedEvent | null {
  const fields = isRecord(row) ? row : {};
  const taskId = textOf(fields.id) ?? addressedId;
  if (!taskId) return null;
  const parentTaskId = parentIn(fields);
  const project = textOf(fields.project_id) ?? projectId;
  return { taskId, ...(parentTaskId && { parentTaskId }), ...(project && { projectId: project }) };
}

export const parentIn = (row: Record<string, unknown>) =>
  textOf(row.parent_task_id) ?? textOf(row.task_id) ?? textOf(row.taskId);

/**
 * Hands a change on to the cloud and tells the windows when it landed. Gives the request's body and the cloud's answer, or
 * nothing when the request was refused.
 */
export async function forwardChange(
  request: IncomingMessage,
  response: ServerResponse,
  context: RouteContext,
  id: string | undefined,
  path = upstreamPath(...context.segments),
): Promise<{ body: Record<string, unknown>; answer: UpstreamResult } | undefined> {
  const { method, upstream } = context;
  if (await refuseUnreadableBody(context)) return undefined;
  const project = meantProject(context);
  // What is new belongs to the project the caller is in, not to the one this computer is linked to.
  const body = { ...(!id && project && { projectId: project }), ...(await readFields(request)) };
  const sent = method === 'DELETE' ? undefined : body;
  const answer = await upstream.call({ path, method, body: sent });
  const event = answer.ok && taskMutationEvent(id, answer.data, textOf(body.projectId) ?? project);
  if (event) {
    // One look at the task, and it would seem to wait for its owner, half written.
    notePlanning(context.run?.id, event.parentTaskId ?? event.taskId);
    emitTaskChanged(event);
  }
  relayUpstream(response, answer);
  return { body, answer };
}
