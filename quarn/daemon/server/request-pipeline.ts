import { timingSafeEqual } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { DAEMON_LINES } from '@/common/daemon/routes';
import type { Line } from '@/common/daemon/routes/line';
import { changedBy } from '@/common/daemon/routes/news';
import { router } from '@/common/router.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { noteChanged } from '@/quarn/daemon/cloud/create-once';
import { CloudRefusal, type Upstream, type UpstreamOptions } from '@/quarn/daemon/cloud/upstream';
import { announceChange } from '@/system/changes';
import { resolveRequestScope } from './project-scope';
import { type OrgLookup, projectIdsInRequest, scopeDenial, scopeOfRun, UNSCOPED } from './project-scope.pure';
import { MAX_BODY_CHARS, readJsonBody } from './read-body';
import { recordGuard } from './record-scope';
import { redact, redactTexts } from './redact.pure';
import { Refusal, refuseAgent, sendError, sendJson } from './respond';
import { resolveRouteRunContext } from './run-context.pure';
import type { Call, DaemonHooks, DaemonParts, Route } from './types';

const SERVICE_NAME = 'brimlet-quarn-daemon';
/**
 * Only the user's own processes can reach a POSIX socket of mode 0600, so reaching it is the authorization.
 * Every account can read a Windows pipe: there the token is needed.
 */
export const SOCKET_IS_AUTH_BOUNDARY = process.platform !== 'win32';

const LINES: Readonly<Record<string, Pick<Line, 'isUnmasked'> | undefined>> = DAEMON_LINES;

const LIVENESS = { ok: true, service: SERVICE_NAME };

export interface PipelineParts {
  daemon: DaemonParts;
  orgOf: OrgLookup;
  hooks: Pick<DaemonHooks, 'routes' | 'projectFinders' | 'getActiveRun'>;
  token: string;
  internalKey: string;
}

/** The one road of every request: who asks, from where, for which projects, and which route answers. */
export function requestPipeline(parts: PipelineParts) {
  const { daemon, orgOf, hooks } = parts;
  const token = Buffer.from(parts.token);
  const internalKey = Buffer.from(parts.internalKey);
  const find = router(hooks.routes);
  const passRecords = recordGuard(daemon, hooks.projectFinders);

  async function handle(request: IncomingMessage, response: ServerResponse, viaSocket: boolean) {
    const target = readTarget(request.url);
    if (target?.path === '/v1/health' || target?.path === '/health') return sendJson(response, 200, LIVENESS);
    if (!(viaSocket && SOCKET_IS_AUTH_BOUNDARY) && !carriesToken(request, token)) {
      return sendError(response, 'unauthorized', 'Invalid or missing session token.', 401);
    }
    if (!target) {
      return sendError(
        response,
        'bad_request',
        'The address of this request is not valid. Check its "%" signs.',
      );
    }
    if (!target.path.startsWith('/v1/')) {
      return sendError(response, 'bad_request', 'Not a /v1 route.', 404);
    }
    const { segments, query } = target;
    const method = (request.method ?? 'GET').toUpperCase();
    const found = find(method, segments);
    const internal = sameBytes(firstHeader(request, 'x-brimlet-internal'), internalKey);

    const runId = firstHeader(request, 'x-brimlet-run-id');
    const liveRun = runId ? hooks.getActiveRun?.(runId) : undefined;
    const routeProject = segments[0] === 'projects' ? segments[1] : undefined;
    const run = resolveRouteRunContext(runId, routeProject, liveRun);

    const stood = internal ? UNSCOPED : resolveRequestScope(callerFolder(request), daemon.openProject);
    const scope = scopeOfRun(stood, liveRun?.projectId);
    let body: unknown;
    if (method !== 'GET' && method !== 'HEAD') {
      // A project named only in the body must not slip past the guard below. A route that takes longer bodies
      // gets its own read ahead as well: whoever reads first sets the limit.
      const guarded = !internal && Boolean(scope.projectId || liveRun);
      const limit = found?.route.limit ?? MAX_BODY_CHARS;
      const ahead = guarded || limit > MAX_BODY_CHARS ? await readJsonBody(request, limit) : undefined;
      if (guarded) body = ahead;
    }

    const requested = projectIdsInRequest({ segments, query, body });
    const denial = await scopeDenial({ scope, targets: requested, runProjectId: liveRun?.projectId, orgOf });
    if (denial) {
      const details = { scopeProjectId: scope.projectId ?? null, requested };
      return sendError(response, 'out_of_scope', denial, 403, details);
    }

    const about = { segments, query, method, run, scope, internal };
    if (!found) {
      return sendError(response, 'bad_request', `Unknown route: /v1/${segments.join('/')}`, 404);
    }
    const { line, route, params } = found;
    const { host } = daemon;
    const isMasked = !internal && method !== 'GET' && !LINES[line]?.isUnmasked;
    const upstream = isMasked ? discreet(daemon.upstream) : daemon.upstream;
    const call: Call = { request, response, daemon, host, upstream, orgOf, ...about };
    await answer(route, { ...params, ...call }, () => passRecords(call, line, params, body));
    if (response.statusCode >= 400) return;
    // Much of what routes write stays on this computer, where nobody else could tell of it.
    announceChange(...changedBy(method, request.url ?? ''));
    if (method !== 'GET') noteChanged(Object.values(params));
  }

  return (request: IncomingMessage, response: ServerResponse, viaSocket: boolean): void => {
    handle(request, response, viaSocket).catch((error) => failRoute(response, error));
  };
}

