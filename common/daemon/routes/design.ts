import { changes, looks, shows } from './line';

export const designLines = {
  // design_files
  'GET /design-files': shows('app-files'),

  // design_import
  'POST /projects/:projectId/design/import': changes('design').takes<{ filePath: string }>(),

  // design_options
  'GET /apps/:appId/design-options': shows('app-files'),
  'POST /apps/:appId/design-options/capture': changes('app-files'),
  'PUT /apps/:appId/design-options/choice': changes('app-files'),

  // design_pages
  'GET /design-pages': shows('design'),
  'PUT /design-pages': changes('design'),
  'PATCH /design-pages': changes('design'),
  'DELETE /design-pages': changes('design'),
  'PUT /design-pages/canvas': changes('design'),
  'POST /design-pages/blank': changes('design'),
  'POST /design-pages/asset': changes('design'),
  'POST /design-pages/edit': changes('design'),
  'GET /design-pages/publish': shows('design'),
  'DELETE /design-pages/publish': changes('design'),
  'POST /design-pages/publish': changes('design'),

  // design_shot
  'POST /design-shot': looks(),

  // design_sync
  'GET /projects/:projectId/design/files': shows('design'),
  'POST /projects/:projectId/design/sync': changes('design'),

  // creative
  'GET /creative/workspaces/resolve': shows('videos'),
  'GET /projects/:projectId/creative/workspaces': shows('videos'),
  'GET /projects/:projectId/creative/workspace': shows('videos'),
  'PUT /projects/:projectId/creative/workspace': changes('videos'),
  'POST /projects/:projectId/creative/preview': changes('videos'),
  'POST /projects/:projectId/creative/preview/stop': changes('videos'),
};
