import { firstText } from '@/common/daemon/json.pure';
import { noteChangedCode } from '@/quarn/daemon/apps/dev-servers';
import { APP_MARKER, PROJECT_MARKER, readMarker } from '@/quarn/daemon/server/folder-markers';
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import {
  lastRestorePoint,
  listRestorePoints,
  managedFolder,
  markRestorePoint,
  undoTo,
} from '@/quarn/daemon/shipping/undo';
import { passScope } from './record-scope';

/** The restore points of a folder: what one can go back to, and going there. */
export const handleUndo: RouteHandler = async (request, response, context) => {
  const { method, query } = context;
  const [family = ''] = context.segments;
  const isUndo = family === 'undo';
  if (!isUndo && family !== 'checkpoints') return false;
  if (method !== 'GET' && method !== 'POST') return false;

  if (method === 'POST' && (await refuseUnreadableBody(context))) return true;
  const body = method === 'POST' ? await readFields(request) : {};
  const cwd = firstText(body.cwd, query.get('cwd'));
  const root = managedFolder(cwd);
  const marker = root && (readMarker(root, APP_MARKER) ?? readMarker(root, PROJECT_MARKER));
  if (marker && !(await passScope(context, firstText(marker.projectId)))) return true;

  if (method === 'GET') {
    const [points, last] = await Promise.all([listRestorePoints(cwd), lastRestorePoint(cwd)]);
    sendData(response, { points, last });
  } else if (!cwd) {
    sendError(response, 'bad_request', 'cwd is required.');
  } else if (isUndo) {
    const ref = firstText(body.ref) ?? (await lastRestorePoint(cwd))?.ref;
    const result = ref
      ? await undoTo(cwd, ref)
      : { ok: false as const, error: "There's nothing to undo yet for this app." };
    if (result.ok) {
      noteChangedCode(cwd);
      sendData(response, result);
    } else sendError(response, 'bad_request', result.error, 409);
  } else {
    const point = await markRestorePoint(cwd, firstText(body.label) ?? 'a manual checkpoint');
    if (point) sendData(response, { point });
    else sendError(response, 'bad_request', "There's no folder here to checkpoint.", 409);
  }
  return true;
};
