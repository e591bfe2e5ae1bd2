/*
 * Reads from a small local server whose paths redirect, stall, never end or answer 404, and checks
 * that each gives a result instead of a rejection.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, expect, test } from 'vitest';
import { readHttp } from './http-read';
import { freePort } from './loopback';

const server = createServer((request, response) => {
  if (request.url === '/moved') response.writeHead(302, { location: '/' }).end();
  else if (request.url === '/stalls') response.write('half');
  else if (request.url === '/endless') setInterval(() => response.write('é'.repeat(1_000)), 1).unref();
  else response.writeHead(404).end('Not here: é');
}).listen(0, '127.0.0.1');
await new Promise((done) => server.once('listening', done));
const at = (path: string) => `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`;
// The stalled and the endless answer never finish by themselves, so their connections are cut for
// the server to close.
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

test('reads any answer as text, as much of it as asked for and no longer than allowed', async () => {
  const timeoutMs = 10_000;
  expect(await readHttp(at('/'), { timeoutMs })).toMatchObject({ status: 404, body: 'Not here: é' });
  expect(await readHttp(at('/moved'), { timeoutMs, redirect: 'manual' })).toMatchObject({ status: 302 });
  // Parts of 1,000 characters pass the limit at 2,000 and are cut to 1,500; `é` is two bytes, so
  // this counts characters.
  expect(await readHttp(at('/endless'), { timeoutMs, maxChars: 1_500 })).toMatchObject({
    body: 'é'.repeat(1_500),
    truncated: true,
  });
  // The limit holds for the body too.
  expect(await readHttp(at('/stalls'), { timeoutMs: 100 })).toMatchObject({
    answered: false,
    timedOut: true,
  });
  const closed = await freePort();
  // `localhost` may stand for several addresses, and the reason must be found in that error as
  // well.
  for (const host of ['127.0.0.1', 'localhost'])
    expect(await readHttp(`http://${host}:${closed}/`, { timeoutMs })).toMatchObject({
      answered: false,
      timedOut: false,
      error: expect.stringContaining('ECONNREFUSED'),
    });
});
