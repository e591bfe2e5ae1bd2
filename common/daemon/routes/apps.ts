import { changes, looks, shows } from './line';

export const appsLines = {
  // apps
  'GET /apps': shows('apps'),
  'POST /apps': changes('apps', 'app-folders', 'deployments', 'env'),
  'PATCH /apps/:appId': changes('apps', 'app-folders', 'deployments', 'env'),
  'DELETE /apps/:appId': changes('apps', 'app-folders', 'deployments', 'env'),
  'POST /apps/:appId/primary': changes('apps', 'app-folders', 'deployments', 'env'),
  'GET /apps/:appId': shows('apps'),

  // app_types
  'GET /app-types': looks(),

  // app_folders
  'GET /app-folders': shows('app-folders'),
  'PUT /app-folders': changes('app-folders', 'app-files', 'dev-servers', 'versions'),
  'DELETE /app-folders': changes('app-folders', 'app-files', 'dev-servers', 'versions'),
  'GET /app-folders/project': shows('app-folders'),
  'GET /app-folders/agent': shows('app-folders'),
  'GET /app-folders/default': shows('app-folders'),
  'POST /app-folders/prepare': changes('app-folders', 'app-files', 'dev-servers', 'versions'),
  'POST /app-folders/seed': changes('app-folders', 'app-files', 'dev-servers', 'versions'),
  'POST /app-folders/install': changes('app-folders', 'app-files', 'dev-servers', 'versions'),

  // app_env
  'GET /app-env': shows('env'),
  'POST /app-env': changes('env', 'dev-servers'),
  'DELETE /app-env': changes('env', 'dev-servers'),
  'POST /app-env/pull': changes('env', 'dev-servers'),

  // app_keys
  'GET /apps/:appId/keys': shows('env'),
  'POST /apps/:appId/keys/:key/rotate': changes('env'),

  // dev_server
  'GET /dev-server': shows('dev-servers'),
  'POST /dev-server': changes('dev-servers'),
  'DELETE /dev-server': changes('dev-servers'),
  'POST /dev-server/tunnel-dependency': changes('dev-servers'),

  // manifests
  'GET /manifests': looks(),
  'GET /manifests/:type': looks(),
  'GET /manifests/:type/prompt': looks(),
  'GET /channels': looks(),
  'GET /apps/:appId/manifest': shows('apps'),
  'POST /apps/:appId/run': changes('apps', 'app-folders', 'deployments', 'env'),
  'POST /apps/:appId/config': changes('apps', 'env'),
  'GET /apps/:appId/setup': shows('apps'),
  'POST /apps/:appId/setup/:step/verify': changes('apps', 'env'),
  'GET /apps/:appId/channels': shows('apps'),
  'POST /apps/:appId/channels': changes('apps', 'env'),
  'DELETE /apps/:appId/channels/:channelId': changes('apps', 'env'),
  'PUT /apps/:appId/channels/:channelId/config': changes('apps', 'env'),
  'GET /apps/:appId/channels/:channelId/setup': shows('apps'),
  'POST /apps/:appId/channels/:channelId/setup/:step/verify': changes('apps', 'env'),

  // logs
  'GET /projects/:projectId/logs': looks(),

  // preview
  'GET /preview': looks(),
};
