import { relayed } from '@/quarn/daemon/server/relay';
import { routes } from '@/quarn/daemon/server/route';

/** What a project has used of its allowance, and what its apps take up in the cloud: asked afresh each time. */
export const billingRoutes = routes({
  'GET /projects/:projectId/usage': relayed(),
  'GET /projects/:projectId/infra-usage': relayed(),
});
