import { isRecord } from '@/common/daemon/json.pure';
import { AppList, type AppRecord } from '@/common/records/app';
import { stopDevServer } from '@/quarn/daemon/apps/dev-servers';
import { askForApp, readAppSoon, rememberRecords } from '@/quarn/daemon/apps/resolve-app';
import type { UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import { stopRunsEverywhere } from '@/quarn/daemon/planning/project-task-runner';
import { scopeOrg } from '@/quarn/daemon/server/project-scope.pure';
import { pickQuery, relay, relayed, upstreamPath } from '@/quarn/daemon/server/relay';
import { relayUpstream, sendError } from '@/quarn/daemon/server/respond';
import { anyone, guarded, routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { ownProject } from './record-scope';

/** The account's apps, as records of the cloud. What is theirs on this computer, other families answer. */
export const appRoutes = {
  ...routes({
    'GET /apps': listApps,
    'POST /apps': createApp,
  }),
  ...guarded(passFoundApp, {
    'PATCH /apps/:appId': relayed(),
    'DELETE /apps/:appId': deleteApp,
    'POST /apps/:appId/primary': relayed(),
  }),
  ...guarded(anyone, { 'GET /apps/:appId': answerApp }),
};

async function listApps(call: Call<'GET /apps'>): Promise<void> {
  const { response, upstream, query } = call;
  const asked = { project: ownProject(call), ...pickQuery(query, 'project') };
  const answer = await upstream.call({ path: '/apps', query: asked, reads: AppList });
  if (answer.ok) await rememberRecords(answer.data);
  relayUpstream(response, answer);
}

/** A shell that names no project means its own, not the one this computer is linked to. */
function createApp(call: Call<'POST /apps'>) {
  const body = (sent: unknown) => ({ projectId: ownProject(call), ...(isRecord(sent) && sent) });
  return relay(call, { body });
}

/** Nobody could look at it any more, nor at what agents still do to it. */
async function deleteApp(call: Call<'DELETE /apps/:appId'>): Promise<void> {
  const { response, daemon, upstream, appId } = call;
  const answer = await upstream.call({ path: upstreamPath('apps', appId), method: 'DELETE', changes: [] });
  if (answer.ok) {
    void stopDevServer(appId);
    void stopRunsEverywhere(daemon, ({ webAppId }) => webAppId === appId).catch(() => {});
  }
  relayUpstream(response, answer);
}

async function answerApp(call: Call<'GET /apps/:appId'>): Promise<void> {
  const app = await askForApp(call.upstream, call.appId);
  if (await refuseForeignApp(call, app)) relayUpstream(call.response, app);
}

/** For what changes the record itself: it has to be there, whoever asks. */
async function passFoundApp(call: Call<'appId'>): Promise<boolean> {
  return refuseForeignApp(call, await askForApp(call.upstream, call.appId));
}

/**
 * For families below one app, which only know its id. When it gives false, the request has been answered. What goes on to
 * the cloud waits for its word; for what is done on this computer see `passAppHere`.
 */
export const passApp = async (call: Call<'appId'>) => !ownProject(call) || passFoundApp(call);

/** For what this computer can do by itself, also while the cloud is away. Then its last word counts. */
export const passAppHere = async (call: Call<'appId'>) =>
  !ownProject(call) || refuseForeignApp(call, await readAppSoon(call.upstream, call.appId));

/**
 * An app's id names no project, so the request itself could not be judged: its row is. A run stays on its project; a shell
 * may reach every app of its organization, and one whose organization can't be found out counts as another's.
 */
async function refuseForeignApp(
  { response, run, scope, orgOf }: Call,
  app: UpstreamResult<AppRecord>,
): Promise<boolean> {
  if (!app.ok) {
    relayUpstream(response, app);
    return false;
  }
  const appProjectId = app.data.projectId;
  if (!appProjectId || appProjectId === (run?.projectId ?? scope.projectId)) return true;
  const scopeOrgId = await scopeOrg(scope, orgOf);
  if (!run && (!scopeOrgId || (await orgOf(appProjectId)) === scopeOrgId)) return true;
  const message = run
    ? `That app belongs to another project than ${run.projectId}, on which this run was started. Start a run there to work on it.`
    : `That app belongs to a different organization than this shell is working in (${scopeOrgId}). Open that organization in Brimlet to work on it.`;
  sendError(response, 'out_of_scope', message, 403, { scopeOrgId: scopeOrgId ?? null, appProjectId });
  return false;
}
