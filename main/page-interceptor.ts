import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { contentTypeFor } from '@/common/files/mime-types.pure';
import { PAGE_KEY_HEADER } from '@/common/session-cookie';
import { cookiesFor, keepCookies } from '@/quarn/host/cookie-jar';
import { externalHttpForwarder } from '@/quarn/host/preview-http-forward';
import type { Session } from './desktop';

/** Known to this process and, through their window objects, to the app's own pages. */
export const pageKey = randomUUID();

/**
 * Answers a session's requests for the app's own pages and lets all others through to the network.
 * Returns the function that stops it.
 */
export function interceptPages(
  session: Session,
  origin: string,
  handle: (request: Request) => Promise<Response>,
  /** The folder with the pages' scripts, styles and fonts. */
  built: string,
): () => void {
  session.protocol.handle('http', async (request) => {
    const url = new URL(request.url);
    if (url.origin !== origin) {
      const forward = externalHttpForwarder();
      return forward ? forward(request) : session.fetch(request, { bypassCustomProtocolHandlers: true });
    }
    const file = await builtFile(built, url.pathname);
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

/** A window asks for dozens of these before it can show anything: they don't wait for cookies and page server. */
async function builtFile(folder: string, path: string): Promise<Response | undefined> {
  if (!path.startsWith(BUILT)) return undefined;
  // An address has no way up in it, and an escaped one isn't unescaped here.
  const bytes = await readFile(join(folder, path.slice(BUILT.length))).catch(() => undefined);
  return bytes && new Response(bytes, { headers: { 'content-type': contentTypeFor(path) } });
}
