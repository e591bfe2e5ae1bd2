import { once } from 'node:events';
import { HOSTED_PARTS, HOSTED_RECORDS } from '@/common/agents/hosted-parts';
import { linesFor } from '@/common/daemon/routes/line';
import { recordCreditRefusal } from '@/quarn/daemon/runs/credit-refusal';
import { ownProject } from '@/quarn/daemon/server/record-scope';
import { pickQuery, relayed, sentFields, upstreamPath } from '@/quarn/daemon/server/relay';
import { relayUpstream, sendError, untilGone } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Answer, Call } from '@/quarn/daemon/server/types';

const ACTIONS = ['publish', 'rollback', 'duplicate'] as const;

/**
 * The account's hosted agents. Only what is listed here is passed on, and each call is made for exactly one project,
 * whichever other its query or body may name. Only its owner takes an agent away.
 */
export const agentCloudRoutes = routes({
  'GET /agent-cloud/catalog/:name': relayed(),
  'GET /agent-cloud/channels': relayed(),

  'GET /agent-cloud/access': pinned(),
  'GET /agent-cloud/approvals': pinned(),
  'GET /agent-cloud/artifacts': pinned(),
  'GET /agent-cloud/usage': pinned('group_by', 'from'),
  'GET /agent-cloud/runs': pinned('limit'),
  'GET /agent-cloud/runs/:runId': pinned(),
  'GET /agent-cloud/runs/:runId/artifacts': pinned(),
  'GET /agent-cloud/runs/:runId/events': relayEvents,

  'GET /agent-cloud': pinned(),
  'POST /agent-cloud': pinned(),
  'GET /agent-cloud/:agentId': pinned(),
  'PATCH /agent-cloud/:agentId': pinned(),
  'POST /agent-cloud/:agentId/runs': startRun,
  // Agents start none but these.
  'POST /agent-cloud/:agentId/test-runs': startRun,
  'GET /agent-cloud/:agentId/triggers/:triggerId/setup': pinned(),

  ...linesFor('GET /agent-cloud/:agentId/', [...HOSTED_PARTS, ...HOSTED_RECORDS], '', pinned()),
  ...linesFor('POST /agent-cloud/:agentId/', [...HOSTED_PARTS, ...ACTIONS], '', pinned()),
  ...linesFor('PATCH /agent-cloud/:agentId/', HOSTED_PARTS, '/:itemId', pinned()),
  ...linesFor('DELETE /agent-cloud/:agentId/', HOSTED_PARTS, '/:itemId', pinned()),
});

/** The cloud answers it, for one project. The named parameters of the query go along. */
function pinned(...names: string[]): Answer {
  return async (call) => {
    const made = await callForProject(call, names);
    if (made) relayUpstream(call.response, made.result);
  };
}

async function startRun(call: Call): Promise<void> {
  const made = await callForProject(call);
  if (!made) return;
  recordCreditRefusal(call.daemon.outbox, call.run?.id, made.project_id, made.result);
  relayUpstream(call.response, made.result);
}

/** When it gives nothing, the request has been answered. */
async function callForProject(call: Call, names: readonly string[] = []) {
  const { method, segments, upstream, query } = call;
  const sendsBody = method === 'POST' || method === 'PATCH';
  const body = sendsBody ? await sentFields(call) : {};
  const project_id = pinProject(call, query.get('project_id') || body.project_id);
  if (!project_id) return undefined;
  const sent = sendsBody
    ? { body: { ...body, project_id } }
    : { query: { project_id, ...(names.length > 0 && pickQuery(query, ...names)) } };
  return {
    project_id,
    result: await upstream.call({ path: upstreamPath(...segments), method, changes: [], ...sent }),
  };
}

/**
 * The project a call is made for: the one the caller works in, else the one it asks for. To ask for another one is
 * refused, not corrected: it would act on one project and believe it acts on the other.
 */
function pinProject(call: Call, asked: unknown): string | undefined {
  const { response } = call;
  const own = ownProject(call);
  const requested = typeof asked === 'string' && asked !== '' ? asked : undefined;
  if (own && requested && requested !== own) {
    const message = `You are working on project ${own}, and this asks for ${requested}. Do it from that project's folder.`;
    sendError(response, 'out_of_scope', message, 403, { scopeProjectId: own, requested: [requested] });
    return undefined;
  }
  const pinned = own ?? requested;
  if (!pinned) sendError(response, 'no_project', 'Which project? Name it with `project_id`.');
  return pinned;
}

/** Hands a run's events on as they come, no faster than they are read, and for no longer than somebody reads them. */
async function relayEvents({ response, upstream, query, runId }: Call<'runId'>): Promise<void> {
  const gone = untilGone(response);
  const events = await upstream.stream(`/v1${upstreamPath('runs', runId, 'events')}`, {
    query: pickQuery(query, 'after_seq'),
    signal: gone,
  });
  if (!events.ok) return sendError(response, 'upstream_error', events.message, events.status);
  response.writeHead(200, {
    'content-type': 'text/event-stream',
    'cache-control': 'no-cache, no-transform',
    connection: 'keep-alive',
    // Keeps a proxy in between from saving the events up.
    'x-accel-buffering': 'no',
  });
  response.flushHeaders();
  try {
    for await (const block of events.body) {
      if (!response.write(block)) await once(response, 'drain', { signal: gone });
    }
  } catch {
    // The run's end, a lost connection and a reader who left look alike from here.
  }
  response.end();
}
