import { recordOf } from '@/common/daemon/json.pure';
import type { Relayed } from '@/common/daemon/routes/line';
import { shownBy } from '@/common/daemon/routes/news';
import { createOnce, type Look } from '@/quarn/daemon/cloud/create-once';
import type { UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import { bodyProblem, readJsonBody } from './read-body';
import { Refusal, relayUpstream } from './respond';
import type { Fields, TypedRequest, TypedResponse } from './terms';
import type { Call } from './types';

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
  /** What is handed on of what the cloud says. All of it, as it stands, when left out. */
  told?: (data: unknown) => Promise<unknown>;
  /** The path lies outside the daemon's part of the cloud API. */
  absolute?: boolean;
  /** Another service that answers it. */
  base?: string;
  /** Where a new record stands, when that isn't where it is sent. */
  stands?: Look;
}

const BODY_METHODS: ReadonlySet<string> = new Set(['POST', 'PUT', 'PATCH']);

/**
 * Passes a request to the cloud and its answer back. A body that could not be understood is refused, never
 * forwarded as an empty one: that would look like success and change the wrong thing.
 */
export async function relay(call: Call, options: RelayOptions = {}): Promise<void> {
  const method = options.method ?? call.method;
  let body = options.body;
  if (typeof body === 'function' || (body === undefined && BODY_METHODS.has(method))) {
    const sent = await sentBody(call);
    body = typeof body === 'function' ? body(sent) : sent;
  }
  const { path = upstreamPath(...call.segments), query, told, absolute, base, stands } = options;
  const request = { path, method, query, body, absolute, base, changes: [] };
  const isNew = stands || (method === 'POST' && standsInList(upstreamPath(...call.segments)));
  const sent = await (isNew ? createOnce(call.upstream, request, stands) : call.upstream.call(request));
  const answer = orGone(call, sent);
  relayUpstream(call.response, answer.ok && told ? { ...answer, data: await told(answer.data) } : answer);
}

/** What its owner wants gone may be gone already, as when only an answer got lost. An agent may have named a wrong one. */
export function orGone({ method, internal }: Call, answer: UpstreamResult): UpstreamResult {
  const isGone = method === 'DELETE' && internal && answer.status === 404;
  return isGone ? { ok: true, status: 200, data: null } : answer;
}

/** What is made at the path of a list stands in it. */
const standsInList = (path: string) => shownBy(path) !== undefined;

/** A call whose line says that the cloud answers it. */
type Relaying = Omit<Call, 'response'> & { response: TypedResponse<Relayed<never>> };

/** A route that the cloud answers by itself. The named parameters of the query go along, with "*" all of them. */
export const relayed =
  (...names: string[]) =>
  (call: Relaying): Promise<void> => {
    const query =
      names.length > 0 ? pickQuery(call.query, ...names.filter((name) => name !== '*')) : undefined;
    return relay(call, { query });
  };

/** The body of a request. One that was sent and can't be understood is refused. */
export async function sentBody({ request }: Pick<Call, 'request'>): Promise<unknown> {
  const problem = await bodyProblem(request);
  if (!problem) return readJsonBody(request);
  throw new Refusal(
    problem === 'too_long'
      ? 'The request body is too long. Send less at once.'
      : 'The request body is not valid JSON. Send one JSON value, or no body at all.',
  );
}

/**
 * `sentBody` for the usual case: the body's fields, none when it is a list or a bare value. Their names are those of the line;
 * what they hold is for the route to find out.
 */
export const sentFields = async <T>(call: { request: TypedRequest<T> }): Promise<Fields<T>> =>
  recordOf(await sentBody(call)) as Fields<T>;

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
