import { readAs, type Schema, UNREADABLE } from '@/common/records/schema';
import { CloudError } from '@/src/actions/cloud-error';
import { getCoreApiHeaders } from '@/src/auth/session';
import { coreApiUrl } from './core-api-url';

export type CloudQuery = Record<string, string | number | boolean | null | undefined>;

export interface CloudRequest<T = unknown> {
  method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  /** Sent as JSON, except form data and texts, which go as they are. */
  body?: unknown;
  /** Values that are absent are left out. */
  query?: CloudQuery;
  /** Another service of the account than the core API. */
  base?: string;
  timeoutMs?: number;
  /** What stands between several reasons of a refusal. */
  between?: string;
  /** What the answer is. Without it, the answer stays as it came. */
  reads?: Schema<T>;
}

export function queryText(query: CloudQuery = {}): string {
  const given = Object.entries(query).filter(([, value]) => value !== undefined && value !== null);
  const text = new URLSearchParams(given.map(([key, value]) => [key, String(value)])).toString();
  return text && `?${text}`;
}

/** Joins path segments that come from outside; none of them can leave its place. */
export function pathSegment(value: string): string {
  const text = encodeURIComponent(value);
  if (!text || text === '.' || text === '..') throw new CloudError('This address is not complete.', 400);
  return text;
}

/**
 * One request to the account's backend as the signed-in user. Gives the answer's body; every failure is a
 * `CloudError` whose message can be shown.
 */
export async function cloudRequest<T>(path: string, options: CloudRequest<T> = {}): Promise<NoInfer<T>> {
  const { method = 'GET', body, query, base = coreApiUrl(), timeoutMs = 60_000, between, reads } = options;
  const asIs = body instanceof FormData || typeof body === 'string';
  const headers = await getCoreApiHeaders();
  // The parts of a form are told apart by a line that only `fetch` knows.
  if (body instanceof FormData) delete headers['Content-Type'];

  let answer: Response;
  let text: string;
  try {
    answer = await fetch(`${base}${path}${queryText(query)}`, {
      method,
      headers,
      body: body === undefined ? undefined : asIs ? (body as BodyInit) : JSON.stringify(body),
      cache: 'no-store',
      signal: AbortSignal.timeout(timeoutMs),
    });
    text = await answer.text();
  } catch (error) {
    throw unreachable(error);
  }
  const reply = readJson(text);
  // What somebody wants gone may be gone already, as when only an answer got lost.
  // With an answer to read it is about something that stays, such as the message that a pin is taken off.
  if (method === 'DELETE' && answer.status === 404 && !reads) return null as T;
  if (!answer.ok) throw refusal(answer.status, reply, between);
  const answered = reads ? readAs(reads, reply) : (reply as T);
  if (answered === undefined) throw new CloudError(UNREADABLE);
  return answered;
}

function readJson(text: string): unknown {
  try {
    return text ? JSON.parse(text) : null;
  } catch {
    return null;
  }
}

function unreachable(error: unknown): CloudError {
  const { name, cause } = error as { name?: string; cause?: { code?: string } };
  if (name === 'TimeoutError') return new CloudError('The service took too long to answer. Try again.');
  const code = cause?.code;
  return new CloudError(
    code ? `Couldn't reach the service (${code}).` : "Couldn't reach the service.",
    null,
    code,
  );
}

function refusal(status: number, reply: unknown, between = '. '): CloudError {
  const { message, error } = (reply ?? {}) as { message?: unknown; error?: { code?: string } };
  const said = Array.isArray(message) ? message.join(between) : message;
  const words =
    typeof said === 'string' && said.trim()
      ? said
      : `The server refused this (${status}) without saying why.`;
  return new CloudError(words, status, error?.code, reply);
}
