import { given, recordOf } from '@/common/daemon/json.pure';
import { blocksToMarkdown } from '@/common/memory/blocks-markdown.pure';
import { normalizeDocKind } from '@/common/memory/doc-kinds';
import type { EditorBlock } from '@/common/memory/editor-blocks';
import { type DocumentChanges, DocumentRow, type RecordPage } from '@/common/records/project-memory';
import { readAs } from '@/common/records/schema';
import { joinLists } from '@/common/text/join-lists.pure';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { serialQueue } from '@/system/serial-queue';
import {
  askCloud,
  askIfThere,
  createInCloud,
  type ListFilters,
  listQuery,
  readPage,
  readRows,
} from './cloud-records';
import { markdownToBlocks } from './markdown-blocks';
import { type MirrorFolder, readMirror, removeMirror, writeMirror } from './mirror-files';
import { reviseBlocks } from './revise-blocks';

/**
 * The pages that people and agents write about a project. The cloud keeps each as the editor's blocks; whoever sends
 * markdown along, or markdown alone, also gets it as a file in the project's folder.
 */
export interface DocumentFields extends DocumentChanges {
  /** The project's folder, where it has one on this computer. */
  cwd?: string;
}

export interface NewDocument extends DocumentFields {
  projectId: string;
  title: string;
  workItemId?: string;
}

export type DocumentFilters = ListFilters & { kind?: string };

const DOCS: MirrorFolder = { path: '.brimlet/docs', what: 'document' };
const at = (id: string) => `/documents${upstreamPath(id)}`;
/** By document: whoever looks at what is there before writing must not be overtaken in between. */
const writes = serialQueue();

/** Somebody else wrote since the caller last read. */
export class DocumentMovedOn extends Error {
  constructor(readonly current: DocumentRow) {
    super('This document was changed elsewhere in the meantime. Read it again, then save.');
  }
}

export async function createDocument(upstream: UpstreamLike, document: NewDocument): Promise<DocumentRow> {
  const { projectId, workItemId, title, contentJson, markdown, cwd } = document;
  const blocks = readBlocks(contentJson) ?? newBlocks(markdown ?? '');
  const body = { workItemId, title, contentJson: blocks, ...metaOf(document) };
  const request = { path: '/documents', query: { project: projectId }, body, changes: [] };
  const row = await createInCloud(upstream, 'create document', DocumentRow, request);
  return withFile(upstream, row, markdown, cwd);
}

/** Writes the document's file, where it has one. Only now: agents read it, and it says what the document says. */
async function withFile(
  upstream: UpstreamLike,
  row: DocumentRow,
  markdown: string | undefined,
  cwd: string | undefined,
): Promise<DocumentRow> {
  const filePath = markdown === undefined ? undefined : await writeMirror(cwd, DOCS, row.id, markdown);
  if (!filePath || filePath === row.filePath) return row;
  const named = await askCloud(upstream, `update document ${row.id}`, {
    path: at(row.id),
    method: 'PATCH',
    body: { filePath },
    changes: [],
  }).catch(() => undefined);
  return readAs(DocumentRow, named) ?? { ...row, filePath };
}

/** Latest change first. */
export async function listDocuments(
  upstream: UpstreamLike,
  projectId: string,
  filters: DocumentFilters = {},
): Promise<DocumentRow[]> {
  const query = listQuery(projectId, filters);
  const answer = await askCloud(upstream, 'list documents', { path: '/documents', query });
  return readRows(DocumentRow, answer);
}

/** For lists that say how many there are in all. */
export async function listDocumentsPage(
  upstream: UpstreamLike,
  projectId: string,
  filters: DocumentFilters = {},
): Promise<RecordPage<DocumentRow>> {
  const query = { ...listQuery(projectId, filters), withTotal: 1 };
  const answer = await askCloud(upstream, 'list documents', { path: '/documents', query });
  return readPage(DocumentRow, answer, filters);
}

export async function getDocument(upstream: UpstreamLike, id: string): Promise<DocumentRow | undefined> {
  const answer = await askIfThere(upstream, `get document ${id}`, { path: at(id) });
  return readAs(DocumentRow, answer?.data);
}

/** A card of the board has at most one document. */
export async function getDocumentForWorkItem(
  upstream: UpstreamLike,
  projectId: string,
  workItemId: string,
): Promise<DocumentRow | undefined> {
  const query = { project: projectId, workItemId, limit: 1 };
  const task = `resolve the document for work item ${workItemId}`;
  const answer = await askCloud(upstream, task, { path: '/documents', query });
  return readRows(DocumentRow, answer)[0];
}

/**
 * Changes what is given and nothing else. A caller that names the state it started from, by its `updatedAt`, never
 * writes over a newer one.
 */
export const updateDocument = (
  upstream: UpstreamLike,
  id: string,
  changes: DocumentFields,
  basedOn?: string,
) => writes(id, () => change(upstream, id, changes, basedOn));

async function change(
  upstream: UpstreamLike,
  id: string,
  changes: DocumentFields,
  basedOn: string | undefined,
): Promise<DocumentRow | undefined> {
  const document = await getDocument(upstream, id);
  if (!document) return undefined;
  if (basedOn !== undefined && basedOn !== document.updatedAt)
    throw new DocumentMovedOn(await readAnew(document, changes.cwd));
  const { title, contentJson, markdown, cwd } = changes;
  const revised = async (text: string) => {
    const before = await readAnew(document, cwd);
    return reviseBlocks(readBlocks(before.contentJson) ?? [], text);
  };
  const blocks = readBlocks(contentJson) ?? (markdown === undefined ? undefined : await revised(markdown));
  const body = given({ title, contentJson: blocks, ...metaOf(changes) });
  if (Object.keys(body).length === 0) return document;
  const answer = await askCloud(upstream, `update document ${id}`, {
    path: at(id),
    method: 'PATCH',
    body,
    changes: [],
  });
  return withFile(upstream, readAs(DocumentRow, answer) ?? document, markdown, cwd);
}

