import type { ServerResponse } from 'node:http';
import { isRecord } from '@/common/daemon/json.pure';
import { pickQuery, relay, upstreamPath } from '@/quarn/daemon/server/relay';
import { relayUpstream, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import { passScope } from './record-scope';
import { forwardChange, meantProject, taskIn } from './task-changes';

/** Where the cloud answers a request, after `/project-subtasks`, and what of the query goes along; ":" stands for the id. */
const RELAYED: Readonly<Record<string, readonly [path: string, ...query: string[]]>> = {
  'GET project-subtasks runs': ['/:/runs', 'runId'],
  'GET project-subtasks artifacts': ['/:/artifacts', 'runId'],
  'POST project-subtasks reopen': ['/:/reopen'],
  'GET project-tasks artifacts': ['/tasks/:/artifacts', 'scope'],
  'GET project-tasks runs': ['/tasks/:/runs'],
  'GET project-tasks activity': ['/tasks/:/activity', 'limit', 'afterSeq'],
  'POST project-tasks send-back': ['/tasks/:/send-back'],
};

/**
 * What agents did on the steps of a plan and what they made there, in each of their attempts, and the owner's way to send
 * work back. The cloud keeps all of it; a parameter that the caller left out is never filled in.
 */
export const handleSubtaskTrace: RouteHandler = async (request, response, context) => {
  const { method, segments, query } = context;
  const [family, id, area] = segments;
  if (method === 'GET' && family === 'project-artifacts' && !id) {
    const path = '/project-subtasks/project/artifacts';
    return relay(request, response, context, {
      path,
      query: { project: meantProject(context), ...pickQuery(query, 'project', 'limit') },
    });
  }
  if (!family || !id || !area) return false;
  if (family === 'project-subtask-runs') {
    if (method !== 'GET' || (area !== 'steps' && area !== 'artifacts')) return false;
    return answerRun(response, context, id, area);
  }
  if (family === 'project-subtask-artifacts') {
    if (method !== 'PATCH' || area !== 'promotion') return false;
    if (!context.internal) {
      const message =
        'What a task hands over is chosen in Brimlet. Add `--promote` when you record a result.';
      sendError(response, 'out_of_scope', message, 403);
      return true;
    }
    const path = `/project-subtasks${upstreamPath('artifacts', id, 'promotion')}`;
    return relay(request, response, context, { path });
  }
  const route = RELAYED[`${method} ${family} ${area}`];
  if (!route) return false;
  if (!(await passScope(response, context, taskIn(context, id)))) return true;
  const [pattern, ...names] = route;
  const path = `/project-subtasks${pattern.replace(':', encodeURIComponent(id))}`;
  if (method === 'POST') {
    await forwardChange(request, response, context, id, path);
    return true;
  }
  return relay(request, response, context, {
    path,
    query: names.length > 0 ? pickQuery(query, ...names) : {},
  });
};

/** One attempt, by its own id. Whose it is, its records say. */
async function answerRun(
  response: ServerResponse,
  context: RouteContext,
  runId: string,
  area: string,
): Promise<true> {
  const path = `/project-subtasks${upstreamPath('runs', runId, area)}`;
  const answer = await context.upstream.call({ path });
  const [first] = Array.isArray(answer.data) ? answer.data : [];
  const stepId = isRecord(first) && typeof first.subtask_id === 'string' ? first.subtask_id : undefined;
  if (stepId && !(await passScope(response, context, taskIn(context, stepId)))) return true;
  relayUpstream(response, answer);
  return true;
}
