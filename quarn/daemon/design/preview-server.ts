import { randomBytes } from 'node:crypto';
import { constants, createReadStream, existsSync, statSync } from 'node:fs';
import { access, readFile, realpath, stat } from 'node:fs/promises';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { homedir } from 'node:os';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { FLOW_PARAMETER, INSPECT_PARAMETER, nonceIn } from '@/common/design/frame-messages';
import { contentTypeFor } from '@/common/files/mime-types.pure';
import { APP_MARKER } from '@/quarn/daemon/server/folder-markers';
import { isInside, resolveInside } from '@/system/safe-path';
import { isFromSameUser } from '@/system/same-user';
import { injectFlowBridge } from './flow-script';
import { injectInspector } from './inspector-script';
import { partOfFile, pathOfRequest, refusedByPreview } from './preview-files.pure';

/**
 * Pages that agents wrote, each project folder on an origin of its own: so its links work as they are, those that begin
 * at the root too, and no page reaches the daemon or another project.
 *
 * All users of a computer and all pages in its browsers reach its ports. So the origin has a name that can't be guessed,
 * and only the owner's programs that were given it are answered.
 */

const MAX_ROOTS = 8;
const ROOT_MARKERS = [APP_MARKER, 'package.json', 'pyproject.toml', '.git'];
const MOST_STEPS_UP = 8;
const MOST_SERVED = 1_000;

interface PreviewRoot {
  server: Server;
  origin: Promise<string>;
  /** The files that were asked for, also those that are missing: the agent may be about to add them. */
  served: Set<string>;
  /** The pages that were opened here, the latest last. Whatever else was asked for is part of one, such as a chart in a frame. */
  opened: Set<string>;
}

/** By folder, the one that was asked for last at the end. */
const roots = new Map<string, PreviewRoot>();

/** The folder that is "/" for a page: its project's, else its own; never the home folder. */
export function previewRootFor(file: string, home = homedir()): string {
  const own = dirname(resolve(file));
  let folder = own;
  for (let step = 0; step < MOST_STEPS_UP && folder !== home && folder !== dirname(folder); step++) {
    if (ROOT_MARKERS.some((marker) => existsSync(join(folder, marker)))) return folder;
    folder = dirname(folder);
  }
  return own;
}

export function previewOriginFor(dir: string): Promise<string> {
  const folder = resolve(dir);
  const known = roots.get(folder);
  if (known) {
    roots.delete(folder);
    roots.set(folder, known);
    return known.origin;
  }
  if (!statSync(folder, { throwIfNoEntry: false })?.isDirectory()) {
    return Promise.reject(new Error(`No folder to preview at ${folder}`));
  }
  while (roots.size >= MAX_ROOTS) stopPreviewRoot(roots.keys().next().value!);

  const name = `${randomBytes(16).toString('hex')}.localhost`;
  const server = createServer(async (request, response) => {
    const { method, url, headers } = request;
    if (headers.host?.split(':', 1)[0] !== name || !(await isOwners(request.socket))) {
      return refuse(response, 403, 'Only Brimlet shows this.');
    }
    if (method !== 'HEAD' && method !== 'GET') return refuse(response, 405, 'Only GET here.');
    foldersServed(folder)
      .then((folders) => serve(folder, url ?? '/', request, response, folders))
      .catch(() => refuse(response, 500, 'Preview failed.'));
  });
  const origin = new Promise<string>((opened, failed) => {
    server.once('error', (error) => {
      roots.delete(folder);
      failed(error);
    });
    server.listen(0, '127.0.0.1', () => {
      opened(`http://${name}:${(server.address() as AddressInfo).port}`);
    });
  });
  roots.set(folder, { server, origin, served: new Set(), opened: new Set() });
  return origin;
}

/** Where a page of this computer can be opened, and the folder that is "/" for it. */
export async function previewAddressOf(file: string): Promise<{ url: string; root: string }> {
  const root = previewRootFor(file);
  const origin = await previewOriginFor(root);
  const page = await realpath(file);
  const { opened } = roots.get(root) ?? {};
  opened?.delete(page);
  opened?.add(page);
  const way = relative(root, resolve(file)).split(/[\\/]/).map(encodeURIComponent).join('/');
  return { url: `${origin}/${way}`, root };
}

const isPage = (file: string) => contentTypeFor(file).startsWith('text/html');
const isLook = (file: string) => /^text\/(css|javascript)\b/.test(contentTypeFor(file));

/** When files of some kinds that were asked for in a folder were last changed. */
async function servedChangedAt(folder: string, isWanted: (file: string) => boolean): Promise<number> {
  const files = [...(roots.get(folder)?.served ?? [])].filter(isWanted);
  const found = await Promise.all(files.map((file) => stat(file).catch(() => null)));
  return Math.max(0, ...found.flatMap((entry) => (entry?.isFile() ? entry.mtimeMs : [])));
}

/** When any page of a folder that was shown has last been changed, and when anything that they use. */
export async function shownChangedAt(dir: string): Promise<{ pages: number; used: number }> {
  const folder = resolve(dir);
  // Nobody can tell which page asked: their frames have no address.
  const wasOpened = (file: string) => roots.get(folder)?.opened.has(file) ?? false;
  const pages = await servedChangedAt(folder, wasOpened);
  return { pages, used: await servedChangedAt(folder, (file) => !wasOpened(file)) };
}

/** Tells of a page when a stylesheet or script was last changed that it shares with others; 0 while none is shown. */
export async function readLookTimes(): Promise<(page: string) => number> {
  const times = await Promise.all(
    [...roots.keys()].map(async (folder) => ({ folder, at: await servedChangedAt(folder, isLook) })),
  );
  // A page belongs to the nearest folder above it.
  times.sort((one, other) => other.folder.length - one.folder.length);
  return (page) => times.find(({ folder }) => isInside(folder, page))?.at ?? 0;
}

