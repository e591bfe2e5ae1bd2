import { relayed } from '@/quarn/daemon/server/relay';
import { routes } from '@/quarn/daemon/server/route';

/**
 * What apps are made of, where people can reach them, and their background jobs. All of it lies in the cloud; the keys of a
 * channel only pass through here.
 */
export const manifestRoutes = routes({
  'GET /manifests': relayed(),
  'GET /manifests/:type': relayed('variant'),
  'GET /manifests/:type/prompt': relayed('variant', 'userPrompt'),
  'GET /channels': relayed('appType'),
  'GET /apps/:appId/manifest': relayed(),
  'POST /apps/:appId/run': relayed(),
  'POST /apps/:appId/config': relayed(),
  'GET /apps/:appId/setup': relayed('deployUrl'),
  'POST /apps/:appId/setup/:step/verify': relayed(),

  'GET /apps/:appId/channels': relayed(),
  'POST /apps/:appId/channels': relayed(),
  'DELETE /apps/:appId/channels/:channelId': relayed(),
  'PUT /apps/:appId/channels/:channelId/config': relayed(),
  'GET /apps/:appId/channels/:channelId/setup': relayed('deployUrl'),
  'POST /apps/:appId/channels/:channelId/setup/:step/verify': relayed(),
});
