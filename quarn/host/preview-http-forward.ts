import { Readable } from 'node:stream';
import { SESSION_COOKIE } from '@/common/session-cookie';
import { net, type Session } from '@/main/desktop';
import { cookiesFor, keepCookies } from './cookie-jar';

/**
 * The app's own pages are answered inside the process, which for that takes every "http" request of their window, also
 * those of the apps that previews show. These go on to the network from here. What the browser does by itself for
 * requests that it sends has to be done by hand: cookies come along, and those of the answer are kept.
 */

type Forward = (request: Request) => Promise<Response>;

const hook = globalThis as { __quarnForwardExternalHttp?: Forward };

/** Forwards the foreign requests of a session from now on. Returns the function that ends it. */
export function installExternalHttpForwarder(session: Session): () => void {
  const forward: Forward = (request) => forwardExternalHttp(request, session);
  hook.__quarnForwardExternalHttp = forward;
  return () => {
    if (hook.__quarnForwardExternalHttp === forward) hook.__quarnForwardExternalHttp = undefined;
  };
}

/** The installed forwarder, for whoever takes a request that isn't its own. */
export const externalHttpForwarder = (): Forward | undefined => hook.__quarnForwardExternalHttp;

/**
 * Cookies don't tell ports apart: every server at "localhost" would be sent the user's own session with Brimlet, and
 * could replace it.
 */
const isTheirs = (name: string) => !name.startsWith(SESSION_COOKIE);

export async function forwardExternalHttp(request: Request, session: Session): Promise<Response> {
  const headers = new Headers(request.headers);
  for (const name of SET_BY_NETWORK) headers.delete(name);
  const cookies = headers.has('cookie') ? '' : await cookiesFor(session, request.url, isTheirs);
  if (cookies) headers.set('cookie', cookies);
  const response = await send(request, headers, session);
  await keepCookies(session, response.headers.getSetCookie(), request.url, isTheirs);
  return response;
}

const SET_BY_NETWORK = ['connection', 'content-length', 'host', 'keep-alive', 'transfer-encoding', 'upgrade'];
const WITHOUT_BODY = new Set([204, 205, 304]);

/**
 * A redirect is handed back: the browser follows it, so that a page knows its true address and cookies set on the way
 * count. The runtime's `fetch` can only follow it unseen or fail.
 */
async function send({ method, url, body }: Request, headers: Headers, session: Session): Promise<Response> {
  const outgoing = net.request({
    method,
    url,
    session,
    redirect: 'manual',
    bypassCustomProtocolHandlers: true,
  });
  for (const [name, value] of headers) outgoing.setHeader(name, value);
  const answer = new Promise<Response>((done, failed) => {
    outgoing.on('error', failed);
    outgoing.on('redirect', (status, _method, location, fields) => {
      const given = Object.entries(fields).flatMap(([name, values]) =>
        [values].flat().map((value): [string, string] => [name, value]),
      );
      const answered = new Headers(given);
      answered.set('location', location);
      done(new Response(null, { status, headers: answered }));
    });
    outgoing.on('response', (incoming) => {
      const answered = new Headers();
      const { rawHeaders, statusCode: status, statusMessage: statusText } = incoming;
      for (let at = 0; at < rawHeaders.length; at += 2) {
        answered.append(rawHeaders[at]!, rawHeaders[at + 1]!);
      }
      const stream = incoming as unknown as Readable;
      const empty = method === 'HEAD' || WITHOUT_BODY.has(status);
      if (empty) stream.resume();
      // A page that goes away ends what it was still being sent.
      else stream.once('close', () => outgoing.abort());
      const content = empty ? null : (Readable.toWeb(stream) as unknown as BodyInit);
      done(new Response(content, { status, statusText, headers: answered }));
    });
  });
  // It can fail while there is still something to send.
  answer.catch(() => {});
  try {
    if (body) for await (const part of body) outgoing.write(Buffer.from(part));
  } catch (error) {
    outgoing.abort();
    throw error;
  }
  outgoing.end();
  return answer;
}
