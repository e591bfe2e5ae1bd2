import { isRecord } from '@/common/daemon/json.pure';
import { AppList } from '@/common/records/app';
import { stopDevServer } from '@/quarn/daemon/apps/dev-servers';
import { askForApp, rememberRecords } from '@/quarn/daemon/apps/resolve-app';
import { stopRunsEverywhere } from '@/quarn/daemon/planning/project-task-runner';
import { recentTalks } from '@/quarn/daemon/runs/runs-elsewhere';
import { ownProject } from '@/quarn/daemon/server/record-scope';
import { orGone, pickQuery, relay, relayed, upstreamPath } from '@/quarn/daemon/server/relay';
import { relayUpstream } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';

/** The account's apps, as records of the cloud. What is theirs on this computer, other families answer. */
export const appRoutes = routes({
  'GET /apps': listApps,
  'POST /apps': createApp,
  'PATCH /apps/:appId': relayed(),
  'DELETE /apps/:appId': deleteApp,
  'POST /apps/:appId/primary': relayed(),
  'GET /apps/:appId': answerApp,
});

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
  // They go with it.
  const talks = await recentTalks(upstream, { webAppId: appId });
  const request = { path: upstreamPath('apps', appId), method: 'DELETE', changes: [] };
  const answer = orGone(call, await upstream.call(request));
  if (answer.ok) {
    void stopDevServer(appId);
    void stopRunsEverywhere(daemon, ({ webAppId }) => webAppId === appId, talks).catch(() => {});
  }
  relayUpstream(response, answer);
}

async function answerApp(call: Call<'GET /apps/:appId'>): Promise<void> {
  relayUpstream(call.response, await askForApp(call.upstream, call.appId));
}
