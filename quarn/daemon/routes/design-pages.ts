/*
 * Serves a project's design board from the files in its folder, and handles the board's copy in
 * the cloud. GET and DELETE take the project from the query, the other methods from the body. Two
 * wrappers see to that and send what the handler returns, so a handler only gives a value or
 * throws a `Refusal`. Saving pages or the canvas and adding a blank page make the project's folder
 * when there is none; the rest work with the path as it is.
 */
import { anyText, isRecord } from '@/common/daemon/json.pure';
import { readAnnotationsFrom } from '@/common/design/annotations.pure';
import type { BoardRead, EditReport } from '@/common/design/design-records';
import { readOutline } from '@/common/design/page-outline.pure';
import { readEdits } from '@/common/design/read-edits.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { ensureProjectFolder } from '@/quarn/daemon/apps/project-folder';
import { readCanvas, writeCanvas } from '@/quarn/daemon/design/design-canvas-file';
import { MAX_ENCODED, saveDesignAsset, writeEdits } from '@/quarn/daemon/design/design-edit-files';
import { isEditablePage } from '@/quarn/daemon/design/design-edits.pure';
import {
  createBlankPage,
  deletePage,
  readManifestPage,
  readPages,
  renamePage,
  writePages,
} from '@/quarn/daemon/design/design-pages';
import { canvasPath, publishDesignCanvas } from '@/quarn/daemon/design/design-publish';
import { readLookTimes } from '@/quarn/daemon/design/preview-server';
import { relay, sentFields } from '@/quarn/daemon/server/relay';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Sendable, TypedResponse } from '@/quarn/daemon/server/terms';
import type { Call } from '@/quarn/daemon/server/types';
import { folderFor, namedProject } from './design-files';

/** The design board of a project: its pages, what is marked between them, changes to them, and its copy in the cloud. */
export const designPageRoutes = routes({
  'GET /design-pages': reading(readBoard),
  'PUT /design-pages': writing(savePages),
  'PATCH /design-pages': writing((projectId, { id, title }) =>
    renamePage(folderFor(projectId), anyText(id) ?? '', anyText(title) ?? ''),
  ),
  'DELETE /design-pages': reading((projectId, { query }) =>
    deletePage(folderFor(projectId), query.get('id') ?? ''),
  ),

  'PUT /design-pages/canvas': writing(saveCanvas),
  'POST /design-pages/blank': writing(async (projectId, { title, appId }, call) =>
    createBlankPage(await folderToWrite(call, projectId), anyText(title) ?? '', anyText(appId)),
  ),
  'POST /design-pages/asset': { limit: MAX_ENCODED + 10_000, answer: writing(savePicture) },
  'POST /design-pages/edit': writing(saveEdits),

  'GET /design-pages/publish': relayCanvas,
  'DELETE /design-pages/publish': relayCanvas,
  'POST /design-pages/publish': writing((projectId, _, { daemon }) =>
    publishDesignCanvas(daemon, folderFor(projectId), projectId),
  ),
});

type Fields = Record<string, unknown>;

/** A call that is answered with a `T`. */
type Asking<T> = Omit<Call, 'response'> & { response: TypedResponse<T> };

/** Answers with what is read for the project that the query names. */
function reading<T>(read: (projectId: string, call: Call) => Sendable<T> | Promise<Sendable<T>>) {
  return async (call: Asking<T>) => {
    const projectId = namedProject(call.query.get('projectId'));
    sendData(call.response, await read(projectId, call));
  };
}

/** Answers with what comes of a change to the project that the body names. */
function writing<T>(
  write: (projectId: string, fields: Fields, call: Call) => Sendable<T> | Promise<Sendable<T>>,
) {
  return async (call: Asking<T>) => {
    // The body is read here and handed on as fields, so a handler has no need to read the request
    // itself. The project is checked before the handler runs.
    const fields = await sentFields(call);
    sendData(call.response, await write(namedProject(fields.projectId), fields, call));
  };
}

function relayCanvas(call: Call) {
  return relay(call, { path: canvasPath(namedProject(call.query.get('projectId'))), absolute: true });
}

