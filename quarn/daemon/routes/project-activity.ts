import { relayed } from '@/quarn/daemon/server/relay';
import { routes } from '@/quarn/daemon/server/route';

/** What a project's team did lately, from the cloud. The live runs of this computer are `/activity`. */
export const projectActivityRoutes = routes({
  'GET /project-activity': relayed('projectId', 'days', 'limit', 'offset'),
});
