import { looks, shows } from './line';

export const accountLines = {
  // meta
  'GET /whoami': looks(),
  'GET /search': looks(),
  'GET /status': looks(),

  // authority
  'GET /authority': shows('team'),

  // health
  'GET /health': looks(),
  'GET /apps/:appId/health': shows('deployments'),

  // unfurl
  'GET /unfurl': looks(),

  // billing
  'GET /projects/:projectId/usage': shows('usage'),
  'GET /projects/:projectId/infra-usage': shows('usage'),

  // activity
  'GET /activity': looks(),
};
