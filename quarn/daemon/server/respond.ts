import type { ServerResponse } from 'node:http';
import type { QuarnErrorCode } from '@/common/daemon/envelope';
import type { Sendable, TypedResponse } from './terms';

/** What `relayUpstream` needs of a cloud answer; every `UpstreamResult` fits. */
export interface RelayableResult<T = unknown> {
  ok: boolean;
  status?: number;
  data?: T;
  errorCode?: QuarnErrorCode;
  errorMessage?: string;
  isUnexplained?: boolean;
}

export function sendJson(response: ServerResponse, status: number, body: unknown): void {
  const text = JSON.stringify(body);
  response.writeHead(status, {
    'content-type': 'application/json',
    'content-length': Buffer.byteLength(text),
  });
  response.end(text);
}

/** The one form of success. */
export function sendData<T>(response: TypedResponse<T>, data: NoInfer<Sendable<T>>, status = 200): void {
  sendJson(response, status, { data: data ?? null });
}

/** The one form of failure. `message` is a whole sentence that names the next step where there is one. */
export function sendError(
  response: ServerResponse,
  code: QuarnErrorCode,
  message: string,
  status = 400,
  details?: unknown,
): void {
  sendJson(response, status, { ok: false, error: { code, message, status, details } });
}

/** Why something can't be done. Thrown anywhere in a route, it becomes the answer in its own words. */
export class Refusal extends Error {
  constructor(
    message: string,
    readonly status = 400,
    readonly errorCode: QuarnErrorCode = 'bad_request',
  ) {
    super(message);
  }
}

/** The answer of a gated action that the owner has not allowed. */
export function sendAwaitingApproval(
  response: ServerResponse,
  message = 'Waiting for approval in Brimlet Code.',
): void {
  sendError(response, 'awaiting_approval', message, 423);
}

/** Answers an agent that wants to settle what is for its owner. */
export function refuseAgent(response: ServerResponse, what: string): void {
  const message = `Only the owner can ${what}, in Brimlet itself. Say in your reply that it waits for them.`;
  sendError(response, 'owner_only', message, 403);
}

/** Tells when the caller has stopped waiting for its answer, such as an agent whose turn was ended. */
export function untilGone(response: ServerResponse): AbortSignal {
  const gone = new AbortController();
  // Nothing is told again of one who left while something was looked up for the question.
  if (response.destroyed) gone.abort();
  else response.once('close', () => gone.abort());
  return gone.signal;
}

/** Hands an answer of the cloud on in the daemon's envelope. */
export function relayUpstream<T>(
  response: TypedResponse<T>,
  result: NoInfer<RelayableResult<Sendable<T>>>,
): void {
  if (result.ok) {
    sendData(response, result.data as Sendable<T>, result.status === 201 ? 201 : 200);
  } else {
    sendError(
      response,
      result.errorCode ?? 'upstream_error',
      result.errorMessage ?? 'Upstream error',
      result.status || 502,
    );
  }
}
