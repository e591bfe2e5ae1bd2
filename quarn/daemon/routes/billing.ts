import { relay } from '@/quarn/daemon/server/relay';
import type { RouteHandler } from '@/quarn/daemon/server/types';

const READS = ['usage', 'infra-usage'];

/** What a project has used of its allowance, and what its apps take up in the cloud: asked afresh each time. */
export const handleBilling: RouteHandler = async (request, response, context) => {
  const [family, projectId, read, ...rest] = context.segments;
  if (context.method !== 'GET' || family !== 'projects' || !projectId || rest.length > 0) return false;
  return read !== undefined && READS.includes(read) ? relay(context) : false;
};
