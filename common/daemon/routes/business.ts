import { changes, shows } from './line';

export const businessLines = {
  'GET /projects/:projectId/products': shows('business'),
  'POST /projects/:projectId/products': changes('business'),
};