/** What agents send leaves without the credentials that they came across. */
function discreet(upstream: Upstream): Upstream {
  const masked = <T extends UpstreamOptions>(request: T): T =>
    request.body === undefined ? request : { ...request, body: redactTexts(request.body) };
  return {
    account: () => upstream.account(),
    call: (request) => upstream.call(masked(request)),
    callAbsolute: (path, request) => upstream.callAbsolute(path, request && masked(request)),
    stream: (path, options) => upstream.stream(path, options),
  };
}

/** Lets those through who may ask for it, and has them answered. */
async function answer(
  { ownerOnly, answer }: Route,
  call: Call,
  passRecords: () => Promise<boolean>,
): Promise<void> {
  const { response, internal } = call;
  try {
    if (!(await passRecords())) return;
    if (ownerOnly && !internal) refuseAgent(response, ownerOnly);
    else await answer(call);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    sendError(response, error.errorCode, error.message, error.status);
  }
}

/** The last resort for a request whose route threw. Neither the answer nor the log shows a credential. */
function failRoute(response: ServerResponse, error: unknown): void {
  console.error('[Brimlet Code] Unhandled route error:', redact(describe(error)));
  if (response.headersSent) {
    // No envelope can follow. A cut connection tells the caller that an unfinished answer stays so.
    if (!response.writableEnded) response.destroy();
    return;
  }
  const message = redact(messageOf(error));
  if (error instanceof CloudRefusal) sendError(response, error.errorCode, message, error.status);
  else if ((error as NodeJS.ErrnoException | null)?.code === 'ENOSPC')
    sendError(response, 'internal', 'This computer’s disk is full. Make room, then try again.', 507);
  else sendError(response, 'internal', `Internal daemon error${message && `: ${message}`}`, 500);
}

const describe = (error: unknown) =>
  error instanceof Error ? (error.stack ?? error.message) : String(error);

/** Path and query of a request; nothing when they can't be read. */
function readTarget(url = '/') {
  try {
    const { pathname: path, searchParams: query } = new URL(url, 'http://daemon');
    const segments = path.startsWith('/v1/')
      ? path.slice(4).split('/').filter(Boolean).map(decodeURIComponent)
      : [];
    return { path, query, segments };
  } catch {
    return undefined;
  }
}

/** Of one that came several times, the first counts; together they would be neither. */
const firstHeader = (request: IncomingMessage, name: string): string | undefined =>
  request.headersDistinct[name]?.[0];

/** The folder a caller stands in. It travels percent-encoded, because a folder's name can be in any script. */
function callerFolder(request: IncomingMessage): string | undefined {
  const folder = firstHeader(request, 'x-brimlet-cwd');
  try {
    return folder && decodeURIComponent(folder);
  } catch {
    return undefined;
  }
}

function carriesToken(request: IncomingMessage, token: Buffer): boolean {
  // Node keeps the first of several; a request with two credentials is refused all the same.
  const values = request.headersDistinct.authorization;
  const match = values?.length === 1 ? /^bearer\s+(.+)$/i.exec(values[0] ?? '') : null;
  return sameBytes(match?.[1], token);
}

/** In constant time: the socket is local and fast, which would make guessing by time easy. */
function sameBytes(given: string | undefined, expected: Buffer): boolean {
  if (!given) return false;
  const bytes = Buffer.from(given);
  return bytes.length === expected.length && timingSafeEqual(bytes, expected);
}
