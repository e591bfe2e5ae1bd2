import { readFields } from '@/quarn/daemon/server/read-body';
import { sendData, sendError, untilGone } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { runVerify } from '@/quarn/daemon/workbench/verify';
import { textField } from './record-fields';
import { passFolder } from './record-scope';

/** Runs the checks of a folder. What they find is an answer like any other. */
export const handleVerify: RouteHandler = async (request, response, context) => {
  const { method, segments } = context;
  if (method !== 'POST' || segments[0] !== 'verify') return false;
  const { cwd, only } = await readFields(request);
  const folder = textField(cwd)?.trim();
  if (!folder) {
    sendError(response, 'bad_request', 'verify requires a `cwd`.');
    return true;
  }
  if (!(await passFolder(context, folder))) return true;
  const names = Array.isArray(only) ? only.map(String) : undefined;
  sendData(response, await runVerify(folder, names, untilGone(response)));
  return true;
};
