import { randomUUID } from 'node:crypto';
import { createServer, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';

/** Longer than an answer takes that is sent at once. */
const WHOLE_WITHIN_MS = 300;

interface Waiting {
  status: number;
  headers: Record<string, string | string[]>;
  early: Uint8Array[];
  /** The part that was being waited for. */
  next: Promise<ReadableStreamReadResult<Uint8Array>>;
  rest: ReadableStreamDefaultReader<Uint8Array>;
}

const waiting = new Map<string, Waiting>();
let server: Promise<Server> | undefined;

/**
 * An intercepted request can only be answered as a whole. What is still being sent after a moment comes from a server of
 * its own, to which the browser is led unseen: its address is given in place of the body.
 */
export async function bodyOfAnswer(
  response: Response,
  headers: readonly { name: string; value: string }[],
  isSameOrigin: boolean,
): Promise<{ whole: Buffer } | { from: string }> {
  const rest = response.body?.getReader();
  const early: Uint8Array[] = [];
  if (!rest) return { whole: Buffer.alloc(0) };
  const late = sleep(WHOLE_WITHIN_MS, 'late' as const);
  let next = rest.read();
  for (;;) {
    const part = await Promise.race([next, late]);
    if (part === 'late') break;
    if (part.done) return { whole: Buffer.concat(early) };
    early.push(part.value);
    next = rest.read();
  }
  const told: Waiting['headers'] = {};
  for (const { name, value } of headers)
    told[name.toLowerCase()] = [told[name.toLowerCase()] ?? [], value].flat();
  if (isSameOrigin) told['access-control-expose-headers'] = Object.keys(told).join(', ');
  const id = randomUUID();
  waiting.set(id, { status: response.status, headers: told, early, next, rest });
  server ??= open();
  const { port } = (await server).address() as AddressInfo;
  return { from: `http://127.0.0.1:${port}/${isSameOrigin ? 'own' : 'other'}/${id}` };
}

function open(): Promise<Server> {
  const made = createServer((request, response) => {
    const [, whose, id = ''] = request.url?.split('/') ?? [];
    const { origin, 'access-control-request-headers': asked } = request.headers;
    // To the browser this is another server than the page's own.
    const allowed = {
      'access-control-allow-origin': origin ?? '*',
      ...(origin && { 'access-control-allow-credentials': 'true' }),
    };
    if (request.method === 'OPTIONS') {
      const methods = { 'access-control-allow-methods': '*', 'access-control-allow-headers': asked ?? '' };
      return void response.writeHead(204, { ...allowed, ...methods }).end();
    }
    const answer = waiting.get(id);
    waiting.delete(id);
    if (!answer) return void response.writeHead(404).end();
    response.writeHead(answer.status, { ...answer.headers, ...(whose === 'own' && allowed) });
    send(answer, response).catch(() => response.destroy());
  });
  return new Promise((done) => made.listen(0, '127.0.0.1', () => done(made.unref())));
}

async function send({ early, next, rest }: Waiting, response: ServerResponse): Promise<void> {
  response.once('close', () => rest.cancel().catch(() => {}));
  for (const part of early) response.write(part);
  for (let part = await next; !part.done; part = await rest.read()) response.write(part.value);
  response.end();
}
