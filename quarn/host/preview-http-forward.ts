import { request as httpRequest, type IncomingMessage } from 'node:http';
import { Readable } from 'node:stream';
import { ownOrigin } from '@/common/apps/preview-address.pure';
import { SESSION_COOKIE } from '@/common/session-cookie';
import { isLoopbackHost } from '@/common/text/web-address.pure';
import { net, type Session } from '@/desktop/runtime';
import { lookupHere } from '@/system/loopback';
import { cookiesFor, keepCookies } from './cookie-jar';
import {
  ensurePreviewReachable,
  isRegisteredPreview,
  patchQuarnPreviewResponseHeaders,
} from './preview-headers';

/**
 * The app's own pages are answered inside the process, which for that takes every "http" request of their window, also
 * those of the apps that previews show. These go on to the network from here. What the browser does by itself for
 * requests that it sends has to be done by hand: it says who asks, cookies come along, and those of the answer are kept.
 */

/** What the runtime adds: whose page asks, and nothing where the browser itself does. */
type Asked = Request & { initiatorOrigin?: string };
type Forward = (request: Asked) => Promise<Response>;

const hook = globalThis as { __quarnForwardExternalHttp?: Forward };

/** Forwards the foreign requests of a session from now on. Returns the function that ends it. */
export function installExternalHttpForwarder(session: Session, desktopOrigin: string): () => void {
  const forward: Forward = (request) => forwardExternalHttp(request, session, desktopOrigin);
  hook.__quarnForwardExternalHttp = forward;
  const { webRequest } = session;
  // Sockets don't come this way: the browser opens them itself.
  webRequest.onBeforeSendHeaders({ urls: ['ws://*/*'] }, ({ url, requestHeaders }, proceed) => {
    const { Origin: asker } = requestHeaders;
    const isOther = asker && isOtherHere(asker, url.replace(/^ws/, 'http'));
    proceed({ requestHeaders: isOther ? { ...requestHeaders, Origin: ownOrigin(asker) } : requestHeaders });
  });
  return () => {
    webRequest.onBeforeSendHeaders(null);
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

export async function forwardExternalHttp(
  request: Asked,
  session: Session,
  desktopOrigin: string,
  /** Who asks, where that is known already. */
  known?: string,
): Promise<Response> {
  const { url, method } = request;
  const headers = new Headers(request.headers);
  for (const name of SET_BY_NETWORK) headers.delete(name);
  const asker = askerOf(request, headers) ?? known;
  const own = asker && isOtherHere(asker, url) ? ownOrigin(asker) : asker;
  if (own) headers.set('origin', own);
  // In a browser tab both are the same, which asks nobody.
  const isItself = own !== asker && own === new URL(url).origin;
  if (isItself && method === 'OPTIONS' && headers.has('access-control-request-method'))
    return new Response(null, { status: 204, headers: allowing(asker!, headers) });
  const cookies = headers.has('cookie') ? '' : await cookiesFor(session, url, isTheirs);
  if (cookies) headers.set('cookie', cookies);

  const body = request.body && Buffer.from(await request.arrayBuffer());
  const answer = isLoopbackHost(new URL(url).hostname)
    ? await askRestarting(url, method, headers, body)
    : await askNetwork(url, method, headers, body, session);
  await keepCookies(session, answer.fields['set-cookie'] ?? [], url, isTheirs);
  const reader = asker ? undefined : readerOf(request, answer);
  if (reader) {
    answer.stream?.destroy();
    return forwardExternalHttp(request, session, desktopOrigin, reader);
  }

  const fields = isRegisteredPreview(url)
    ? patchQuarnPreviewResponseHeaders(answer.fields, desktopOrigin)
    : answer.fields;
  const named = fields['access-control-allow-origin'];
  if (isItself) Object.assign(fields, listed(allowing(asker!, headers, Object.keys(fields))));
  else if (asker && own !== asker && named?.[0] === own) fields['access-control-allow-origin'] = [asker];
  const given = Object.entries(fields).flatMap(([name, values]) =>
    values.map((value): [string, string] => [name, value]),
  );
  const empty = method === 'HEAD' || WITHOUT_BODY.has(answer.status);
  if (empty) answer.stream?.resume();
  const content = empty || !answer.stream ? null : (Readable.toWeb(answer.stream) as unknown as BodyInit);
  return new Response(content, { status: answer.status, statusText: answer.statusText, headers: given });
}

const isRead = (method: string) => method === 'GET' || method === 'HEAD';

const originOf = (address: string) => URL.parse(address)?.origin;

/** Whether a server of this computer is asked by a page of another one. */
const isOtherHere = (asker: string, url: string) =>
  asker !== originOf(url) && isLoopbackHost(new URL(url).hostname);

/** What a server says that lets a page of another origin read its answer. */
const allowing = (asker: string, asked: Headers, fields: string[] = []): Record<string, string> => ({
  'access-control-allow-origin': asker,
  'access-control-allow-credentials': 'true',
  'access-control-expose-headers': fields.join(', '),
  'access-control-allow-methods': asked.get('access-control-request-method') ?? 'GET',
  'access-control-allow-headers': asked.get('access-control-request-headers') ?? '',
});

const listed = (fields: Record<string, string>) =>
  Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, [value]]));

