/*
 * Serves the documents of a project: listing, creating, reading, changing and deleting, with the
 * store doing the actual reading and writing. Handlers for a single document go through `find`
 * first, which ties the document to the project in the path. `create`, `show` and `change` note in
 * `seenBy` which state of a document the caller knows, and `change` later uses that note as the
 * base of a rewrite. So whether a caller has read or written a document before decides how its
 * next text is saved. A `DocumentMovedOn` from that path turns into a 409 that carries the current
 * document.
 */
import { anyText } from '@/common/daemon/json.pure';
import type { DocumentRow } from '@/common/records/project-memory';
import { WRITTEN_DOCUMENT } from '@/common/steps/run-records';
import { resolveProjectWorkspace } from '@/quarn/daemon/apps/resolve-app';
import {
  createDocument,
  DocumentMovedOn,
  deleteDocument,
  getDocument,
  getDocumentForWorkItem,
  isFromEditor,
  isFromFile,
  listDocuments,
  listDocumentsPage,
  markdownOf,
  readAnew,
  reviseDocument,
  updateDocument,
} from '@/quarn/daemon/memory/docs-store';
import { getActiveRun } from '@/quarn/daemon/runs/active-runs';
import { sentFields } from '@/quarn/daemon/server/relay';
import { Refusal, sendData, sendError } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { aboutFields, clearableField, listFilters, noRecord } from './record-fields';
import { seenByAgents } from './seen-by-agents';

/**
 * Called with a request, it gives that caller's map from document id to the row it last got or
 * wrote.
 */
const seenBy = seenByAgents<DocumentRow>();

/** What an agent writes is a result of its work, which its task hands over. The document stands in any case. */
async function handOver({ run }: Call, { id, title }: DocumentRow): Promise<void> {
  // Without a run, or once the run is no longer active, there is no sink and nothing is handed
  // over. A failing hand-over is swallowed, because the document is already stored by then.
  const sink = run && getActiveRun(run.id)?.sink;
  const data = { documentId: id };
  const artifact = { kind: 'document', location: 'cloud', title, refType: WRITTEN_DOCUMENT, data } as const;
  await sink?.createArtifact(artifact).catch(() => {});
}

/** The pages written about a project. Their markdown copies lie in the project's own folder, never in an app's. */
export const documentRoutes = routes({
  'GET /projects/:projectId/documents': list,
  'POST /projects/:projectId/documents': create,
  'GET /projects/:projectId/documents/:documentId': show,
  'PATCH /projects/:projectId/documents/:documentId': change,
  'DELETE /projects/:projectId/documents/:documentId': remove,
});

async function list({
  response,
  upstream,
  query,
  projectId,
}: Call<'GET /projects/:projectId/documents'>): Promise<void> {
  // A work item takes precedence: `kind`, `withTotal` and the other filters are ignored, and the
  // answer is a list of one document or none.
  const workItemId = query.get('workItemId');
  if (workItemId) {
    const linked = await getDocumentForWorkItem(upstream, projectId, workItemId);
    return sendData(response, linked ? [linked] : []);
  }
  const filters = { ...listFilters(query), kind: query.get('kind') ?? undefined };
  // Only the exact text "1" asks for the page; `withTotal=true` still gets the plain list.
  const read = query.get('withTotal') === '1' ? listDocumentsPage : listDocuments;
  sendData(response, await read(upstream, projectId, filters));
}

async function create(call: Call<'POST /projects/:projectId/documents'>): Promise<void> {
  const { response, projectId } = call;
  const fields = await sentFields(call);
  // Trimmed before the check, so a title of nothing but spaces is refused as well.
  const title = anyText(fields.title)?.trim();
  if (!title) throw new Refusal('`title` is required.');
  const cwd = await resolveProjectWorkspace(call, projectId);
  const workItemId = anyText(fields.workItemId);
  // The body's fields come first, so the project from the path and the checked title win over
  // anything of the same name.
  const document = { ...documentFields(fields), projectId, title, workItemId, cwd };
  const created = await createDocument(call.upstream, document);
  // The writer knows its own text, so its next rewrite needs no read in between.
  seenBy(call).set(created.id, created);
  await handOver(call, created);
  sendData(response, created, 201);
}

