import { pickQuery, relay } from '@/quarn/daemon/server/relay';
import type { RouteHandler } from '@/quarn/daemon/server/types';

/** Short notes of a project, which the cloud keeps and searches by meaning. */
export const handleMemory: RouteHandler = async (request, response, context) => {
  const { method, segments } = context;
  const [family, projectId, area, ...rest] = segments;
  if (family !== 'projects' || !projectId || area !== 'memory') return false;
  const [first, verb] = rest;
  if (method === 'POST' && rest.length === 0) return relay(context);
  if (method === 'GET' && rest.length === 1 && first === 'search') {
    return relay(context, { query: pickQuery(context.query, 'q', 'limit', 'threshold') });
  }
  if (method === 'POST' && rest.length === 2 && verb === 'forget') {
    return relay(context, { body: () => undefined });
  }
  return false;
};
