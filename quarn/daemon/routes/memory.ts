import { relay, relayed } from '@/quarn/daemon/server/relay';
import { routes } from '@/quarn/daemon/server/route';

/** Short notes of a project, which the cloud keeps and searches by meaning. */
export const memoryRoutes = routes({
  'POST /projects/:projectId/memory': relayed(),
  'GET /projects/:projectId/memory/search': relayed('q', 'limit', 'threshold'),
  'POST /projects/:projectId/memory/:noteId/forget': (call) => relay(call, { body: () => undefined }),
});