type DocumentCall = Call<'projectId' | 'documentId'>;

const noDocument = (id: string) => noRecord('document', id);

async function find({ upstream, projectId, documentId }: DocumentCall) {
  const document = await getDocument(upstream, documentId);
  // A missing document has no `projectId` and fails the same comparison, so a caller can't tell it
  // from one that belongs to another project.
  if (document?.projectId !== projectId) throw noDocument(documentId);
  return document;
}

async function show(call: Call<'GET /projects/:projectId/documents/:documentId'>): Promise<void> {
  const { response, query, projectId } = call;
  const found = await find(call);
  const asText = query.get('markdown') === '1';
  // The folder is looked up only when it is needed: for the markdown, or for a document that comes
  // from a file.
  const cwd = asText || isFromFile(found) ? await resolveProjectWorkspace(call, projectId) : undefined;
  const document = await readAnew(found, cwd);
  // Notes what `readAnew` returned, not what `find` did, since that is what the caller gets to
  // see.
  seenBy(call).set(document.id, document);
  sendData(response, asText ? { ...document, markdown: await markdownOf(document, cwd) } : document);
}

async function remove(call: Call<'DELETE /projects/:projectId/documents/:documentId'>): Promise<void> {
  const { id, projectId } = await find(call);
  const cwd = await resolveProjectWorkspace(call, projectId);
  // The document can disappear between `find` and here; that is answered like one that never was.
  if (!(await deleteDocument(call.upstream, id, cwd))) throw noDocument(id);
  sendData(call.response, { deleted: true, id });
}

async function change(call: Call<'PATCH /projects/:projectId/documents/:documentId'>): Promise<void> {
  const { response, projectId } = call;
  const document = await find(call);
  const fields = await sentFields(call);
  const cwd = await resolveProjectWorkspace(call, projectId);
  const changes = { ...documentFields(fields), title: anyText(fields.title)?.trim(), cwd };
  const { id } = document;
  const known = seenBy(call);
  const read = known.get(id);
  const { markdown } = changes;
  const basedOn = anyText(fields.basedOn);
  try {
    // It may know the text from an earlier turn, and the owner has written in it.
    if (call.run && !read && markdown !== undefined && isFromEditor(document))
      throw new DocumentMovedOn(document);
    // A caller that has seen the document and sends text without naming a base is measured against
    // the row it saw. A new title alone, or an explicit `basedOn`, goes through `updateDocument`.
    const isRevised = read && markdown !== undefined && !basedOn;
    const revision = isRevised
      ? await reviseDocument(call.upstream, read, { ...changes, markdown })
      : undefined;
    const changed = revision ? revision.changed : await updateDocument(call.upstream, id, changes, basedOn);
    if (!changed) throw noDocument(id);
    // A caller that sent no text and whose last read is out of date keeps its old note. If it read
    // the state of 9:00, the owner wrote at 9:05 and it now changes just the title, its next text
    // must still be compared with 9:00, or the owner's words would count as known.
    if (markdown !== undefined || read?.updatedAt === document.updatedAt)
      known.set(id, revision?.known ?? changed);
    if (markdown !== undefined) await handOver(call, changed);
    sendData(response, changed);
  } catch (error) {
    // Anything else, the not-found refusal thrown above included, goes on to the caller of this
    // handler.
    if (!(error instanceof DocumentMovedOn)) throw error;
    sendError(response, 'bad_request', error.message, 409, { document: error.current });
  }
}

/**
 * What `create` and `change` both take from a body. The title is left to them, as only `create`
 * insists on one.
 */
const documentFields = (fields: Record<string, unknown>) => ({
  contentJson: anyText(fields.contentJson),
  markdown: anyText(fields.markdown),
  kind: clearableField(fields.kind),
  ...aboutFields(fields),
});
