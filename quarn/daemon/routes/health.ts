import { projectOfApp } from '@/quarn/daemon/apps/resolve-app';
import { sweepHealth } from '@/quarn/daemon/console/health-watch';
import { FAILURES_BEFORE_INCIDENT } from '@/quarn/daemon/console/health-watch.pure';
import { relayUpstream, sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { passApp } from './apps';
import { ownProject } from './record-scope';

/**
 * Looks at the addresses of the project's apps now (`health/`) or at those of one app. It counts like a look of the
 * watch. `health` without the slash is the daemon's own sign of life.
 */
export const handleHealth: RouteHandler = async (_, response, context) => {
  const { method, segments, host, upstream } = context;
  const [family, second, third, more] = segments;
  const appId = family === 'apps' && third === 'health' && !more ? second : undefined;
  if (method !== 'GET' || !(appId || (family === 'health' && !second))) return false;

  if (appId && !(await passApp({ ...context, appId }))) return true;
  const projectId = appId
    ? await projectOfApp(context, appId)
    : (ownProject(context) ?? host.getDefaultProjectId());
  if (!projectId) {
    const message = 'This computer isn’t linked to a project yet, so there’s nothing to check.';
    sendError(response, 'no_project', message);
    return true;
  }
  const sweep = await sweepHealth(upstream, projectId, appId);
  if (!sweep.ok) {
    relayUpstream(response, sweep);
    return true;
  }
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
  return true;
};

const UNPUBLISHED_APP =
  'This app has no web address yet, so there is nothing to check. It gets one the first time it is published.';
const NOTHING_PUBLISHED =
  'None of the apps in this project have been published yet, so there is nothing to check.';
