import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { contentTypeFor } from '@/common/files/mime-types.pure';
import { PAGE_KEY_HEADER } from '@/common/session-cookie';
import type { Session } from '@/desktop/runtime';
import { cookiesFor, keepCookies } from '@/quarn/host/cookie-jar';
import { externalHttpForwarder } from '@/quarn/host/preview-http-forward';

/** Known to this process and, through their window objects, to the app's own pages. */
export const pageKey = randomUUID();

export interface PageFolders {
  /** What the build made of the pages. */
  built: string;
  pictures: string;
}

/**
 * Answers a session's requests for the app's own pages and lets all others through to the network.
 * Returns the function that stops it.
 */
export function interceptPages(
  session: Session,
  origin: string,
  handle: (request: Request) => Promise<Response>,
  folders: PageFolders,
): () => void {
  session.protocol.handle('http', async (request) => {
    const url = new URL(request.url);
    if (url.origin !== origin) {
      const forward = externalHttpForwarder();
      return forward ? forward(request) : session.fetch(request, { bypassCustomProtocolHandlers: true });
    }
    const file = await readyFile(folders, request, url.pathname);
    if (file) return file;
    // Cookies and who asks are the network's business, which this request never reaches. Only what shows the key asks
    // as the signed-in user.
    const isOwn = request.headers.get(PAGE_KEY_HEADER) === pageKey;
    for (const name of ['cookie', 'sec-fetch-site']) request.headers.delete(name);
    if (isOwn) {
      request.headers.set('sec-fetch-site', 'same-origin');
      request.headers.set('cookie', await cookiesFor(session, request.url));
    }
    const response = await handle(request);
    if (isOwn) await keepCookies(session, response.headers.getSetCookie(), request.url);
    return response;
  });
  return () => session.protocol.unhandle('http');
}

const BUILT = '/_next/static/';

/**
 * What a window asks for before it can show anything: its page, as it was drawn by the build, and dozens of files. None of
 * them waits for cookies or the page server, which draws only pages that have something of their address in them.
 */
async function readyFile(
  { built, pictures }: PageFolders,
  { method, headers }: Request,
  path: string,
): Promise<Response | undefined> {
  if (method !== 'GET') return undefined;
  const isPage = headers.get('accept')?.startsWith('text/html');
  const name = isPage ? `${path === '/' ? '/index' : path}.html` : path;
  const folder = isPage ? join(built, 'server/app') : pictures;
  // An address has no way up in it, and an escaped one isn't unescaped here.
  const file = path.startsWith(BUILT) ? join(built, 'static', path.slice(BUILT.length)) : join(folder, name);
  const bytes = await readFile(file).catch(() => undefined);
  return bytes && new Response(bytes, { headers: { 'content-type': contentTypeFor(name) } });
}
