import { existsSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { importFig, isReadableDesignFile } from '@/quarn/daemon/design/design-import';
import { readFields } from '@/quarn/daemon/server/read-body';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { textField } from './record-fields';

/** Looks for the brand's colours in a design file of this computer. The file stays here. */
export const handleDesignImport: RouteHandler = async (request, response, { method, segments }) => {
  const [family, , area, action, more] = segments;
  if (method !== 'POST' || family !== 'projects' || area !== 'design' || action !== 'import' || more)
    return false;
  const path = textField((await readFields(request)).filePath)?.trim() ?? '';
  if (!isAbsolute(path)) {
    sendError(response, 'bad_request', 'Pass the full path to a design file.');
  } else if (!isReadableDesignFile(path)) {
    sendError(response, 'bad_request', 'That is not a Figma file — pick a .fig file.');
  } else if (!existsSync(path)) {
    sendError(response, 'bad_request', 'That file is not there any more.', 404);
  } else {
    sendData(response, importFig(path));
  }
  return true;
};
