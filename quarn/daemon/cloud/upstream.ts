import { type Dispatcher, errors } from 'undici';
import type { QuarnErrorCode } from '@/common/daemon/envelope';
import { jsonOrText, recordOf } from '@/common/daemon/json.pure';
import type { Change } from '@/common/daemon/kinds';
import { readAs, type Schema, UNREADABLE } from '@/common/records/schema';
import { messageOf, wordsOfRefusal } from '@/common/text/error-message.pure';
import { announceChange } from '@/system/changes';
import { connectionsOut } from '@/system/way-out';

/** Where the cloud is, and as whom it is called. */
export interface CloudAccess {
  getBridgeJwt(): string | undefined;
  /** Whose token that is. */
  getUserId?(): string | undefined;
  getCoreApiUrl(): string;
}

interface Terms<T> {
  /** The path lies outside the daemon's part of the cloud API. */
  absolute?: boolean;
  /** The address of another service of the account, such as that of workflows. */
  base?: string;
  /** From `account`: the request never goes out in the name of anybody else. */
  account?: string;
  /** Absent values are left out. */
  query?: Record<string, unknown>;
  /** What the answer is. Without it, the answer stays as it came: for whoever only hands it on. */
  reads?: Schema<T>;
  /** Gives the call up; it then ends like one that reached nobody. */
  signal?: AbortSignal;
}

interface Question {
  method?: 'GET';
  body?: undefined;
  binary?: undefined;
  changes?: undefined;
}

interface Order {
  /** POST when left out. */
  method?: string;
  body?: unknown;
  /** Sent as it is, in place of `body`. */
  binary?: Uint8Array;
  /** Of `binary`. */
  contentType?: string;
  /**
   * What it changes, for whoever shows that: nothing where nobody does, and where it answers a request to the daemon whose
   * line says so already.
   */
  changes: readonly Change[];
}

export type UpstreamOptions<T = unknown> = Terms<T> & (Question | Order);
export type UpstreamRequest<T = unknown> = { path: string } & UpstreamOptions<T>;
/** One that changes something. */
export type UpstreamOrder<T = unknown> = { path: string } & Terms<T> & Order;

export type UpstreamResult<T = unknown> =
  /** `data` is the cloud's body as it came: a `data` field in it belongs to the payload. */
  | {
      ok: true;
      status: number;
      data: T;
      /** When the cloud answered, by its own clock, in milliseconds since 1970. */
      answeredAt?: number;
      errorCode?: undefined;
      errorMessage?: undefined;
    }
  | {
      ok: false;
      status: number;
      data?: undefined;
      errorCode: QuarnErrorCode;
      errorMessage: string;
      /** The cloud gave no reason: the message only names the status. */
      isUnexplained?: boolean;
      /** When the cloud wants to be asked again. */
      retryAfterMs?: number;
    };

export type UpstreamStreamResult =
  { ok: true; body: Dispatcher.ResponseData['body'] } | { ok: false; status: number; message: string };

/** Why the cloud refused something: its own words, or these where it gave none. */
export const whyRefused = (
  { errorMessage, isUnexplained }: { errorMessage?: string; isUnexplained?: boolean },
  words: string,
): string => (isUnexplained ? words : errorMessage || words);

/** What the cloud refused, for stores that throw: whoever asked gets its answer with its status and words. */
export class CloudRefusal extends Error {
  readonly status: number;
  readonly errorCode: QuarnErrorCode;

  constructor(refused: UpstreamFailure, words: string) {
    super(whyRefused(refused, words));
    this.status = refused.status;
    this.errorCode = refused.errorCode;
  }
}

type UpstreamFailure = Extract<UpstreamResult, { ok: false }>;

/** The part of the client that routes and stores use; tests hand in their own. */
export type Upstream = Pick<UpstreamClient, 'account' | 'call' | 'callAbsolute' | 'stream'>;
export type UpstreamLike = Pick<UpstreamClient, 'call'> & Partial<Pick<UpstreamClient, 'account'>>;

const USER_AGENT = 'brimlet-quarn-daemon';
/** Codes that say "the same call would fail again": only the caller can act on them. */
const PASSED_THROUGH: ReadonlySet<unknown> = new Set(['insufficient_credits', 'image_quota_reached']);
const DOT_SEGMENT = /\/(?:\.|%2e){1,2}(?=\/|$)/i;

