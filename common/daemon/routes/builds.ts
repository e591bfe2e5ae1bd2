import { changes, shows } from './line';

export const buildsLines = {
  // desktop
  'GET /apps/:appId/desktop/targets': shows('builds'),
  'GET /apps/:appId/desktop/builds': shows('builds'),
  'POST /apps/:appId/desktop/build': changes('builds'),
  'GET /apps/:appId/desktop/build/:jobId': shows('builds'),
  'POST /apps/:appId/desktop/build/:jobId/cancel': changes('builds'),
  'POST /apps/:appId/desktop/build/:jobId/publish': changes('builds'),

  // mobile
  'GET /apps/:appId/mobile/credentials': shows('builds'),
  'PUT /apps/:appId/mobile/credentials': changes('builds'),
  'GET /apps/:appId/mobile/icon': shows('app-files'),
  'POST /apps/:appId/mobile/icon': changes('app-files'),
  'GET /apps/:appId/mobile/app-config': shows('app-files'),
  'PUT /apps/:appId/mobile/app-config': changes('app-files'),

  // mobile_builds
  'POST /apps/:appId/mobile/build': changes('builds'),
  'GET /apps/:appId/mobile/builds': shows('builds'),
  'GET /apps/:appId/mobile/build/:jobId': shows('builds'),
  'POST /apps/:appId/mobile/build/:jobId/cancel': changes('builds'),
  'POST /apps/:appId/mobile/waitlist': changes('builds'),
  'GET /apps/:appId/mobile/deploy-history': shows('builds'),
  'GET /apps/:appId/mobile/updates/status': shows('builds'),
  'GET /apps/:appId/mobile/updates/readiness': shows('builds'),
  'POST /apps/:appId/mobile/updates/prepare-cli': changes('builds'),
  'POST /apps/:appId/mobile/updates/setup': changes('builds'),
  'POST /apps/:appId/mobile/updates/publish': changes('builds'),
  'GET /apps/:appId/mobile/updates/jobs': shows('builds'),
  'GET /apps/:appId/mobile/updates/job/:jobId': shows('builds'),
};