async function readBoard(projectId: string): Promise<BoardRead> {
  // Fetched once for the whole board; what comes back is a function that is then asked for each
  // page by its path.
  const lookAt = await readLookTimes();
  const read = readPages(folderFor(projectId));
  const pages = read.pages.map((page) => ({ ...page, lookAt: lookAt(page.path) }));
  return { ...read, pages, annotations: readCanvas(read.root, new Set(pages.map(({ id }) => id))) };
}

async function savePages(projectId: string, { pages }: Fields, call: Call) {
  if (!Array.isArray(pages)) throw new Refusal('Send all pages of the canvas in `pages`.');
  const project = await folderToWrite(call, projectId);
  // An entry that `readManifestPage` can't use is dropped without a refusal: three entries with
  // one unusable write two pages.
  return writePages(
    project,
    pages.flatMap((entry) => readManifestPage(project, entry) ?? []),
  );
}

/**
 * One array among the three is enough: `{ notes: [] }` is stored, while `{}` is refused before a
 * folder is made.
 */
async function saveCanvas(projectId: string, fields: Fields, call: Call) {
  // Storing nothing takes everything away: a request that forgot them must not.
  if (![fields.links, fields.notes, fields.ink].some(Array.isArray))
    throw new Refusal('Send the `links`, `notes` and `ink` of the canvas.');
  const project = await folderToWrite(call, projectId);
  // The ids come from the pages on disk and not from the request, so what is sent is read against
  // pages that the project really lists.
  const ids = new Set(readPages(project).pages.map(({ id }) => id));
  writeCanvas(project, readAnnotationsFrom(fields, ids));
  // Answers with what the file holds after the write, so the board learns what was kept and not
  // just what it sent.
  return readCanvas(project);
}

function savePicture(projectId: string, { file, name, dataBase64 }: Fields) {
  // No folder is made here, because a picture belongs to a page that must already be on this
  // computer.
  const project = folderFor(projectId);
  const page = readManifestPage(project, { file });
  if (!page || page.missing) throw new Refusal('That page is not on this computer any more.');
  const picture = { name: anyText(name) ?? '', dataBase64: anyText(dataBase64) ?? '' };
  return saveDesignAsset(project, page, picture);
}

function saveEdits(projectId: string, { files }: Fields) {
  const project = folderFor(projectId);
  // Entries that aren't records go first, then the limit applies: 45 usable entries give 40
  // reports, and the last five are neither saved nor reported.
  const entries = Array.isArray(files) ? files.filter(isRecord).slice(0, MAX_FILES_PER_SAVE) : [];
  return { reports: entries.map((entry) => saveFile(project, entry)) };
}

/**
 * Stands below its use, which works because `saveEdits` runs only when a request comes, long after
 * the module has loaded.
 */
const MAX_FILES_PER_SAVE = 40;

/** One page that can't be written keeps its changes on the board; the others are saved all the same. */
function saveFile(project: string, { file: named, edits: sent, shown }: Fields): EditReport {
  const file = anyText(named) ?? '';
  const edits = readEdits(sent);
  // Gives the same reason for each edit sent: with three edits the report says 0 applied and lists
  // three refused nodes. The board can therefore treat a page refused as a whole like single
  // refused edits.
  const refuse = (reason: string): EditReport => ({
    file,
    applied: 0,
    changed: false,
    refused: edits.map(({ nodeId }) => ({ nodeId, reason })),
  });
  const page = readManifestPage(project, { file });
  if (!page || page.missing) return refuse('That page is not on this computer any more.');
  if (!isEditablePage(page.path)) return refuse('Only HTML pages can be changed here.');
  try {
    // `file` comes after the spread, so the report carries the name that the request used, just as
    // a refusal does. A missing `shown` stays undefined and isn't turned into an outline.
    return { ...writeEdits(page.path, edits, shown === undefined ? undefined : readOutline(shown)), file };
  } catch (error) {
    return refuse(`This page could not be saved: ${messageOf(error)}`);
  }
}

/** Made when there is none yet, and marked, so that it is found again. */
async function folderToWrite(call: Call, projectId: string): Promise<string> {
  const folder = await ensureProjectFolder(call.daemon, projectId);
  // Throwing here ends the request before the handler writes, so callers can rely on the path they
  // get.
  if (!folder.ok) throw new Refusal(folder.message);
  return folder.path;
}
