import { createLabel, deleteLabel, listLabels } from '@/quarn/daemon/memory/work-items-store';
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { sendNoRecord, textField } from './record-fields';

/** The words that a project's cards and documents are labelled with. */
export const handleLabels: RouteHandler = async (request, response, { method, segments }) => {
  const [family, projectId, area, id] = segments;
  if (family !== 'projects' || !projectId || area !== 'labels') return false;
  if (method === 'GET' && !id) {
    sendData(response, await listLabels(projectId));
    return true;
  }
  if (method === 'DELETE' && id) {
    const isOwn = (await listLabels(projectId)).some((label) => label.id === id);
    if (!isOwn || !(await deleteLabel(id))) return sendNoRecord(response, 'label', id);
    sendData(response, { deleted: true, id });
    return true;
  }
  if (method !== 'POST' || id) return false;
  if (await refuseUnreadableBody({ request, response })) return true;
  const { name, color } = await readFields(request);
  const word = textField(name)?.trim();
  if (!word) {
    sendError(response, 'bad_request', '`name` is required.');
    return true;
  }
  // A word that is known gives the label it has, so nothing says that one was created.
  sendData(response, await createLabel(projectId, word, textField(color)?.trim() || undefined));
  return true;
};
