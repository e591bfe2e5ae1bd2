import { projectOfApp } from '@/quarn/daemon/apps/resolve-app';
import { sweepHealth } from '@/quarn/daemon/console/health-watch';
import { FAILURES_BEFORE_INCIDENT } from '@/quarn/daemon/console/health-watch.pure';
import { ownProject } from '@/quarn/daemon/server/record-scope';
import { relayUpstream, sendData, sendError } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';

/**
 * Looks at the addresses of the project's apps now (`health/`) or at those of one app. It counts like a look of the
 * watch. `health` without the slash is the daemon's own sign of life.
 */
export const healthRoutes = routes({
  'GET /health': (call) => look(call, ownProject(call) ?? call.host.getDefaultProjectId()),
  'GET /apps/:appId/health': {
    answer: async (call) => look(call, await projectOfApp(call, call.appId), call.appId),
  },
});

async function look(
  { response, daemon }: Call<'GET /health'>,
  projectId: string | undefined,
  appId?: string,
) {
  if (!projectId) {
    const message = 'This computer isn’t linked to a project yet, so there’s nothing to check.';
    return sendError(response, 'no_project', message);
  }
  const sweep = await sweepHealth(daemon, projectId, appId);
  if (!sweep.ok) return relayUpstream(response, sweep);
  const checks = sweep.data;
  sendData(response, {
    projectId,
    checks: checks.map(({ result, failures, incidentOpened, ...target }) => ({
      ...target,
      ...result,
      failures,
      incidentOpened,
    })),
    failuresBeforeIncident: FAILURES_BEFORE_INCIDENT,
    // An empty list alone would read as good health.
    note: checks.length > 0 ? null : appId ? UNPUBLISHED_APP : NOTHING_PUBLISHED,
  });
}

const UNPUBLISHED_APP =
  'This app has no web address yet, so there is nothing to check. It gets one the first time it is published.';
const NOTHING_PUBLISHED =
  'None of the apps in this project have been published yet, so there is nothing to check.';
