import type { IncomingMessage, ServerResponse } from 'node:http';
import { appRowsIn, readAppRecord } from '@/common/apps/app-record';
import { isRecord } from '@/common/daemon/json.pure';
import { askForApp, readAppSoon, rememberRecords } from '@/quarn/daemon/apps/resolve-app';
import { scopeOrg } from '@/quarn/daemon/server/project-scope.pure';
import { pickQuery, relay } from '@/quarn/daemon/server/relay';
import { relayUpstream, sendError } from '@/quarn/daemon/server/respond';
import type { Call, RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import type { UpstreamResult } from '@/quarn/daemon/server/upstream';
import { ownProject } from './record-scope';

/** What of one app the cloud answers by itself. */
const RELAYED: ReadonlySet<string> = new Set(['PATCH', 'DELETE', 'POST primary']);

/** The account's apps, as records of the cloud. What is theirs on this computer, other families answer. */
export const handleApps: RouteHandler = async (request, response, context) => {
  const { method, segments, upstream } = context;
  const [family, appId, ...rest] = segments;
  if (family !== 'apps') return false;
  if (!appId) {
    if (method === 'POST') return createApp(request, response, context);
    return method === 'GET' && listApps(response, context);
  }
  const verb = [method, ...rest].join(' ');
  if (verb !== 'GET' && !RELAYED.has(verb)) return false;
  const app = await askForApp(upstream, appId);
  if (!(await refuseForeignApp(context, app))) return true;
  if (verb !== 'GET') return relay(context);
  relayUpstream(response, { ...app, data: readAppRecord(app.data) });
  return true;
};

/** A shell that names no project means its own, not the one this computer is linked to. */
const createApp = (request: IncomingMessage, response: ServerResponse, context: RouteContext) =>
  relay(context, {
    body: (sent: unknown) => ({ projectId: ownProject(context), ...(isRecord(sent) && sent) }),
  });

async function listApps(response: ServerResponse, context: RouteContext): Promise<true> {
  const { upstream, query } = context;
  const asked = { project: ownProject(context), ...pickQuery(query, 'project') };
  const answer = await upstream.call({ path: '/apps', query: asked });
  const rows = appRowsIn(answer.data);
  if (rows) await rememberRecords(rows);
  relayUpstream(response, rows ? { ...answer, data: rows.map(readAppRecord) } : answer);
  return true;
}

/**
 * For families below one app, which only know its id. When it gives false, the request has been answered. What goes on to
 * the cloud waits for its word; for what is done on this computer see `passAppHere`.
 */
export const passApp = async (call: Call<'appId'>) =>
  !ownProject(call) || refuseForeignApp(call, await askForApp(call.upstream, call.appId));

/** For what this computer can do by itself, also while the cloud is away. Then its last word counts. */
export const passAppHere = async (call: Call<'appId'>) =>
  !ownProject(call) || refuseForeignApp(call, await readAppSoon(call.upstream, call.appId));

/**
 * An app's id names no project, so the request itself could not be judged: its row is. A run stays on its project; a shell
 * may reach every app of its organization, and one whose organization can't be found out counts as another's.
 */
async function refuseForeignApp(
  { response, run, scope, orgOf }: Call,
  app: UpstreamResult,
): Promise<boolean> {
  if (!app.ok) {
    relayUpstream(response, app);
    return false;
  }
  const { projectId: appProjectId } = readAppRecord(app.data);
  if (!appProjectId || appProjectId === (run?.projectId ?? scope.projectId)) return true;
  const scopeOrgId = await scopeOrg(scope, orgOf);
  if (!run && (!scopeOrgId || (await orgOf(appProjectId)) === scopeOrgId)) return true;
  const message = run
    ? `That app belongs to another project than ${run.projectId}, on which this run was started. Start a run there to work on it.`
    : `That app belongs to a different organization than this shell is working in (${scopeOrgId}). Open that organization in Brimlet to work on it.`;
  sendError(response, 'out_of_scope', message, 403, { scopeOrgId: scopeOrgId ?? null, appProjectId });
  return false;
}