/** No limit on how long the cloud may think: some calls wait for a workflow or an approval. */
const connections = connectionsOut({ headersTimeout: 0, bodyTimeout: 0 });
/** But a mere question without an answer is lost: the computer has slept, or changed its network. */
const READ_TIMEOUT_MS = 60_000;

/**
 * The daemon's only road to the cloud backend. Every outcome is a value, ready for `relayUpstream`.
 * Token and address are read on every call, so that signing in or out counts at once.
 */
export class UpstreamClient {
  constructor(private readonly access: CloudAccess) {}

  /** Who is signed in; nothing when nobody is. */
  account(): string | undefined {
    return this.access.getBridgeJwt() && (this.access.getUserId?.() ?? '');
  }

  /** Calls the daemon's part of the cloud API: `path` is what follows `/quarn`. */
  call<T = unknown>(request: UpstreamRequest<T>): Promise<UpstreamResult<NoInfer<T>>> {
    return this.request<T>(request.absolute ? request.path : `/quarn${request.path}`, request);
  }

  /** Calls a path outside the daemon's part, with the same credential. */
  callAbsolute<T = unknown>(path: string, request: UpstreamOptions<T> = {}) {
    return this.request<T>(path, request);
  }

  async request<T = unknown>(fullPath: string, request: UpstreamOptions<T>): Promise<UpstreamResult<T>> {
    const token = this.access.getBridgeJwt();
    if (!token) return failure(401, 'unauthorized', 'Not signed in to Brimlet (no bridge JWT).');
    if (request.account !== undefined && request.account !== this.account())
      return failure(401, 'unauthorized', 'Somebody else is signed in to Brimlet.');
    if (DOT_SEGMENT.test(pathOf(fullPath))) {
      return failure(400, 'bad_request', 'An id can\'t be "." or "..". Check the id and try again.');
    }

    let url: URL | undefined;
    let response: Dispatcher.ResponseData;
    let text: string;
    const method = request.method ?? (request.changes ? 'POST' : 'GET');
    try {
      url = this.address(fullPath, request.query, request.base);
      const { body, contentType } = contentOf(request);
      response = await connections.request({
        origin: url.origin,
        path: url.pathname + url.search,
        method,
        ...(method === 'GET' && { headersTimeout: READ_TIMEOUT_MS, bodyTimeout: READ_TIMEOUT_MS }),
        headers: {
          accept: 'application/json',
          authorization: `Bearer ${token}`,
          'user-agent': USER_AGENT,
          ...(contentType && { 'content-type': contentType }),
        },
        body,
        signal: request.signal,
      });
      text = await response.body.text();
    } catch (error) {
      return failure(502, 'not_connected', unreachable(url?.origin, error));
    }
    const payload = jsonOrText(text);
    const status = response.statusCode;
    const answeredAt = Date.parse(String(response.headers.date)) || undefined;
    if (status >= 200 && status <= 299) {
      announceChange(...(request.changes ?? []));
      return understood({ ok: true, status, data: payload, answeredAt }, request.reads);
    }
    const retryAfterMs = pauseIn(response.headers['retry-after'], answeredAt);
    return { ...refusal(status, payload), ...(retryAfterMs !== undefined && { retryAfterMs }) };
  }

  /**
   * Opens an event stream at an absolute path and hands its bytes over unread. The caller ends it through
   * `signal` as soon as its own client is gone.
   */
  async stream(
    path: string,
    options: { query?: Record<string, unknown>; signal?: AbortSignal } = {},
  ): Promise<UpstreamStreamResult> {
    const token = this.access.getBridgeJwt();
    if (!token) return { ok: false, status: 401, message: 'Not signed in to Brimlet.' };
    try {
      const url = this.address(path, options.query);
      const response = await connections.request({
        origin: url.origin,
        path: url.pathname + url.search,
        method: 'GET',
        headers: { accept: 'text/event-stream', authorization: `Bearer ${token}`, 'user-agent': USER_AGENT },
        signal: options.signal,
      });
      if (response.statusCode >= 200 && response.statusCode <= 299) return { ok: true, body: response.body };
      void response.body.dump();
      const message = `Upstream refused the stream (${response.statusCode}).`;
      return { ok: false, status: response.statusCode, message };
    } catch (error) {
      return { ok: false, status: 502, message: reasonOf(error) || 'Could not reach Brimlet.' };
    }
  }