/** Asked once for each connection: it takes a moment, and a page has many files. */
const owners = new WeakMap<Socket, Promise<boolean>>();

function isOwners(socket: Socket): Promise<boolean> {
  const known = owners.get(socket) ?? isFromSameUser(socket).catch(() => false);
  owners.set(socket, known);
  return known;
}

function stopPreviewRoot(folder: string): void {
  const root = roots.get(folder);
  roots.delete(folder);
  root?.server.close();
  root?.server.closeAllConnections();
}

export function stopAllPreviewRoots(): void {
  for (const folder of [...roots.keys()]) stopPreviewRoot(folder);
}

const HEADERS = { 'cache-control': 'no-store', 'x-content-type-options': 'nosniff' };

/**
 * What a page may load from here though its frame has an origin that nobody can name: fonts and modules, which it uses
 * without seeing what is in the file. No page reads any other file of the project. For a window of the app the process
 * asks, and doesn't know what for; then the kind of file has to do.
 */
function isUsedUnread(dest: unknown, type: string): boolean {
  return dest === undefined ? /^(font|text\/javascript)\b/.test(type) : dest === 'font' || dest === 'script';
}

/** Never both: the inspector takes every click, so that no link could be reported. */
function scriptAskedFor(url: string): ((html: string) => string) | undefined {
  const inspect = nonceIn(url, INSPECT_PARAMETER);
  if (inspect) return (html) => injectInspector(html, inspect);
  const flow = nonceIn(url, FLOW_PARAMETER);
  return flow ? (html) => injectFlowBridge(html, flow) : undefined;
}

/**
 * The folders in which a file is looked for, the project's first. Some pages are written for a server that shows only the
 * folder in which they lie, such as `public`.
 */
async function foldersServed(root: string): Promise<string[]> {
  const top = await realpath(root);
  const pages = [...(roots.get(root)?.opened ?? [])].reverse();
  const above = pages.flatMap((page) => {
    const names = relative(top, dirname(page)).split(sep);
    return names.map((_, at) => join(...names.slice(0, at + 1)));
  });
  return [...new Set(['.', ...above])];
}

async function serve(
  root: string,
  url: string,
  request: IncomingMessage,
  response: ServerResponse,
  [folder = '.', ...others]: readonly string[],
): Promise<void> {
  const path = pathOfRequest(url);
  const wanted = path === null ? undefined : await resolveInside(root, join(folder, path));
  if (!wanted) return refuse(response, 403, 'Outside this preview.');
  // A link may give a hidden file a harmless name.
  const real = await realpath(wanted).catch(() => wanted);
  const [asked, meant] = [relative(root, wanted), relative(await realpath(root), real)];
  if (refusedByPreview(asked) || refusedByPreview(meant)) {
    return refuse(response, 403, 'A preview does not serve this kind of file.');
  }
  const found = await stat(real).catch(() => null);
  const { served, opened } = roots.get(root) ?? {};
  if (served && served.size < MOST_SERVED) served.add(real);
  // Whoever went on from a page is back on it by now, and what is part of it is asked for again.
  if (served && opened?.has(real)) {
    for (const file of served) if (isPage(file) && !opened.has(file)) served.delete(file);
  }
  const index = found?.isDirectory() ? join(asked, 'index.html') : null;
  if (!found || (index && !existsSync(join(root, index)))) {
    if (others.length > 0) return serve(root, url, request, response, others);
    return refuse(response, 404, found ? 'No index here.' : 'No such file.');
  }
  if (index) {
    return serve(root, encodeURIComponent(index) + (/\?.*/s.exec(url)?.[0] ?? ''), request, response, []);
  }
  // Opening a pipe would wait for whoever writes into it.
  const unreadable = !found.isFile() || (await access(real, constants.R_OK).catch(() => true));
  if (unreadable) return refuse(response, 404, 'Could not read that.');
  const type = contentTypeFor(wanted);
  const withScript = type.startsWith('text/html') ? scriptAskedFor(url) : undefined;
  if (withScript) {
    const page = Buffer.from(withScript(await readFile(real, 'utf8')));
    response.writeHead(200, { ...HEADERS, 'content-type': type, 'content-length': page.length });
    return void response.end(request.method === 'HEAD' ? undefined : page);
  }
  // A recording can be larger than memory, and a player jumps around in it.
  const part = partOfFile(request.headers.range, found.size);
  if (part === 'beyond') {
    response.setHeader('content-range', `bytes */${found.size}`);
    return refuse(response, 416, 'The file is shorter.');
  }
  const { start, end } = part ?? { start: 0, end: found.size - 1 };
  response.writeHead(part ? 206 : 200, {
    ...HEADERS,
    'content-type': type,
    'content-length': end - start + 1,
    'accept-ranges': 'bytes',
    ...(isUsedUnread(request.headers['sec-fetch-dest'], type) && { 'access-control-allow-origin': 'null' }),
    ...(part && { 'content-range': `bytes ${start}-${end}/${found.size}` }),
  });
  if (request.method === 'HEAD' || found.size === 0) return void response.end();
  // Whoever looked at it may have gone.
  await pipeline(createReadStream(real, { start, end }), response).catch(() => response.destroy());
}

function refuse(response: ServerResponse, status: number, text: string): void {
  if (!response.headersSent) {
    response.writeHead(status, { 'content-type': 'text/plain; charset=utf-8', 'cache-control': 'no-store' });
  }
  response.end(text);
}
