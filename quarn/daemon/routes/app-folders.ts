import { ensureProjectFolder } from '@/quarn/daemon/apps/project-folder';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { passScope } from './record-scope';

/** Where projects lie on this computer. */
export const handleAppFolders: RouteHandler = async (_, response, context) => {
  const { method, segments, query } = context;
  if (method !== 'GET' || segments.join('/') !== 'app-folders/project') return false;
  const projectId = query.get('projectId');
  if (!projectId) {
    sendError(response, 'bad_request', 'Say in `projectId` which project.');
    return true;
  }
  if (!(await passScope(response, context, projectId))) return true;
  const folder = await ensureProjectFolder(context, projectId, query.get('projectName') ?? undefined);
  if (folder.ok) sendData(response, { path: folder.path, created: folder.created });
  else sendError(response, 'folder_unavailable', folder.message, 409);
  return true;
};
