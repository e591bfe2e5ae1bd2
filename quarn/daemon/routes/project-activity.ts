import { pickQuery, relay } from '@/quarn/daemon/server/relay';
import type { RouteHandler } from '@/quarn/daemon/server/types';

/** What a project's team did lately, from the cloud. The live runs of this computer are `/activity`. */
export const handleProjectActivity: RouteHandler = async (request, response, context) => {
  const { method, segments, query } = context;
  if (method !== 'GET' || segments.join('/') !== 'project-activity') return false;
  return relay(context, {
    query: pickQuery(query, 'projectId', 'days', 'limit', 'offset'),
  });
};
