import type { IncomingMessage, ServerResponse } from 'node:http';
import { isRecord } from '@/common/daemon/json.pure';
import { readAnnotationsFrom } from '@/common/design/annotations.pure';
import type { BoardRead, EditReport } from '@/common/design/design-records';
import { readEdits } from '@/common/design/read-edits.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { ensureProjectFolder } from '@/quarn/daemon/apps/project-folder';
import { DesignRefusal } from '@/quarn/daemon/design/board-files';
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
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody, relay } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import { folderFor, namedProject } from './design-files';
import { textField } from './record-fields';

/** The design board of a project: its pages, what is marked between them, changes to them, and its copy in the cloud. */
export const handleDesignPages: RouteHandler = async (request, response, context) => {
  const { method, segments, query } = context;
  const [family, door, more] = segments;
  if (family !== 'design-pages' || more) return false;
  const read = READS[`${method} ${door ?? ''}`.trim()];
  const write = WRITES[`${method} ${door ?? ''}`.trim()];
  if (!read && !write) return false;

  const call = { request, response, context };
  try {
    if (read) {
      const projectId = namedProject(response, query.get('projectId'));
      if (projectId) await read(projectId, call);
    } else if (!(await refuseUnreadableBody(context))) {
      const fields = await readFields(request);
      const projectId = namedProject(response, fields.projectId);
      if (projectId) await write!(projectId, fields, call);
    }
  } catch (error) {
    if (!(error instanceof DesignRefusal)) throw error;
    sendError(response, 'bad_request', error.message);
  }
  return true;
};

handleDesignPages.maxBodyChars = (method, [family, door]) =>
  method === 'POST' && family === 'design-pages' && door === 'asset' ? MAX_ENCODED + 10_000 : undefined;

interface Call {
  request: IncomingMessage;
  response: ServerResponse;
  context: RouteContext;
}

type Fields = Record<string, unknown>;

const READS: Readonly<Record<string, (projectId: string, call: Call) => unknown>> = {
  GET(projectId, { response }) {
    const read = readPages(folderFor(projectId));
    const annotations = readCanvas(read.root, new Set(read.pages.map(({ id }) => id)));
    sendData(response, { ...read, annotations } satisfies BoardRead);
  },
  DELETE: (projectId, { response, context }) =>
    sendData(response, deletePage(folderFor(projectId), context.query.get('id') ?? '')),
  'GET publish': relayCanvas,
  'DELETE publish': relayCanvas,
};

function relayCanvas(projectId: string, { request, response, context }: Call) {
  return relay(context, { path: canvasPath(projectId), absolute: true });
}

const WRITES: Readonly<Record<string, (projectId: string, fields: Fields, call: Call) => unknown>> = {
  async PUT(projectId, { pages }, { response, context }) {
    if (!Array.isArray(pages)) throw new DesignRefusal('Send all pages of the canvas in `pages`.');
    const project = await folderToWrite(context, projectId);
    const kept = pages.flatMap((entry) => readManifestPage(project, entry) ?? []);
    sendData(response, writePages(project, kept));
  },
  PATCH: (projectId, { id, title }, { response }) =>
    sendData(response, renamePage(folderFor(projectId), textField(id) ?? '', textField(title) ?? '')),
  async 'PUT canvas'(projectId, fields, { response, context }) {
    // Storing nothing takes everything away: a request that forgot them must not.
    if (![fields.links, fields.notes, fields.ink].some(Array.isArray))
      throw new DesignRefusal('Send the `links`, `notes` and `ink` of the canvas.');
    const project = await folderToWrite(context, projectId);
    const ids = new Set(readPages(project).pages.map(({ id }) => id));
    writeCanvas(project, readAnnotationsFrom(fields, ids));
    sendData(response, readCanvas(project));
  },
  async 'POST blank'(projectId, { title, appId }, { response, context }) {
    const project = await folderToWrite(context, projectId);
    sendData(response, createBlankPage(project, textField(title) ?? '', textField(appId)));
  },
  'POST asset'(projectId, { file, name, dataBase64 }, { response }) {
    const project = folderFor(projectId);
    const page = readManifestPage(project, { file });
    if (!page || page.missing) throw new DesignRefusal('That page is not on this computer any more.');
    const picture = { name: textField(name) ?? '', dataBase64: textField(dataBase64) ?? '' };
    sendData(response, saveDesignAsset(project, page, picture));
  },
  'POST edit'(projectId, { files }, { response }) {
    const project = folderFor(projectId);
    const entries = Array.isArray(files) ? files.filter(isRecord).slice(0, MAX_FILES_PER_SAVE) : [];
    sendData(response, { reports: entries.map((entry) => saveFile(project, entry)) });
  },
  async 'POST publish'(projectId, _, { response, context }) {
    sendData(response, await publishDesignCanvas(folderFor(projectId), projectId, context.upstream));
  },
};

const MAX_FILES_PER_SAVE = 40;

/** One page that can't be written keeps its changes on the board; the others are saved all the same. */
function saveFile(project: string, { file: named, edits: sent }: Fields): EditReport {
  const file = textField(named) ?? '';
  const edits = readEdits(sent);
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
    return { ...writeEdits(page.path, edits), file };
  } catch (error) {
    return refuse(`This page could not be saved: ${messageOf(error)}`);
  }
}

/** Made when there is none yet, and marked, so that it is found again. */
async function folderToWrite(context: RouteContext, projectId: string): Promise<string> {
  const folder = await ensureProjectFolder(context, projectId);
  if (!folder.ok) throw new DesignRefusal(folder.message);
  return folder.path;
}
