/*
 * Sends requests through the in-process HTTP pair and looks at what arrives on both sides. Each
 * test brings its own listener as the server and calls `handle` as a browser would call fetch.
 * Covered are large bodies, repeated headers, aborted streams and answers without a body.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { memoryHttp } from './memory-http';

const at = (path: string, init?: RequestInit) => new Request(`http://localhost:51733${path}`, init);

test('passes method, host, body and several cookies through without a port', async () => {
  const { server, handle } = memoryHttp((request, response) => {
    const parts: Buffer[] = [];
    request.on('data', (part: Buffer) => parts.push(part));
    request.on('end', () => {
      response.setHeader('set-cookie', ['a=1', 'b=2; HttpOnly']);
      response.statusCode = 201;
      response.end(`${request.method} ${request.headers.host} ${request.url} ${Buffer.concat(parts).length}`);
    });
  });
  // Far more than a stream buffers, so it arrives whole only if each held-back write is released
  // once the other side has read.
  const body = 'x'.repeat(3_000_000);
  const answer = await handle(at('/a?b=c', { method: 'POST', body }));

  expect(answer.status).toBe(201);
  expect(answer.headers.getSetCookie()).toEqual(['a=1', 'b=2; HttpOnly']);
  expect(await answer.text()).toBe('POST localhost:51733 /a?b=c 3000000');
  expect(server.listening).toBe(false);
});

test('streams an answer and tells the server when nobody reads it any more', async () => {
  let closed = false;
  const { handle } = memoryHttp(async (_request, response) => {
    response.on('close', () => {
      closed = true;
    });
    response.write('first');
    // Only the `close` event ends this loop. Were the abort not passed on, the poll below would
    // run out of time.
    while (!closed) {
      await sleep(5);
      response.write('more');
    }
  });
  const controller = new AbortController();
  const answer = await handle(at('/', { signal: controller.signal }));
  const reader = answer.body!.getReader();
  // Text written later may already hang on the first chunk.
  expect(new TextDecoder().decode((await reader.read()).value)).toMatch(/^first/);

  controller.abort();
  await expect.poll(() => closed).toBe(true);
});

test('answers without a body stay without one', async () => {
  const { handle } = memoryHttp((request, response) => {
    response.statusCode = request.url === '/none' ? 204 : 200;
    response.end(request.url === '/none' ? undefined : 'text');
  });
  // `Response` refuses any body with status 204, even an empty stream.
  expect((await handle(at('/none'))).body).toBeNull();
  expect(await (await handle(at('/head', { method: 'HEAD' }))).text()).toBe('');
});
