import { randomUUID } from 'node:crypto';
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import { fileNameOf } from '@/common/files/path-text.pure';
import {
  isPriority,
  isStatus,
  WORK_ITEM_PRIORITIES,
  WORK_ITEM_STATUSES,
  type WorkItemPriority,
  type WorkItemRow,
  type WorkItemStatus,
} from '@/common/tasks/work-items.pure';
import { messageOf } from '@/common/text/error-message.pure';
import {
  attachmentsDir,
  createAttachment,
  createWorkItem,
  deleteWorkItem,
  getWorkItem,
  listAttachments,
  listWorkItems,
  updateWorkItem,
} from '@/quarn/daemon/memory/work-items-store';
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { clearableField, sendNoRecord, textField, textsField } from './record-fields';
import { dispatchWorkItem } from './work-item-dispatch';

type Fields = Record<string, unknown>;

const MAX_ATTACHMENT_BYTES = 25 * 1024 * 1024;

/** The cards of a project's board. A card of another project doesn't show through this one's path. */
export const handleWorkItems: RouteHandler = async (request, response, context) => {
  const { method, segments, query } = context;
  const [family, projectId, area, id, door, more] = segments;
  if (family !== 'projects' || !projectId || area !== 'work-items' || more) return false;
  const route = [method, id && ':id', door].filter(Boolean).join(' ');
  if (!ROUTES.has(route)) return false;

  const isWrite = method === 'POST' || method === 'PATCH';
  if (isWrite && (await refuseUnreadableBody(context))) return true;
  const fields = isWrite ? await readFields(request) : {};
  if (!id) {
    if (method === 'POST') return create(response, projectId, fields);
    const filters = { webAppId: query.get('app') || undefined, label: query.get('label') || undefined };
    sendData(response, await listWorkItems(projectId, filters));
    return true;
  }

  const card = await getWorkItem(id);
  if (card?.projectId !== projectId) return sendNoRecord(response, 'work item', id);
  switch (route) {
    case 'PATCH :id':
      return change(response, card, fields);
    case 'DELETE :id':
      await deleteWorkItem(id);
      sendData(response, { deleted: true, id });
      return true;
    case 'GET :id attachments':
      sendData(response, await listAttachments(id));
      return true;
    case 'POST :id attachments':
      return attach(response, card, fields);
    case 'POST :id dispatch':
      return dispatchWorkItem(response, context, card, textField(fields.autonomy));
    default:
      sendData(response, card);
      return true;
  }
};

const ROUTES: ReadonlySet<string> = new Set([
  'GET',
  'POST',
  'GET :id',
  'PATCH :id',
  'DELETE :id',
  'GET :id attachments',
  'POST :id attachments',
  'POST :id dispatch',
]);

/** Files come as base64 text, which is a third longer than they are. */
handleWorkItems.maxBodyChars = (method, [family, , area, , door]) =>
  method === 'POST' && family === 'projects' && area === 'work-items' && door === 'attachments'
    ? MAX_ATTACHMENT_BYTES * 1.5
    : undefined;

async function create(response: ServerResponse, projectId: string, fields: Fields): Promise<true> {
  const title = textField(fields.title)?.trim();
  if (!title) {
    sendError(response, 'bad_request', '`title` is required.');
  } else if (knowsWords(response, fields)) {
    sendData(response, await createWorkItem(projectId, { ...cardFields(fields), title }), 201);
  }
  return true;
}

async function change(response: ServerResponse, { id }: WorkItemRow, fields: Fields): Promise<true> {
  if (!knowsWords(response, fields)) return true;
  const changed = await updateWorkItem(id, { ...cardFields(fields), title: textField(fields.title)?.trim() });
  if (!changed) return sendNoRecord(response, 'work item', id);
  sendData(response, changed);
  return true;
}

const cardFields = (fields: Fields) => ({
  status: fields.status as WorkItemStatus | undefined,
  priority: fields.priority as WorkItemPriority | undefined,
  labels: textsField(fields.labels),
  webAppId: clearableField(fields.webAppId),
  description: clearableField(fields.description),
  ownerHuman: clearableField(fields.ownerHuman),
  delegateAgentType: clearableField(fields.delegateAgentType),
  milestoneId: clearableField(fields.milestoneId),
});

/** Whether status and priority are words of the board, where they are named. If not, the request has been answered. */
function knowsWords(response: ServerResponse, fields: Fields): boolean {
  const rules = [
    ['status', isStatus, WORK_ITEM_STATUSES],
    ['priority', isPriority, WORK_ITEM_PRIORITIES],
  ] as const;
  for (const [name, isKnown, words] of rules) {
    if (!(name in fields) || isKnown(fields[name])) continue;
    const message = `Unknown ${name} "${fields[name]}". Use one of: ${words.join(', ')}.`;
    sendError(response, 'bad_request', message);
    return false;
  }
  return true;
}

async function attach(response: ServerResponse, { id }: WorkItemRow, fields: Fields): Promise<true> {
  // The caller names the file, never where it goes.
  const fileName = fileNameOf(textField(fields.fileName)?.trim() ?? '');
  const data = textField(fields.dataBase64);
  if (!fileName || !data) return refuse(response, '`fileName` and `dataBase64` are required.');
  const bytes = Buffer.from(data, 'base64');
  const sizeBytes = bytes.length;
  if (sizeBytes === 0) return refuse(response, 'Uploaded file is empty.');
  if (sizeBytes > MAX_ATTACHMENT_BYTES) {
    return refuse(response, `Attachment is too large (${sizeBytes} bytes, max ${MAX_ATTACHMENT_BYTES}).`);
  }
  const mimeType = textField(fields.mimeType)?.trim() || 'application/octet-stream';
  const folder = attachmentsDir(id);
  const draft = join(folder, `.${randomUUID()}`);
  let step = 'save';
  try {
    // The card names only files that are there. The name holds the id that it gets there.
    await mkdir(folder, { recursive: true });
    await writeFile(draft, bytes);
    step = 'record';
    const row = await createAttachment({ workItemId: id, fileName, mimeType, sizeBytes });
    await rename(draft, row.storagePath);
    sendData(response, row, 201);
  } catch (error) {
    await rm(draft, { force: true }).catch(() => {});
    const reason = messageOf(error);
    sendError(response, 'internal', `Could not ${step} attachment: ${reason}`, 500);
  }
  return true;
}

function refuse(response: ServerResponse, message: string): true {
  sendError(response, 'bad_request', message);
  return true;
}