/**
 * Writes a text anew for somebody who read the document a while ago: what others changed elsewhere in it since stays. Refuses
 * where both rewrote the same words. `known` is the document as its writer knows it now, without what others wrote.
 */
export async function reviseDocument(
  upstream: UpstreamLike,
  read: DocumentRow,
  changes: DocumentFields & { markdown: string },
): Promise<{ changed: DocumentRow | undefined; known: DocumentRow | undefined }> {
  const before = readBlocks(read.contentJson) ?? [];
  const own = reviseBlocks(before, changes.markdown);
  let now = read;
  let joined: DocumentChanges = {};
  for (;;) {
    try {
      const changed = await updateDocument(upstream, read.id, { ...changes, ...joined }, now.updatedAt);
      return { changed, known: now === read ? changed : { ...read, contentJson: JSON.stringify(own) } };
    } catch (error) {
      if (!(error instanceof DocumentMovedOn)) throw error;
      now = error.current;
      const all = joinLists(before, own, readBlocks(now.contentJson) ?? [], (block) =>
        blocksToMarkdown([block]),
      );
      if (all.clashes) throw error;
      joined = { contentJson: JSON.stringify(all.joined), markdown: blocksToMarkdown(all.joined) };
    }
  }
}

/** Gives false when there was none. */
export async function deleteDocument(
  upstream: UpstreamLike,
  id: string,
  projectDir: string | undefined,
): Promise<boolean> {
  const document = await getDocument(upstream, id);
  if (!document) return false;
  const request = { path: at(id), method: 'DELETE', changes: [] };
  if (!(await askIfThere(upstream, `delete document ${id}`, request))) return false;
  // Only now: nothing would write the file again if the document stayed.
  if (document.filePath && projectDir) await removeMirror(projectDir, document.filePath, id).catch(() => {});
  return true;
}

type Stored = Pick<DocumentRow, 'filePath' | 'contentJson'>;

/**
 * A document's text as markdown: the file in the project's folder while it says what the document says, since that is
 * what its author wrote; else what the blocks say.
 */
export const markdownOf = async (document: Stored, projectDir?: string): Promise<string> =>
  (await writtenText(document, projectDir)) ?? blocksToMarkdown(JSON.parse(document.contentJson));

/** Blocks that an older version made of the document's file, as they are made today: its dates were the items of a list. */
export async function readAnew(document: DocumentRow, projectDir?: string): Promise<DocumentRow> {
  const written = await writtenText(document, projectDir);
  return written === undefined ? document : { ...document, contentJson: JSON.stringify(newBlocks(written)) };
}

/** Whether a person has written in the document: the blocks that the editor has saved have ids. */
export const isFromEditor = ({ contentJson }: Pick<Stored, 'contentJson'>): boolean =>
  readBlocks(contentJson)?.some((block) => recordOf(block).id) ?? false;

/** Whether the blocks were made of the document's file. */
export const isFromFile = (document: Stored): boolean =>
  Boolean(document.filePath && readBlocks(document.contentJson) && !isFromEditor(document));

async function writtenText(document: Stored, projectDir?: string): Promise<string | undefined> {
  const { filePath, contentJson } = document;
  if (!filePath || !projectDir || !isFromFile(document)) return undefined;
  const written = await readMirror(projectDir, filePath);
  return written !== undefined && isCurrent(written, readBlocks(contentJson)) ? written : undefined;
}

/**
 * Whether blocks still say what a text does. Older versions made plainer ones: their sub-items and numbers, dates such as "17. May"
 * and stars between letters are only in the file.
 */
function isCurrent(text: string, blocks: unknown): boolean {
  const words = (read: unknown) => blocksToMarkdown(read).replace(/[\s*_\\]+/g, '');
  return [newBlocks, unnumberedBlocks, plainBlocks].some((read) => words(read(text)) === words(blocks));
}

/** A new document reads as if its text had been added to an old one: with boxes to tick, links and sub-items. */
const newBlocks = (markdown: string) => reviseBlocks([], markdown);
/** As they were while each line with a number was an item, and each list began at 1. */
const unnumberedBlocks = (markdown: string): unknown =>
  JSON.parse(
    JSON.stringify(
      reviseBlocks([], markdown, () => true),
      (key, value) => (key === 'start' ? undefined : value),
    ),
  );
const plainBlocks = (markdown: string) => markdownToBlocks(markdown, () => true);

/** Only what the caller set: a new title must not wipe the labels. */
const metaOf = ({ labels, webAppId, infraRefs, kind }: DocumentFields) =>
  given({ labels, webAppId, infraRefs, kind: kind === undefined ? undefined : normalizeDocKind(kind) });

/** Nothing for what is no list of blocks: it must not wipe a document. */
function readBlocks(json: string | undefined): EditorBlock[] | undefined {
  try {
    const blocks: unknown = json === undefined ? undefined : JSON.parse(json);
    return Array.isArray(blocks) ? blocks : undefined;
  } catch {
    return undefined;
  }
}
