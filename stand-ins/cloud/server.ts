/*
 * Builds the HTTP server of the local cloud. A request for a deployed site is handed over by its
 * host name; any other gets its CORS headers, may meet a planned fault, and otherwise goes through
 * `answer`, which finds the route, checks the caller, reads the body and runs it. Results and
 * errors alike become a `CloudReply`, which is logged and then sent. WebSocket upgrades take a
 * separate path to the bridge.
 */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import { parseExactly } from '@/common/daemon/json.pure';
import { CloudCall } from './call';
import { bearer, callerOf } from './caller';
import type { Cloud } from './cloud';
import { Failure, failureBody } from './failure';
import type { Body } from './fields';
import { CloudReply, type StreamBody } from './reply';
import type { CloudRoute, Match } from './router';

/**
 * In bytes, for routes that set no limit of their own.
 */
const JSON_LIMIT = 10 * 1024 * 1024;

type Find = (method: string, path: string) => Match | undefined;

/** Pages may call with their own tokens from any address; no cookie stands for a person here. */
function allowPages(request: IncomingMessage, response: ServerResponse): void {
  const { origin } = request.headers;
  // Also of an answer without them: a browser that kept it for a picture would refuse it to a script.
  response.setHeader('vary', 'Origin');
  // Without an origin there is nobody to name, so only `vary` is set.
  if (!origin) return;
  response.setHeader('access-control-allow-origin', origin);
  response.setHeader('access-control-allow-methods', 'GET, POST, PUT, PATCH, DELETE, OPTIONS');
  response.setHeader(
    'access-control-allow-headers',
    'authorization, apikey, content-type, x-client-info, x-supabase-api-version, range',
  );
  response.setHeader('access-control-expose-headers', 'content-length, content-range');
  response.setHeader('access-control-max-age', '600');
}

/** A page of this server, under a name that always means this computer: another name could be made to. */
function fromOwnPage({ headers: { origin, host = '' } }: IncomingMessage): boolean {
  return !origin || (origin === `http://${host}` && /^(localhost|127\.0\.0\.1|\[::1\]):\d+$/.test(host));
}

async function readBytes(request: IncomingMessage, limit: number): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    // What lies beyond the limit is still read, so that the sender gets to see the refusal.
    if (size <= limit) chunks.push(chunk);
  }
  // A body of exactly the limit is accepted.
  if (size > limit)
    throw new Failure(
      413,
      'too_large',
      `This is larger than the ${Math.floor(limit / 1024 / 1024)} MB allowed.`,
    );
  return Buffer.concat(chunks);
}

function readJson(bytes: Buffer): Body {
  // An empty body and the JSON value null both become an empty object, so routes can read fields
  // without checking first.
  if (bytes.length === 0) return {};
  const body = parseExactly(bytes.toString());
  if (body === undefined) throw new Failure(400, 'bad_request', 'The body of this request is not JSON.');
  return (body ?? {}) as Body;
}

function send(response: ServerResponse, reply: CloudReply): void {
  const { status, body, headers } = reply;
  for (const [name, value] of Object.entries(headers)) response.setHeader(name, value);
  response.statusCode = status;
  if (typeof body === 'function') {
    // The function takes over the response, so it must also end it.
    (body as StreamBody)(response);
    return;
  }
  const written = typeof body === 'string' || Buffer.isBuffer(body);
  // A content type set by the route wins, which is why the headers are copied first. Texts and
  // buffers go out as they are, without a type being added.
  if (!written && !response.hasHeader('content-type'))
    response.setHeader('content-type', 'application/json; charset=utf-8');
  // A missing body is sent as "null", so that the receiver still gets valid JSON.
  response.end(written ? body : JSON.stringify(body ?? null));
}

/** Whatever goes wrong here by itself. What can't be written now is sent again later, and nobody gives it up until then. */
const ownFailure = (error: unknown): Failure =>
  ['SQLITE_FULL', 'ENOSPC'].includes((error as NodeJS.ErrnoException | null)?.code ?? '')
    ? new Failure(503, 'disk_full', 'This computer’s disk is full. Make room, then try again.')
    : new Failure(500, 'internal', 'Something went wrong in the local cloud. Its log says what.');

function refusal(error: unknown, path: string, route?: CloudRoute): CloudReply {
  const failure = error instanceof Failure ? error : ownFailure(error);
  // Only unexpected errors are logged; a thrown `Failure` is an intended answer.
  if (failure !== error) console.error(`[cloud] ${path} failed:`, error);
  const { status, code, message } = failure;
  // The order matters: a route's wish for plain text comes before the shape used below
  // `/auth/v1/`, and everything else gets the common one.
  if (route?.plainRefusals)
    return new CloudReply(status, message, { 'content-type': 'text/plain; charset=utf-8' });
  if (path.startsWith('/auth/v1/'))
    return new CloudReply(status, { code: status, error_code: code, msg: message });
  return new CloudReply(status, failureBody(failure));
}

