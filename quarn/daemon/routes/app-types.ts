import { relay } from '@/quarn/daemon/server/relay';
import type { RouteHandler } from '@/quarn/daemon/server/types';

/** The kinds of app that can be made and deployed. The cloud knows; this computer never decides. */
export const handleAppTypes: RouteHandler = async (request, response, context) => {
  if (context.method !== 'GET' || context.segments[0] !== 'app-types') return false;
  return relay(context, { path: '/app-types' });
};
