import { relayed } from '@/quarn/daemon/server/relay';
import { routes } from '@/quarn/daemon/server/route';

/** What a project's apps wrote while they were built and while they run. */
export const logRoutes = routes({
  'GET /projects/:projectId/logs': relayed('lines', 'after', 'webAppId', 'environment'),
});
