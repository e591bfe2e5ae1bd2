import { pickQuery, relay, upstreamPath } from '@/quarn/daemon/server/relay';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { passScope } from './record-scope';

/** A project's development plans, which group its tasks into phases. The cloud keeps them. */
export const handleProjectGoals: RouteHandler = async (request, response, context) => {
  const { method, segments, query, upstream } = context;
  const [family, id, area, criterion] = segments;
  if (family !== 'project-goals') return false;
  if (!id) {
    if (method !== 'GET' && method !== 'POST') return false;
    return relay(context, { query: pickQuery(query, 'projectId') });
  }
  // Before anything by id: "active" is none.
  if (method === 'GET' && id === 'active') {
    return relay(context, {
      path: '/project-goals/active',
      query: pickQuery(query, 'limit'),
    });
  }
  const isCheck = method === 'POST' && area === 'criteria' && criterion;
  if (!isCheck && method !== 'GET' && method !== 'PATCH') return false;
  const path = upstreamPath('project-goals', id);
  if (!(await passScope(context, () => upstream.call({ path })))) return true;
  if (isCheck) {
    return relay(context, { path: path + upstreamPath('criteria', criterion) });
  }
  const isEvidence = method === 'GET' && area === 'evidence' && !criterion;
  return relay(context, { path: isEvidence ? `${path}/evidence` : path });
};
