import type { IncomingMessage, ServerResponse } from 'node:http';
import { resolveProjectWorkspace } from '@/quarn/daemon/apps/resolve-app';
import {
  createDocument,
  DocumentMovedOn,
  deleteDocument,
  getDocument,
  getDocumentForWorkItem,
  listDocuments,
  listDocumentsPage,
  markdownOf,
  updateDocument,
} from '@/quarn/daemon/memory/docs-store';
import { type ActiveRun, getActiveRun } from '@/quarn/daemon/runs/active-runs';
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import { aboutFields, clearableField, listFilters, sendNoRecord, textField } from './record-fields';

/**
 * The state in which each run last saw a document. An agent writes the whole text anew, long after it read it: what the
 * owner wrote meanwhile must not go under.
 */
const seen = new WeakMap<ActiveRun, Map<string, string>>();

function seenBy({ run }: RouteContext): Map<string, string> {
  const active = run && getActiveRun(run.id);
  const documents = (active && seen.get(active)) ?? new Map<string, string>();
  if (active) seen.set(active, documents);
  return documents;
}

/** The pages written about a project. Their markdown copies lie in the project's own folder, never in an app's. */
export const handleDocuments: RouteHandler = async (request, response, context) => {
  const { method, segments } = context;
  const [family, projectId, area, id] = segments;
  if (family !== 'projects' || !projectId || area !== 'documents') return false;
  if (!(id ? ['GET', 'PATCH', 'DELETE'] : ['GET', 'POST']).includes(method)) return false;
  if (id) return answerOne(request, response, context, projectId, id);
  if (method === 'GET') return answerList(response, context, projectId);

  if (await refuseUnreadableBody(context)) return true;
  const fields = await readFields(request);
  const title = textField(fields.title)?.trim();
  if (!title) {
    sendError(response, 'bad_request', '`title` is required.');
    return true;
  }
  const cwd = await resolveProjectWorkspace(context, projectId);
  const workItemId = textField(fields.workItemId);
  const created = await createDocument({ ...documentFields(fields), projectId, title, workItemId, cwd });
  seenBy(context).set(created.id, created.updatedAt);
  sendData(response, created, 201);
  return true;
};

async function answerList(response: ServerResponse, { query }: RouteContext, projectId: string) {
  const workItemId = query.get('workItemId');
  if (workItemId) {
    const linked = await getDocumentForWorkItem(projectId, workItemId);
    sendData(response, linked ? [linked] : []);
    return true;
  }
  const filters = { ...listFilters(query), kind: query.get('kind') ?? undefined };
  const list = query.get('withTotal') === '1' ? listDocumentsPage : listDocuments;
  sendData(response, await list(projectId, filters));
  return true;
}

async function answerOne(
  request: IncomingMessage,
  response: ServerResponse,
  context: RouteContext,
  projectId: string,
  id: string,
): Promise<true> {
  const document = await getDocument(id);
  if (document?.projectId !== projectId) return sendNoRecord(response, 'document', id);
  const known = seenBy(context);
  if (context.method === 'GET') known.set(id, document.updatedAt);
  const asMarkdown = context.query.get('markdown') === '1';
  if (context.method === 'GET' && !asMarkdown) {
    sendData(response, document);
    return true;
  }
  if (context.method === 'PATCH' && (await refuseUnreadableBody(context))) return true;
  const cwd = await resolveProjectWorkspace(context, projectId);
  if (context.method === 'GET') {
    sendData(response, { ...document, markdown: await markdownOf(document, cwd) });
    return true;
  }
  if (context.method === 'DELETE') {
    if (!(await deleteDocument(id, cwd))) return sendNoRecord(response, 'document', id);
    sendData(response, { deleted: true, id });
    return true;
  }
  const fields = await readFields(request);
  const changes = { ...documentFields(fields), title: textField(fields.title)?.trim(), cwd };
  const rewrites = changes.markdown !== undefined;
  const basedOn = textField(fields.basedOn) ?? (rewrites ? known.get(id) : undefined);
  try {
    const changed = await updateDocument(id, changes, basedOn);
    if (!changed) return sendNoRecord(response, 'document', id);
    if (rewrites || known.get(id) === document.updatedAt) known.set(id, changed.updatedAt);
    sendData(response, changed);
  } catch (error) {
    if (!(error instanceof DocumentMovedOn)) throw error;
    sendError(response, 'bad_request', error.message, 409, { document: error.current });
  }
  return true;
}

const documentFields = (fields: Record<string, unknown>) => ({
  contentJson: textField(fields.contentJson),
  markdown: textField(fields.markdown),
  kind: clearableField(fields.kind),
  ...aboutFields(fields),
});