  private address(
    path: string,
    query: Record<string, unknown> = {},
    base = this.access.getCoreApiUrl(),
  ): URL {
    const url = new URL(base.replace(/\/$/, '') + path);
    for (const [name, value] of Object.entries(query)) {
      if (value !== undefined) url.searchParams.set(name, String(value));
    }
    return url;
  }
}

/** The same client, whose calls are all given up when the signal ends. */
export function upstreamUntil(signal: AbortSignal, upstream: UpstreamLike): UpstreamLike {
  return {
    call: (request) => upstream.call({ signal, ...request }),
    account: upstream.account && (() => upstream.account?.()),
  };
}

/** An answer as whoever asked has it read; one that is something else has failed. */
export function understood<T>(answer: UpstreamResult, reads: Schema<T> | undefined): UpstreamResult<T> {
  if (!answer.ok || !reads) return answer as UpstreamResult<T>;
  const data = readAs(reads, answer.data);
  return data === undefined ? failure(502, 'upstream_error', UNREADABLE) : { ...answer, data };
}

function failure(status: number, errorCode: QuarnErrorCode, errorMessage: string) {
  return { ok: false, status, errorCode, errorMessage } as const;
}

const pathOf = (path: string) => path.split(/[?#]/, 1)[0] ?? '';

/** What databases refuse: zeros, as some commands print them, and half of a sign such as an emoji, as a cut leaves it. */
const UNSTORABLE = /[\0\p{Cs}]/gu;

export const asSent = (body: unknown): string =>
  JSON.stringify(body, (_, value) => (typeof value === 'string' ? value.replace(UNSTORABLE, '') : value));

function contentOf(request: Question | Order) {
  if (request.binary) {
    // A copy: the bytes may be a view into a pooled buffer that is written again while they travel.
    return {
      body: Buffer.from(request.binary),
      contentType: request.contentType ?? 'application/x-git-bundle',
    };
  }
  if (request.body !== undefined) {
    return { body: asSent(request.body), contentType: 'application/json' };
  }
  return {};
}

/** What waits would seem lost by then. */
const LONGEST_PAUSE_MS = 10 * 60_000;

/** The header names seconds, or a date by the cloud's clock. */
function pauseIn(retryAfter: string | string[] | undefined, now = Date.now()): number | undefined {
  const text = String(retryAfter ?? '');
  const pause = /^\d+$/.test(text) ? Number(text) * 1000 : Date.parse(text) - now;
  return pause > 0 ? Math.min(pause, LONGEST_PAUSE_MS) : undefined;
}

/** Reads either form of failure the cloud answers: its own envelope or its framework's exception. */
function refusal(status: number, payload: unknown) {
  const declared = recordOf(recordOf(payload).error).code;
  const code =
    declared === 'unauthorized' || status === 401
      ? 'unauthorized'
      : PASSED_THROUGH.has(declared)
        ? (declared as QuarnErrorCode)
        : 'upstream_error';
  const message = wordsOfRefusal(payload);
  const said = message || (typeof payload === 'string' ? payload : '');
  const isPage = !message && /^\s*</.test(said);
  return {
    ...failure(status, code, said || `Upstream ${status}`),
    ...((said === '' || isPage) && { isUnexplained: true }),
  };
}

/** Names the origin only: this sentence is shown and copied, and a path can carry ids. */
function unreachable(origin: string | undefined, error: unknown): string {
  const local = origin !== undefined && /localhost|127\.0\.0\.1|\[::1\]/.test(origin);
  const next = local
    ? 'Nothing is answering there — the local core-api is probably not running.'
    : 'Check your connection, then try again.';
  return `Couldn't reach Brimlet${origin ? ` (${origin})` : ''}: ${reasonOf(error)}. ${next}`;
}

/** A refused connection to a name with two addresses arrives as a group of errors without a text of its own. */
function reasonOf(error: unknown): string {
  if (error instanceof AggregateError && !error.message) return reasonOf(error.errors[0]);
  const isLate = error instanceof errors.HeadersTimeoutError || error instanceof errors.BodyTimeoutError;
  if (isLate) return 'it takes too long to answer';
  return messageOf(error);
}
