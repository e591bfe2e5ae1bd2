import { pickQuery, relay } from '@/quarn/daemon/server/relay';
import type { RouteHandler } from '@/quarn/daemon/server/types';

/** What a project's apps wrote while they were built and while they run. */
export const handleLogs: RouteHandler = async (request, response, context) => {
  const [family, projectId, area, ...rest] = context.segments;
  if (context.method !== 'GET' || family !== 'projects' || !projectId || area !== 'logs' || rest.length > 0) {
    return false;
  }
  const query = pickQuery(context.query, 'lines', 'after', 'webAppId', 'environment');
  return relay(request, response, context, { query });
};
