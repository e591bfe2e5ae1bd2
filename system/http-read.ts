import { messageOfRequest } from '@/common/text/error-message.pure';
import { connectionsOut } from './way-out';

const connections = connectionsOut();

export interface HttpReadOptions extends Pick<RequestInit, 'method' | 'headers' | 'body' | 'redirect'> {
  /** Covers connecting, the answer and all of its body. */
  timeoutMs: number;
  /** Reading stops here, so that no answer can fill the memory (default 1 million). */
  maxChars?: number;
  /** Ends it earlier. */
  signal?: AbortSignal;
}

/** Any status is an answer; only what never came, or came too late, is none. */
export type HttpRead =
  | {
      answered: true;
      status: number;
      statusText: string;
      headers: Headers;
      body: string;
      /** The body was longer than what is kept. */
      truncated: boolean;
      durationMs: number;
    }
  | { answered: false; timedOut: boolean; error: string; durationMs: number };

/** Asks a server that somebody else wrote, and reads its answer as text. Never rejects. */
export async function readHttp(url: string, options: HttpReadOptions): Promise<HttpRead> {
  const { timeoutMs, maxChars = 1_000_000, signal, ...request } = options;
  const limit = AbortSignal.timeout(timeoutMs);
  const startedAt = performance.now();
  const passed = () => Math.round(performance.now() - startedAt);
  try {
    const response = await fetch(url, {
      ...request,
      dispatcher: connections,
      signal: signal ? AbortSignal.any([limit, signal]) : limit,
    } as RequestInit);
    const read = await readText(response.body, maxChars);
    const { status, statusText, headers } = response;
    return { answered: true, status, statusText, headers, ...read, durationMs: passed() };
  } catch (error) {
    return {
      answered: false,
      timedOut: limit.aborted,
      error: messageOfRequest(error),
      durationMs: passed(),
    };
  }
}

async function readText(stream: ReadableStream<Uint8Array> | null, maxChars: number) {
  let body = '';
  const decoder = new TextDecoder();
  for await (const part of stream ?? []) {
    body += decoder.decode(part, { stream: true });
    // Leaving the loop hangs up.
    if (body.length > maxChars) return { body: body.slice(0, maxChars), truncated: true };
  }
  return { body: body + decoder.decode(), truncated: false };
}
