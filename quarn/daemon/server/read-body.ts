import type { IncomingMessage } from 'node:http';
import { StringDecoder } from 'node:string_decoder';
import { isRecord } from '@/common/daemon/json.pure';
import type { Fields, TypedRequest } from './terms';

/** The longest body a route takes unless it states a limit of its own, in characters. */
export const MAX_BODY_CHARS = 5 * 1024 * 1024;
/**
 * How much of a body that is too long is still read and thrown away, so that an honest caller
 * gets an answer instead of a broken connection. Beyond it the connection is cut.
 */
const MAX_DISCARDED_BYTES = 64 * 1024 * 1024;

export type BodyProblem = 'not_json' | 'too_long' | 'broken_off';

interface ReadBody {
  value: unknown;
  problem?: BodyProblem;
}

/** Held weakly: a body goes away together with its request. */
const bodies = new WeakMap<IncomingMessage, Promise<ReadBody>>();

/**
 * The JSON body of a request, read once and then answered from memory. It never fails: a body that is
 * missing, too long or no JSON gives `{}`, and the route reports the field it misses.
 * `bodyProblem` tells the difference where it counts.
 */
export async function readJsonBody(request: IncomingMessage, maxChars = MAX_BODY_CHARS): Promise<unknown> {
  return (await read(request, maxChars)).value;
}

/** `readJsonBody` for the usual case: the body's fields, none when it is a list or a bare value. */
export async function readFields<T>(request: TypedRequest<T>): Promise<Fields<T>> {
  const body = await readJsonBody(request);
  return (isRecord(body) ? body : {}) as Fields<T>;
}

/** Why the body of a request could not be understood, when it was sent but reads as `{}`. */
export async function bodyProblem(request: IncomingMessage): Promise<BodyProblem | undefined> {
  return (await read(request, MAX_BODY_CHARS)).problem;
}

/** Remembers a body that was read elsewhere. */
export function cacheJsonBody(request: IncomingMessage, value: unknown): void {
  bodies.set(request, Promise.resolve({ value }));
}

function read(request: IncomingMessage, maxChars: number): Promise<ReadBody> {
  let body = bodies.get(request);
  if (!body) {
    body = collect(request, maxChars);
    bodies.set(request, body);
  }
  return body;
}

function collect(request: IncomingMessage, maxChars: number): Promise<ReadBody> {
  return new Promise((done) => {
    const decoder = new StringDecoder('utf8');
    let text = '';
    let discarded = 0;
    const stop = (problem: BodyProblem) => done({ value: {}, problem });
    // A caller that hung up before its body was asked for sends no event any more.
    if (request.destroyed) return stop('broken_off');

    request.on('data', (chunk: Buffer) => {
      if (discarded === 0) {
        text += decoder.write(chunk);
        if (text.length <= maxChars) return;
        text = '';
      }
      discarded += chunk.length;
      if (discarded > MAX_DISCARDED_BYTES) request.destroy();
    });
    request.on('end', () => {
      if (discarded > 0) return stop('too_long');
      text += decoder.end();
      if (text === '') return done({ value: {} });
      try {
        done({ value: JSON.parse(text) });
      } catch {
        stop('not_json');
      }
    });
    request.on('error', () => stop('broken_off'));
    request.on('close', () => stop(discarded > 0 ? 'too_long' : 'broken_off'));
  });
}
