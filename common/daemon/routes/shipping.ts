import { changes, looks, shows } from './line';

export const shippingLines = {
  // deploy
  'POST /projects/:projectId/deploy': changes('deployments', 'domains', 'versions'),
  'POST /projects/:projectId/deployments/promote': changes('deployments', 'domains', 'versions'),
  'GET /projects/:projectId/deployments': shows('deployments'),
  'GET /projects/:projectId/deployments/latest': shows('deployments'),
  'GET /projects/:projectId/deployments/:deploymentId/logs': looks(),

  // git
  'POST /projects/:projectId/git/push': changes('versions'),
  'POST /projects/:projectId/git/pull': changes('versions'),
  'POST /projects/:projectId/git/sync': changes('versions'),
  'POST /projects/:projectId/git/switch': changes('versions'),
  'GET /projects/:projectId/git/status': shows('versions'),
  'GET /projects/:projectId/git/ship-status': shows('versions'),

  // undo
  'GET /undo': shows('versions'),
  'GET /checkpoints': shows('versions'),
  'POST /undo': changes('versions'),
  'POST /checkpoints': changes('versions'),
};