export function cloudServer(cloud: Cloud, find: Find): Server {
  async function answer(
    request: IncomingMessage,
    path: string,
    query: URLSearchParams,
    seen: { body: unknown },
  ) {
    const method = request.method ?? 'GET';
    const match = find(method, path);
    try {
      if (!match)
        throw new Failure(501, 'not_implemented', `The local cloud does not answer ${method} ${path} yet.`);
      const { route, params } = match;
      if (route.ownPages && !fromOwnPage(request))
        throw new Failure(403, 'foreign_page', 'Only a page of the local cloud itself may do this.');
      const caller = callerOf(cloud.store, bearer(request.headers.authorization));
      const { takes = 'json', limit = JSON_LIMIT } = route;
      // A streaming route gets an empty buffer, because the request has to stay unread for it to
      // consume.
      const bytes = takes === 'stream' ? Buffer.alloc(0) : await readBytes(request, limit);
      const body = takes === 'json' ? readJson(bytes) : {};
      // Noted before the route runs, so that the log shows the body even when the route refuses.
      // Confidential bodies leave only their size, such as "42 bytes".
      seen.body = takes === 'json' && !route.confidential ? body : `${bytes.length} bytes`;
      const call = new CloudCall(cloud, request, path, params, query, body, bytes, caller);
      if (!route.open) {
        // The value is dropped because the reading itself is the check. Don't remove this or the
        // line below as idle.
        call.who;
        // A project in the path must be the sender's own, whatever the route makes of it.
        if (params.project) call.project;
      }
      const work = () => route.answer(call);
      // A GET runs without a transaction. For other methods, what the route writes before it
      // returns is committed together, or undone if it throws.
      const result = await (method === 'GET' ? work() : cloud.store.atomically(work));
      return result instanceof CloudReply ? result : new CloudReply(200, result);
    } catch (error) {
      return refusal(error, path, match?.route);
    }
  }

  async function handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Comes first, so requests to a deployed site get no CORS headers from here, use up no faults
    // and aren't logged.
    const site = cloud.deployer.named(request.headers.host ?? '');
    if (site) return cloud.deployer.serve(site.app, site.environment, request, response);
    const started = performance.now();
    const at = new Date().toISOString();
    // The group keeps everything after the first question mark: "/a?b=1?c" gives "/a" and "b=1?c".
    const [rawPath = '/', search = ''] = (request.url ?? '/').split(/\?(.*)/s);
    const path = rawPath.replace(/\/{2,}/g, '/');
    const query = new URLSearchParams(search);
    const method = request.method ?? 'GET';
    allowPages(request, response);
    // Preflights end here, before `planned`, so they can't use up a fault meant for the real
    // request.
    if (method === 'OPTIONS') return void response.writeHead(204).end();

    const seen: { body: unknown } = { body: null };
    const carryOut = () => answer(request, path, query, seen);
    // The route runs at most once: `planned` returns null only when it hasn't carried the request
    // out itself.
    const reply = (await planned(request, path, carryOut)) ?? (await carryOut());
    if (!path.includes('/__dev/'))
      cloud.requests.add({
        at,
        method,
        path,
        query: Object.fromEntries(query),
        headers: Object.fromEntries(
          Object.entries(request.headers).map(([name, value]) => [name, String(value)]),
        ),
        body: seen.body,
        status: reply.status,
        ms: Math.round(performance.now() - started),
      });
    if (reply.status === 0) request.socket.destroy();
    else if (!response.destroyed) send(response, reply);
  }

  /** What a test wants this request to meet instead of its route; status 0 cuts the connection. */
  async function planned(
    request: IncomingMessage,
    path: string,
    carryOut: () => Promise<unknown>,
  ): Promise<CloudReply | null> {
    const fault = cloud.faults.take(request.method ?? 'GET', path);
    // A fault with only a delay is no answer: the request waits, then goes to its route as usual.
    const isAnswer = fault?.drop || fault?.status !== undefined || fault?.body !== undefined;
    // The work is done but its reply dropped, as when an answer is lost after the server has
    // acted.
    if (isAnswer && fault.carriesOut) await carryOut();
    if (fault?.delayMs) await sleep(fault.delayMs);
    if (!isAnswer) return null;
    if (fault.drop) return new CloudReply(0, null);
    // Lets a body that nobody read flow away.
    request.resume();
    return new CloudReply(fault.status ?? 200, fault.body ?? null);
  }

  const server = createServer((request, response) => {
    handle(request, response).catch((error) => {
      console.error('[cloud] An answer could not be sent:', error);
      response.destroy();
    });
  });
  server.on('upgrade', (request, socket, head) => {
    // A socket error without a listener would be thrown and could end the process.
    socket.on('error', () => socket.destroy());
    // Accepts "/ws/bridge", with a trailing slash or a query too, but not "/ws/bridges". The
    // refusal is written by hand because an upgrade comes with a bare socket and no response
    // object.
    if (!/^\/+ws\/bridge\/?(\?|$)/.test(request.url ?? ''))
      return void socket.end('HTTP/1.1 404 Not Found\r\n\r\n');
    cloud.bridge.server.handleUpgrade(request, socket, head, (webSocket) =>
      cloud.bridge.accept(webSocket, bearer(request.headers.authorization)),
    );
  });
  return server;
}
