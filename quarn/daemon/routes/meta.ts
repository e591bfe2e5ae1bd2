import { isRecord } from '@/common/daemon/json.pure';
import { scopeOrg } from '@/quarn/daemon/server/project-scope.pure';
import { pickQuery, relay } from '@/quarn/daemon/server/relay';
import { relayUpstream, sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';

/** Who is asking, where they stand, and search over everything they can reach. */
export const handleMeta: RouteHandler = async (request, response, context) => {
  if (context.method !== 'GET') return false;
  switch (context.segments[0]) {
    case 'whoami':
      return relay(context, { path: '/whoami' });
    case 'search': {
      if (!context.query.get('q')?.trim()) {
        sendError(response, 'bad_request', 'q is required');
        return true;
      }
      const query = { ...pickQuery(context.query, 'q', 'maxResults'), project: callersProject(context) };
      return relay(context, { path: '/search', query });
    }
    case 'status': {
      const project = callersProject(context);
      const status = await context.upstream.call({ path: '/status', query: { project } });
      if (!status.ok) {
        // Offline or signed out, the tool's status command still has something to show.
        const workspace = { id: context.host.getWorkspaceId() ?? null };
        sendData(response, { user: null, workspace, project: project ?? null, latestDeploy: null });
      } else if (isRecord(status.data)) {
        relayUpstream(response, { ...status, data: { ...status.data, scope: await scopeAnswer(context) } });
      } else {
        relayUpstream(response, status);
      }
      return true;
    }
    default:
      return false;
  }
};

/** The project asked for, else the one the caller's folder belongs to, else the desktop's. */
function callersProject({ query, scope, host }: RouteContext): string | undefined {
  return query.get('project') ?? scope.projectId ?? host.getDefaultProjectId();
}

async function scopeAnswer({ scope, orgOf }: RouteContext) {
  return {
    orgId: (await scopeOrg(scope, orgOf)) ?? null,
    projectId: scope.projectId ?? null,
    source: scope.source,
    projectRoot: scope.projectRoot ?? null,
  };
}
