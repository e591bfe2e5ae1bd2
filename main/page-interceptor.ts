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
): () => void {
  session.protocol.handle('http', async (request) => {
    if (new URL(request.url).origin !== origin) {
      return session.fetch(request, { bypassCustomProtocolHandlers: true });
    }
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

async function store(session: Session, line: string, url: string): Promise<void> {
  const cookie = readSetCookie(line, url);
  if (!cookie?.name) return;
  const gone = cookie.expirationDate !== undefined && cookie.expirationDate * 1000 <= Date.now();
  await (gone ? session.cookies.remove(url, cookie.name) : session.cookies.set(cookie)).catch((error) =>
    console.warn('[Brimlet] A page could not set a cookie:', error),
  );
}
