import { readConsole } from '@/quarn/daemon/console/console-payload';
import { stopRuns } from '@/quarn/daemon/planning/project-task-runner';
import { listActiveRuns } from '@/quarn/daemon/runs/active-runs';
import { relayUpstream, sendData } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';

/** What goes on in one project, and the owner's way to end all of it. */
export const handleConsole: RouteHandler = async (_, response, { method, segments, upstream }) => {
  const [family, projectId, area, action, more] = segments;
  if (family !== 'projects' || !projectId || area !== 'console' || more) return false;
  if (method === 'GET' && !action) {
    relayUpstream(response, await readConsole(upstream, projectId));
    return true;
  }
  if (method !== 'POST' || action !== 'pause') return false;
  const runs = listActiveRuns().filter((run) => run.projectId === projectId);
  sendData(response, { stopped: await stopRuns(runs) });
  return true;
};
