import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { contentTypeFor } from '@/common/files/mime-types.pure';
import type { Session } from './desktop';
import { readSetCookie } from './set-cookie.pure';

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
      return session.fetch(request, { bypassCustomProtocolHandlers: true });
    }
    const file = await builtFile(built, url.pathname);
    if (file) return file;
    // Cookies are the network's business, which this request never reaches.
    if (!request.headers.has('cookie')) {
      const cookies = await session.cookies.get({ url: request.url });
      const text = cookies.map(({ name, value }) => `${name}=${value}`).join('; ');
      if (text) request.headers.set('cookie', text);
    }
    const response = await handle(request);
    for (const line of response.headers.getSetCookie()) await store(session, line, request.url);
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

async function store(session: Session, line: string, url: string): Promise<void> {
  const cookie = readSetCookie(line, url);
  if (!cookie?.name) return;
  const gone = cookie.expirationDate !== undefined && cookie.expirationDate * 1000 <= Date.now();
  await (gone ? session.cookies.remove(url, cookie.name) : session.cookies.set(cookie)).catch((error) =>
    console.warn('[Brimlet] A page could not set a cookie:', error),
  );
}
