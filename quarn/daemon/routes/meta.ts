import { isRecord } from '@/common/daemon/json.pure';
import { byCloudClock } from '@/quarn/daemon/cloud/arrival.pure';
import { scopeOrg } from '@/quarn/daemon/server/project-scope.pure';
import { pickQuery, relay, relayed } from '@/quarn/daemon/server/relay';
import { Refusal, relayUpstream, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';

/** Who is asking, where they stand, and search over everything they can reach. */
export const metaRoutes = routes({
  'GET /whoami': relayed(),
  'GET /search': search,
  'GET /clock': clock,
  'GET /status': status,
});

/** Answers tell their time in whole seconds, and take some. */
const SAME_MS = 60_000;

async function clock({ response, upstream }: Call<'GET /clock'>): Promise<void> {
  const answer = await upstream.call({ path: '/status' });
  if (!answer.ok) return relayUpstream(response, answer);
  const aheadMs = byCloudClock(0, answer);
  sendData(response, { aheadMs: Math.abs(aheadMs) < SAME_MS ? 0 : aheadMs });
}

async function search(call: Call): Promise<void> {
  const { query } = call;
  if (!query.get('q')?.trim()) throw new Refusal('q is required');
  await relay(call, { query: { ...pickQuery(query, 'q', 'maxResults'), project: callersProject(call) } });
}

async function status(call: Call): Promise<void> {
  const { response, upstream, host } = call;
  const project = callersProject(call);
  const answer = await upstream.call({ path: '/status', query: { project } });
  if (!answer.ok) {
    // Offline or signed out, the tool's status command still has something to show.
    const workspace = { id: host.getWorkspaceId() ?? null };
    return sendData(response, { user: null, workspace, project: project ?? null, latestDeploy: null });
  }
  const data = isRecord(answer.data) ? { ...answer.data, scope: await scopeAnswer(call) } : answer.data;
  relayUpstream(response, { ...answer, data });
}

/** The project asked for, else the one the caller's folder belongs to, else the desktop's. */
function callersProject({ query, scope, host }: Call): string | undefined {
  return query.get('project') ?? scope.projectId ?? host.getDefaultProjectId();
}

async function scopeAnswer({ scope, orgOf }: Call) {
  return {
    orgId: (await scopeOrg(scope, orgOf)) ?? null,
    projectId: scope.projectId ?? null,
    source: scope.source,
    projectRoot: scope.projectRoot ?? null,
  };
}