/** What a page only shows, whoever it is from: other pages, by the words of the browser itself, and pictures and styles. */
const FRAMED = /^text\/html,application\/xhtml\+xml,/;
const PLACED = /^(image\/|text\/css)/;

/**
 * A browser names the page that sends something, and that which reads from another server. Apps refuse what is sent to them
 * without saying from where: it could be another site's forgery.
 */
function askerOf({ method, url, referrer, initiatorOrigin }: Asked, headers: Headers): string | undefined {
  const page = /^https?:/.test(referrer) ? originOf(referrer) : undefined;
  if (page) headers.set('referer', referrer);
  const named = headers.get('origin');
  if (named) return named;
  if (!isRead(method)) return initiatorOrigin ?? page;
  const isOwn = initiatorOrigin === originOf(url);
  const accept = headers.get('accept') ?? '';
  return isOwn || FRAMED.test(accept) || PLACED.test(accept) ? undefined : initiatorOrigin;
}

/**
 * A page may want to read a picture, to draw on it for one, and nothing in its request tells that. A server that lets only some
 * do so says that its answer depends on who asks: then it is told.
 */
function readerOf({ url, headers, initiatorOrigin }: Asked, { fields }: Answer): string | undefined {
  const isPlaced = PLACED.test(headers.get('accept') ?? '');
  const depends = fields.vary?.some((names) => /(^|[\s,])origin($|[\s,])/i.test(names));
  return isPlaced && depends && initiatorOrigin && isOtherHere(initiatorOrigin, url)
    ? initiatorOrigin
    : undefined;
}

const SET_BY_NETWORK = ['connection', 'content-length', 'host', 'keep-alive', 'transfer-encoding', 'upgrade'];
const WITHOUT_BODY = new Set([204, 205, 304]);

interface Answer {
  status: number;
  statusText: string;
  /** By lower-case name. */
  fields: Record<string, string[]>;
  stream?: Readable;
}

/**
 * Past the browser's network, which keeps files of its own and then tells only a part of their header fields. The browser
 * itself follows a redirect, so that a page knows its true address and cookies set on the way count.
 */
function askThisComputer(
  url: string,
  method: string,
  headers: Headers,
  body: Buffer | null,
): Promise<Answer> {
  // Nothing has far to go, and the page takes it as it comes.
  headers.set('accept-encoding', 'identity');
  const options = { method, headers: Object.fromEntries(headers), lookup: lookupHere };
  return new Promise((done, failed) => {
    const answered = (incoming: IncomingMessage) => {
      const fields: Answer['fields'] = {};
      for (const [name, values = []] of Object.entries(incoming.headersDistinct)) fields[name] = values;
      for (const name of SET_BY_NETWORK) delete fields[name];
      done({
        status: incoming.statusCode ?? 502,
        statusText: incoming.statusMessage ?? '',
        fields,
        stream: incoming,
      });
    };
    httpRequest(url, options, answered)
      .once('error', failed)
      .end(body ?? undefined);
  });
}

/** One that begins anew with changed code may do so several times in a row. */
const MOST_TRIES = 4;

/** For a page that a server didn't get to answer as it began anew, the browser would show one of its own. */
async function askRestarting(...request: Parameters<typeof askThisComputer>): Promise<Answer> {
  const [url, method, headers] = request;
  const isPage = method === 'GET' && FRAMED.test(headers.get('accept') ?? '');
  for (let tries = 1; ; tries++) {
    try {
      return await askThisComputer(...request);
    } catch (error) {
      if (!isPage || tries === MOST_TRIES || !(await ensurePreviewReachable(url))) throw error;
    }
  }
}

/** The runtime's `fetch` can only follow a redirect unseen or fail. */
async function askNetwork(
  url: string,
  method: string,
  headers: Headers,
  body: Buffer | null,
  session: Session,
): Promise<Answer> {
  const outgoing = net.request({
    method,
    url,
    session,
    redirect: 'manual',
    bypassCustomProtocolHandlers: true,
  });
  for (const [name, value] of headers) outgoing.setHeader(name, value);
  const several = (fields: Record<string, string | string[]>) =>
    Object.fromEntries(Object.entries(fields).map(([name, values]) => [name.toLowerCase(), [values].flat()]));
  return new Promise((done, failed) => {
    outgoing.on('error', failed);
    outgoing.on('redirect', (status, _method, location, fields) =>
      done({ status, statusText: '', fields: { ...several(fields), location: [location] } }),
    );
    outgoing.on('response', (incoming) => {
      const { statusCode: status, statusMessage: statusText, headers: fields } = incoming;
      const stream = incoming as unknown as Readable;
      // A page that goes away ends what it was still being sent.
      stream.once('close', () => outgoing.abort());
      done({ status, statusText, fields: several(fields), stream });
    });
    if (body) outgoing.write(body);
    outgoing.end();
  });
}
