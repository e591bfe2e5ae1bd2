import type { IncomingMessage, ServerResponse } from 'node:http';
import { bodyProblem, readJsonBody } from './read-body';
import { relayUpstream, sendError } from './respond';
import type { RouteContext } from './types';

export interface RelayOptions {
  /** Where the cloud answers it, from `upstreamPath`. The request's own path when left out. */
  path?: string;
  /** The request's own when left out. */
  method?: string;
  /** What goes along of the query, usually from `pickQuery`. Nothing when left out. */
  query?: Record<string, unknown>;
  /**
   * What is sent: a value, or a function of the request's body. When left out, POST, PUT and PATCH hand the
   * request's body on and every other method sends none.
   */
  body?: unknown | ((body: unknown) => unknown);
  /** The path lies outside the daemon's part of the cloud API. */
  absolute?: boolean;
  /** Another service that answers it. */
  base?: string;
}

const BODY_METHODS: ReadonlySet<string> = new Set(['POST', 'PUT', 'PATCH']);

/**
 * Passes a request to the cloud and its answer back. A body that could not be understood is refused, never
 * forwarded as an empty one: that would look like success and change the wrong thing.
 */
export async function relay(
  request: IncomingMessage,
  response: ServerResponse,
  context: RouteContext,
  options: RelayOptions = {},
): Promise<true> {
  const method = options.method ?? context.method;
  let body = options.body;
  if (typeof body === 'function' || (body === undefined && BODY_METHODS.has(method))) {
    if (await refuseUnreadableBody(request, response)) return true;
    const sent = await readJsonBody(request);
    body = typeof body === 'function' ? body(sent) : sent;
  }
  const path = options.path ?? upstreamPath(...context.segments);
  const call = { method, query: options.query, body, base: options.base };
  relayUpstream(
    response,
    options.absolute
      ? await context.upstream.callAbsolute(path, call)
      : await context.upstream.call({ path, ...call }),
  );
  return true;
}

/** Answers 400 and gives true when the request's body was sent but can't be understood. */
export async function refuseUnreadableBody(request: IncomingMessage, response: ServerResponse) {
  const problem = await bodyProblem(request);
  if (!problem) return false;
  const message =
    problem === 'too_long'
      ? 'The request body is too long. Send less at once.'
      : 'The request body is not valid JSON. Send one JSON value, or no body at all.';
  sendError(response, 'bad_request', message);
  return true;
}

/** Joins ids and names to a path, each encoded again, so that no id can name another place. */
export function upstreamPath(...parts: string[]): string {
  return parts.map((part) => `/${encodeURIComponent(part)}`).join('');
}

/** The named query parameters that the request carries; all of them when none is named. */
export function pickQuery(query: URLSearchParams, ...names: string[]): Record<string, string> {
  const picked: Record<string, string> = {};
  for (const name of names.length > 0 ? names : new Set(query.keys())) {
    const value = query.get(name);
    if (value !== null) picked[name] = value;
  }
  return picked;
}
