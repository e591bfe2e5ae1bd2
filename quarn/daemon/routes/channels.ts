import { recordOf } from '@/common/daemon/json.pure';
import { relay, relayed } from '@/quarn/daemon/server/relay';
import { routes } from '@/quarn/daemon/server/route';

/**
 * The chat services on which a project answers. A credential only passes through on its way to the cloud, which uses it
 * by itself from then on.
 */
export const channelRoutes = routes({
  'GET /projects/:projectId/channels': relayed(),
  'GET /projects/:projectId/channels/:provider': relayed(),
  'DELETE /projects/:projectId/channels/:provider': relayed(),
  'GET /projects/:projectId/channels/:provider/operations': relayed(),
  'POST /projects/:projectId/channels/:provider/connect': relayed(),
  'POST /projects/:projectId/channels/:provider/verify': (call) => relay(call, { body: {} }),
  'POST /projects/:projectId/channels/:provider/call'(call) {
    const body = (sent: unknown) => {
      const { operation, params } = recordOf(sent);
      return { operation, params: params ?? {} };
    };
    return relay(call, { body });
  },
});
