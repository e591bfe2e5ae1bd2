import { relayed } from '@/quarn/daemon/server/relay';
import { routes } from '@/quarn/daemon/server/route';

/** The kinds of app that can be made and deployed. The cloud knows; this computer never decides. */
export const appTypeRoutes = routes({
  'GET /app-types': relayed(),
});
