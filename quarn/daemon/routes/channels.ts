import { recordOf } from '@/common/daemon/json.pure';
import { relay } from '@/quarn/daemon/server/relay';
import type { RouteHandler } from '@/quarn/daemon/server/types';

const ACTIONS = ['GET operations', 'POST connect', 'POST verify', 'POST call'];

/**
 * The chat services on which a project answers. A credential only passes through on its way to the cloud, which uses it
 * by itself from then on.
 */
export const handleChannels: RouteHandler = async (request, response, context) => {
  const { method, segments } = context;
  const [family, projectId, area, provider, action, more] = segments;
  if (family !== 'projects' || !projectId || area !== 'channels' || more) return false;
  const isClaimed = action
    ? ACTIONS.includes(`${method} ${action}`)
    : method === 'GET' || (method === 'DELETE' && Boolean(provider));
  if (!isClaimed) return false;
  if (action === 'verify') return relay(context, { body: {} });
  if (action !== 'call') return relay(context);
  const body = (sent: unknown) => {
    const { operation, params } = recordOf(sent);
    return { operation, params: params ?? {} };
  };
  return relay(context, { body });
};
