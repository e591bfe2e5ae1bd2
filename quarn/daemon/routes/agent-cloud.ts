import { once } from 'node:events';
import type { ServerResponse } from 'node:http';
import { recordCreditRefusal } from '@/quarn/daemon/runs/credit-refusal';
import { readFields } from '@/quarn/daemon/server/read-body';
import { pickQuery, refuseUnreadableBody, upstreamPath } from '@/quarn/daemon/server/relay';
import { relayUpstream, sendError, untilGone } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import { ownProject } from './record-scope';

/** What an owner sets up of a hosted agent. */
const CONFIGURABLE = new Set([
  'skills',
  'tools',
  'mcp-servers',
  'api-tools',
  'resources',
  'secrets',
  'subagents',
  'workflows',
  'triggers',
]);
const AGENT_READS = new Set(['versions', 'sandbox-templates', 'test-runs', 'artifacts', 'trigger-events']);
const AGENT_ACTIONS = new Set(['runs', 'publish', 'rollback', 'test-runs', 'duplicate']);

/** What a project has of hosted agents as a whole, with the parameters that go along. None is an agent's id. */
const PROJECT_READS = new Map<string, readonly string[]>([
  ['access', []],
  ['usage', ['group_by', 'from']],
  ['approvals', []],
  ['artifacts', []],
  ['runs', ['limit']],
]);
const CATALOGUES = new Set(['catalog', 'channels']);

/**
 * The account's hosted agents. Only what is listed here is passed on, and each call is made for exactly one project,
 * whichever other its query or body may name.
 */
export const handleAgentCloud: RouteHandler = async (request, response, context) => {
  const { method, segments, upstream, query } = context;
  const [family, ...parts] = segments;
  const call = family === 'agent-cloud' ? recognise(method, parts) : undefined;
  if (!call) return false;
  const path = upstreamPath(...segments);
  if (call.catalogue) {
    relayUpstream(response, await upstream.call({ path }));
    return true;
  }

  const sendsBody = method === 'POST' || method === 'PATCH';
  if (sendsBody && (await refuseUnreadableBody(request, response))) return true;
  const body = sendsBody ? await readFields(request) : undefined;
  const runId = parts[0] === 'runs' ? parts[1] : undefined;
  if (runId && !(await passRun(response, context, runId))) return true;
  if (call.events) return relayEvents(response, context, runId ?? '');

  const project_id = pinProject(response, context, query.get('project_id') || body?.project_id);
  if (!project_id) return true;
  const result = await upstream.call({
    path,
    method,
    ...(body
      ? { body: { ...body, project_id } }
      : { query: { project_id, ...(call.query?.length && pickQuery(query, ...call.query)) } }),
  });
  if (method === 'POST' && parts[1] === 'runs') recordCreditRefusal(context.run?.id, project_id, result);
  relayUpstream(response, result);
  return true;
};

interface Recognised {
  /** The same for everybody. */
  catalogue?: true;
  events?: true;
  query?: readonly string[];
}

function recognise(method: string, parts: readonly string[]): Recognised | undefined {
  const [first, second, third, fourth, fifth] = parts;
  const isGet = method === 'GET';
  if (first === undefined) return isGet || method === 'POST' ? {} : undefined;
  if (CATALOGUES.has(first)) {
    const isOne = first === 'catalog' ? parts.length === 2 : parts.length === 1;
    return isGet && isOne ? { catalogue: true } : undefined;
  }
  const projectRead = PROJECT_READS.get(first);
  if (projectRead) {
    if (!isGet) return undefined;
    if (second === undefined) return { query: projectRead };
    if (first !== 'runs' || fourth !== undefined) return undefined;
    if (third === 'events') return { events: true };
    return third === undefined || third === 'artifacts' ? {} : undefined;
  }

  // Only its owner takes an agent away.
  if (second === undefined) return isGet || method === 'PATCH' ? {} : undefined;
  if (fifth !== undefined) return undefined;
  const isAllowed =
    third === undefined
      ? (isGet && (CONFIGURABLE.has(second) || AGENT_READS.has(second))) ||
        (method === 'POST' && (CONFIGURABLE.has(second) || AGENT_ACTIONS.has(second)))
      : fourth === undefined
        ? (method === 'PATCH' || method === 'DELETE') && CONFIGURABLE.has(second)
        : isGet && second === 'triggers' && fourth === 'setup';
  return isAllowed ? {} : undefined;
}

/**
 * The project a call is made for: the one the caller works in, else the one it asks for. To ask for another one is
 * refused, not corrected: it would act on one project and believe it acts on the other.
 */
function pinProject(response: ServerResponse, context: RouteContext, asked: unknown): string | undefined {
  const own = ownProject(context);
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

/** Whoever works on one project reaches that project's runs only, whichever id they name. */
async function passRun(response: ServerResponse, context: RouteContext, runId: string): Promise<boolean> {
  const project_id = ownProject(context);
  if (!project_id) return true;
  const path = upstreamPath('agent-cloud', 'runs', runId);
  const run = await context.upstream.call<{ project_id?: string }>({ path, query: { project_id } });
  if (run.ok) return pinProject(response, context, run.data?.project_id) !== undefined;
  relayUpstream(response, run);
  return false;
}

/** Hands a run's events on as they come, no faster than they are read, and for no longer than somebody reads them. */
async function relayEvents(
  response: ServerResponse,
  { upstream, query }: RouteContext,
  runId: string,
): Promise<true> {
  const gone = untilGone(response);
  const events = await upstream.stream(`/v1${upstreamPath('runs', runId, 'events')}`, {
    query: pickQuery(query, 'after_seq'),
    signal: gone,
  });
  if (!events.ok) {
    sendError(response, 'upstream_error', events.message, events.status);
    return true;
  }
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
  return true;
}
