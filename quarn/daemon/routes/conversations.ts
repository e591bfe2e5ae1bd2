import type { IncomingMessage, ServerResponse } from 'node:http';
import { isRecord, recordOf, textOf } from '@/common/daemon/json.pure';
import { AI_TASK_REF } from '@/common/steps/conversation-records';
import { resolvePmRunOn } from '@/quarn/daemon/context/agent-config.pure';
import { conversationHasActiveRun } from '@/quarn/daemon/runs/active-runs';
import { conversationCapture } from '@/quarn/daemon/runs/conversation-capture';
import { isOpenStatus } from '@/quarn/daemon/runs/run-sink';
import { readRunsElsewhere, runsElsewhere, type WorkingRun } from '@/quarn/daemon/runs/runs-elsewhere';
import { readFields } from '@/quarn/daemon/server/read-body';
import { pickQuery, refuseUnreadableBody, relay, upstreamPath } from '@/quarn/daemon/server/relay';
import { relayUpstream, sendData } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import type { UpstreamLike } from '@/quarn/daemon/server/upstream';
import { listCommands, runCommand, startTurn, stopTurn, turnStatus } from './conversation-turn';
import { ownProject, passScope, refuseAgent } from './record-scope';
import { teamOf } from './turn-team';

type Answer = (
  request: IncomingMessage,
  response: ServerResponse,
  context: RouteContext,
  conversationId: string,
) => true | Promise<true>;

/** The cloud answers it, with these parameters of the query. */
const relayed =
  (...names: string[]): Answer =>
  (request, response, context) =>
    relay(request, response, context, { query: names.length > 0 ? pickQuery(context.query, ...names) : {} });

/** What is said here counts as the owner's word, and starts an agent as freely as they like. */
const ownerOnly =
  (what: string, answer: Answer): Answer =>
  (request, response, context, id) =>
    context.internal ? answer(request, response, context, id) : refuseAgent(response, what);

/** What lies below one conversation, by method and path; "*" stands for an id. */
const ROUTES: Readonly<Record<string, Answer>> = {
  GET: relayed(),
  PATCH: relayed(),
  DELETE: relayed(),
  'GET messages': relayed('limit', 'before', 'after'),
  'POST messages': ownerOnly('write here', relayed()),
  'GET steps': answerSteps,
  'POST steps': relayed(),
  'GET steps/*': relayed(),
  'PATCH steps/*': relayed(),
  'GET interactions': relayed('status'),
  'POST interactions': relayed(),
  'PATCH interactions/*': ownerOnly('answer this question', relayed()),
  'GET artifacts': relayed('kind'),
  'POST artifacts': relayed(),
  'POST activate': activate,
  'GET agent-commands': (_, response, context) => listCommands(response, context),
  'POST agent-commands/run': ownerOnly('change the agent here', (request, response, _, id) =>
    runCommand(request, response, id),
  ),
  'GET turn': (_, response, __, id) => turnStatus(response, id),
  'POST turn': ownerOnly('write here', startTurn),
  'POST turn/stop': (_, response, __, id) => stopTurn(response, id),
};

/** Conversations are kept by the cloud; what an agent does in them happens here. */
export const handleConversations: RouteHandler = async (request, response, context) => {
  const { method, segments, upstream } = context;
  const [family, id, area, ...rest] = segments;
  if (family !== 'conversations') return false;
  if (!id) {
    if (method === 'GET') return listConversations(request, response, context);
    return method === 'POST' && openConversation(request, response, context);
  }
  const route =
    ROUTES[[method, [area, ...rest].filter(Boolean).join('/')].filter(Boolean).join(' ')] ??
    (rest.length === 1 ? ROUTES[`${method} ${area}/*`] : undefined);
  if (!route) return false;
  const conversation = () => upstream.call({ path: upstreamPath('conversations', id) });
  if (!(await passScope(response, context, conversation))) return true;
  return route(request, response, context, id);
};

function listConversations(
  request: IncomingMessage,
  response: ServerResponse,
  context: RouteContext,
): Promise<true> {
  const query = pickQuery(context.query, 'project', 'scope', 'webAppId', 'status', 'limit', 'offset');
  return relay(request, response, context, { query: { project: ownProject(context), ...query } });
}

/** A new conversation belongs to the manager's agent of the project's team, whatever the caller thought. */
async function openConversation(
  request: IncomingMessage,
  response: ServerResponse,
  context: RouteContext,
): Promise<true> {
  if (await refuseUnreadableBody(request, response)) return true;
  const body: Record<string, unknown> = { projectId: ownProject(context), ...(await readFields(request)) };
  const projectId = typeof body.projectId === 'string' ? body.projectId : undefined;
  const team = await teamOf(context.upstream, projectId);
  const agentType = resolvePmRunOn(team).agent ?? body.agentType;
  return relay(request, response, context, { body: { ...body, agentType } });
}

/** From now on, work that names no conversation shows up in this one. */
async function activate(
  request: IncomingMessage,
  response: ServerResponse,
  { upstream }: RouteContext,
  conversationId: string,
): Promise<true> {
  const named = textOf((await readFields(request)).projectId);
  const read = () => upstream.call({ path: upstreamPath('conversations', conversationId) });
  const projectId = named ?? textOf(recordOf((await read()).data).project_id);
  conversationCapture.setActive(conversationId, projectId);
  sendData(response, { activated: true, conversationId });
  return true;
}

async function answerSteps(
  _: IncomingMessage,
  response: ServerResponse,
  { upstream, query }: RouteContext,
  conversationId: string,
): Promise<true> {
  const path = upstreamPath('conversations', conversationId, 'steps');
  const answer = await upstream.call({ path, query: pickQuery(query, 'limit', 'before', 'after') });
  const rows = isRecord(answer.data) ? answer.data.data : undefined;
  if (Array.isArray(rows)) await settleOrphanSteps(upstream, conversationId, rows.filter(isRecord));
  relayUpstream(response, answer);
  return true;
}

/** Without their result these have not happened: a question has no answer, a check has proved nothing. */
const NOTHING_WITHOUT_RESULT: ReadonlySet<unknown> = new Set(['local_ask', 'verify']);

/**
 * A daemon that died in the middle of a run leaves steps that look alive for ever. The first reader afterwards closes
 * them, in the cloud and in `rows`. "Completed", because what got lost is the record of their result, not their work.
 */
async function settleOrphanSteps(
  upstream: UpstreamLike,
  conversationId: string,
  rows: readonly Record<string, unknown>[],
): Promise<void> {
  const open = rows.filter(
    // The cloud itself closes the steps of its agents.
    ({ id, status, ref_type }) =>
      typeof id === 'string' && isOpenStatus(String(status)) && ref_type !== AI_TASK_REF,
  );
  if (open.length === 0 || conversationHasActiveRun(conversationId)) return;
  const isIdle = async (runs: Promise<WorkingRun[]>) =>
    runs.then(
      (found) => !found.some((run) => run.conversationId === conversationId),
      () => false,
    );
  // Known for a while, or begun a moment ago: a step that is closed under its agent's hands stays so.
  if (!(await isIdle(runsElsewhere.get(upstream))) || !(await isIdle(readRunsElsewhere(upstream)))) return;
  for (const row of open) {
    const path = upstreamPath('conversations', conversationId, 'steps', row.id as string);
    const status = NOTHING_WITHOUT_RESULT.has(row.ref_type) ? 'cancelled' : 'completed';
    const settled = await upstream.call({ path, method: 'PATCH', body: { status } });
    if (settled.ok) row.status = status;
  }
}
