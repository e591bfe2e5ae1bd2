import { request as httpRequest, type IncomingMessage } from 'node:http';
import { Readable } from 'node:stream';
import { ownOrigin } from '@/common/apps/preview-address.pure';
import { SESSION_COOKIE } from '@/common/session-cookie';
import { isLoopbackHost } from '@/common/text/web-address.pure';
import { net, type OnBeforeRequestListenerDetails, type Session } from '@/desktop/runtime';
import { lookupHere } from '@/system/loopback';
import { cookiesFor, keepCookies } from './cookie-jar';
import { isRegisteredPreview, patchQuarnPreviewResponseHeaders } from './preview-headers';

/**
 * The app's own pages are answered inside the process, which for that takes every "http" request of their window, also
 * those of the apps that previews show. These go on to the network from here. What the browser does by itself for
 * requests that it sends has to be done by hand: it says who asks, cookies come along, and those of the answer are kept.
 */

type Forward = (request: Request) => Promise<Response>;

const hook = globalThis as { __quarnForwardExternalHttp?: Forward };

/** Forwards the foreign requests of a session from now on. Returns the function that ends it. */
export function installExternalHttpForwarder(session: Session, desktopOrigin: string): () => void {
  const forward: Forward = (request) => forwardExternalHttp(request, session, desktopOrigin);
  hook.__quarnForwardExternalHttp = forward;
  const { webRequest } = session;
  webRequest.onBeforeRequest({ urls: ['http://*/*'] }, (details, proceed) => {
    noteAsker(details);
    proceed({});
  });
  // Sockets don't come this way: the browser opens them itself.
  webRequest.onBeforeSendHeaders({ urls: ['ws://*/*'] }, ({ url, requestHeaders }, proceed) => {
    const { Origin: asker } = requestHeaders;
    const isOther = asker && isOtherHere(asker, url.replace(/^ws/, 'http'));
    proceed({ requestHeaders: isOther ? { ...requestHeaders, Origin: ownOrigin(asker) } : requestHeaders });
  });
  return () => {
    webRequest.onBeforeRequest(null);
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
  request: Request,
  session: Session,
  desktopOrigin: string,
): Promise<Response> {
  const { url, method } = request;
  const headers = new Headers(request.headers);
  for (const name of SET_BY_NETWORK) headers.delete(name);
  const asker = askerOf(request, headers);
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
    ? await askThisComputer(url, method, headers, body)
    : await askNetwork(url, method, headers, body, session);
  await keepCookies(session, answer.fields['set-cookie'] ?? [], url, isTheirs);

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

/** The origins of the pages behind the requests that are on their way here, by method and address. */
const askers = new Map<string, Set<string>>();
/** A busy computer takes its time with a request. */
const ON_THE_WAY_MS = 5_000;
const ends = new Map<string, NodeJS.Timeout>();

/** What a page gets of another server only if that allows it. Of scripts, these are the modules. */
const ALLOWED_ONLY = ['xhr', 'font', 'script'];

/** A browser names the page that sends something, and that which reads from another server. Only it knows them all. */
function noteAsker(details: OnBeforeRequestListenerDetails): void {
  const { method, url, resourceType, initiatorOrigin = 'null' } = details;
  const reads = isRead(method);
  if (reads && (initiatorOrigin === originOf(url) || !ALLOWED_ONLY.includes(resourceType))) return;
  const key = `${method} ${url}`;
  const noted = askers.get(key) ?? new Set();
  askers.set(key, noted.add(initiatorOrigin));
  // What was asked again has its own time.
  clearTimeout(ends.get(key));
  const forget = () => askers.delete(key) && ends.delete(key);
  ends.set(key, setTimeout(forget, ON_THE_WAY_MS));
}

/** Apps refuse what is sent to them without saying from where: it could be another site's forgery. */
function askerOf({ method, url, referrer }: Request, headers: Headers): string | undefined {
  const page = /^https?:/.test(referrer) ? originOf(referrer) : undefined;
  if (page) headers.set('referer', referrer);
  const named = headers.get('origin');
  if (named) return named;
  const noted = askers.get(`${method} ${url}`);
  if (!noted) return isRead(method) ? undefined : page;
  // Where two ask the same at once, neither passes for the other.
  if (noted.size > 1) return page && noted.has(page) ? page : 'null';
  return [...noted][0];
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
