import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { given } from '@/common/daemon/json.pure';
import { readAs } from '@/common/records/schema';
import { AttachmentRow, LabelRow, type WorkItemFields, WorkItemRow } from '@/common/records/work-item';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { safeLeafName } from '@/system/safe-path';
import { askCloud, askForAll, askIfThere, createInCloud, readRows } from './cloud-records';

/**
 * The cards of a project's board, their labels and the files attached to them. The cloud keeps everything but the bytes
 * of the files: these stay on the computer they were attached on, and elsewhere the row names a file that isn't there.
 */

const ITEMS = '/work-items';

/** What is done with files needs the place where they lie. */
type Parts = Pick<DaemonParts, 'upstream' | 'dataFolder'>;

export async function createWorkItem(
  upstream: UpstreamLike,
  projectId: string,
  fields: WorkItemFields & { title: string },
): Promise<WorkItemRow> {
  const body = Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null));
  const query = { project: projectId };
  return createInCloud(upstream, 'create work item', WorkItemRow, { path: ITEMS, query, body, changes: [] });
}

/** Newest first. The app "none" stands for the cards that have none. */
export async function listWorkItems(
  upstream: UpstreamLike,
  projectId: string,
  { webAppId, label }: { webAppId?: string; label?: string } = {},
): Promise<WorkItemRow[]> {
  const query = { project: projectId, webAppId, label };
  return askForAll(upstream, 'list work items', { path: ITEMS, query, reads: WorkItemRow });
}

export async function getWorkItem(upstream: UpstreamLike, id: string): Promise<WorkItemRow | undefined> {
  const path = ITEMS + upstreamPath(id);
  const answer = await askIfThere(upstream, `get work item ${id}`, { path });
  return readAs(WorkItemRow, answer?.data);
}

export async function updateWorkItem(
  upstream: UpstreamLike,
  id: string,
  changes: WorkItemFields,
): Promise<WorkItemRow | undefined> {
  const request = { path: ITEMS + upstreamPath(id), method: 'PATCH', body: given(changes), changes: [] };
  const answer = await askIfThere(upstream, `update work item ${id}`, request);
  return readAs(WorkItemRow, answer?.data);
}

/** Gives false when there was none. Its files on this computer go with it. */
export async function deleteWorkItem({ upstream, dataFolder }: Parts, id: string): Promise<boolean> {
  const request = { path: ITEMS + upstreamPath(id), method: 'DELETE', changes: [] };
  if (!(await askIfThere(upstream, `delete work item ${id}`, request))) return false;
  await rm(attachmentsDir(dataFolder, id), { recursive: true, force: true }).catch(() => {});
  return true;
}

export async function listLabels(upstream: UpstreamLike, projectId: string): Promise<LabelRow[]> {
  const answer = await askCloud(upstream, 'list labels', { path: '/labels', query: { project: projectId } });
  return readRows(LabelRow, answer);
}

/** A name that the project knows already gives the label it has. */
export async function createLabel(
  upstream: UpstreamLike,
  projectId: string,
  name: string,
  color?: string,
): Promise<LabelRow> {
  const request = {
    path: '/labels',
    query: { project: projectId },
    body: given({ name, color }),
    changes: [],
  };
  return createInCloud(upstream, 'create label', LabelRow, request);
}

/** Cards keep the word. Gives false when there was no such label. */
export async function deleteLabel(upstream: UpstreamLike, id: string): Promise<boolean> {
  const request = { path: `/labels${upstreamPath(id)}`, method: 'DELETE', changes: [] };
  return Boolean(await askIfThere(upstream, 'delete label', request));
}

export type NewAttachment = Pick<AttachmentRow, 'workItemId' | 'fileName' | 'mimeType' | 'sizeBytes'>;

/** Records a file. Whoever has its bytes writes them to the row's `storagePath`, which holds the id given here. */
export async function createAttachment(
  { upstream, dataFolder }: Parts,
  { workItemId, ...body }: NewAttachment,
): Promise<AttachmentRow> {
  const path = `${ITEMS}${upstreamPath(workItemId)}/attachments`;
  const row = await createInCloud(upstream, 'record attachment', AttachmentRow, { path, body, changes: [] });
  return withPlace(dataFolder, workItemId, row);
}

/** Newest first. */
export async function listAttachments(
  { upstream, dataFolder }: Parts,
  workItemId: string,
): Promise<AttachmentRow[]> {
  const path = `${ITEMS}${upstreamPath(workItemId)}/attachments`;
  const answer = await askCloud(upstream, `list attachments for work item ${workItemId}`, { path });
  return readRows(AttachmentRow, answer).map((row) => withPlace(dataFolder, workItemId, row));
}

export async function getAttachment(
  { upstream, dataFolder }: Parts,
  workItemId: string,
  id: string,
): Promise<AttachmentRow | undefined> {
  const path = `${ITEMS}${upstreamPath(workItemId)}/attachments${upstreamPath(id)}`;
  const answer = await askIfThere(upstream, `get attachment ${id}`, { path });
  const row = readAs(AttachmentRow, answer?.data);
  return row && withPlace(dataFolder, workItemId, row);
}

/** The folder of a card's files in the application's own data. */
export const attachmentsDir = (dataFolder: string, workItemId: string) =>
  join(dataFolder, 'attachments', leafName(workItemId));

/** Ids and file names come from outside: each is one name here, never a way to another folder. */
function leafName(name: string): string {
  const leaf = safeLeafName(name);
  if (!leaf) throw new Error(`"${name}" can't name a file.`);
  return leaf;
}

const withPlace = (dataFolder: string, workItemId: string, row: AttachmentRow): AttachmentRow => ({
  ...row,
  workItemId,
  storagePath: join(attachmentsDir(dataFolder, workItemId), leafName(`${row.id}-${row.fileName}`)),
});
