import type { LiveRun, RouteRunContext } from './types';

/**
 * Binds a request to the live run it names. A stale id binds nothing, and neither does one whose run belongs
 * to another project than the route: a header never widens a run.
 */
export function resolveRouteRunContext(
  runId: string | undefined,
  routeProjectId: string | undefined,
  run: LiveRun | undefined,
): RouteRunContext | undefined {
  if (!runId || !run) return undefined;
  if (routeProjectId && routeProjectId !== run.projectId) return undefined;
  return {
    id: runId,
    projectId: run.projectId,
    autonomy: run.autonomy,
    ...(run.origin && { origin: run.origin }),
  };
}
