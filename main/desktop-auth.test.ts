/*
 * Exercises the sign-in against a real HTTP server on this computer, reached through the same
 * channel handlers that a page would call. Before each test the server listens anew, the
 * environment points to it and a new `DesktopAuth` with no secrets registers its handlers. Tests
 * swap `answer` to decide the next reply, while `seen` collects what arrived.
 */
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setPageChannels } from '@/system/page-channels';
import { DesktopAuth } from './desktop-auth';

let answer: RequestListener;
const seen: string[] = [];
const server = createServer((request, response) => {
  // Ends in a space when no secret was sent, as the start request in the expected list shows.
  seen.push(`${request.method} ${request.url} ${request.headers['x-desktop-auth-secret'] ?? ''}`);
  answer(request, response);
});
const handlers: Record<string, (...args: unknown[]) => unknown> = {};
const call = async (channel: string, ...args: unknown[]) =>
  handlers[channel]!({ pageId: 1, url: '' }, ...args);
const json =
  (status: number, body: unknown): RequestListener =>
  (_request, response) => {
    // Strings go out raw, so a case can send an empty or broken body.
    response.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body));
  };

beforeEach(async () => {
  seen.length = 0;
  // Port 0 asks the system for a free port, which is known only once listening has begun.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  vi.stubEnv(
    'BRIMLET_CORE_API_SERVICE_BASE_URL',
    `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
  );
  setPageChannels({
    handle: (channel, handler) => {
      handlers[channel] = handler as never;
      return () => {};
    },
    broadcast: () => {},
    sendTo: () => {},
  });
  new DesktopAuth().registerDesktopAuthChannels();
});
afterEach(() => {
  server.close();
  // Ends connections that are still open, which `close` leaves to finish.
  server.closeAllConnections();
});

test('keeps the secret from the page, and forgets it with the first consume', async () => {
  const transaction = { transactionId: 'a/b', verificationUri: 'http://x' };
  answer = (request, response) => {
    // Its clock is another one than this computer's.
    response.setHeader('date', 'Sat, 01 Jan 2000 00:00:00 GMT');
    json(201, { ...transaction, clientSecret: 's3', expiresAt: '2000-01-01T00:10:00Z' })(request, response);
  };
  const { expiresAt, ...started } = (await call('desktop-auth:start')) as { expiresAt: string };
  expect(started).toEqual(transaction);
  // The service says 00:10 by a clock that reads 00:00, so ten minutes remain from now; rounding
  // absorbs the time the test itself takes.
  expect(Math.round((Date.parse(expiresAt) - Date.now()) / 60_000)).toBe(10);

  answer = json(500, {});
  expect(await call('desktop-auth:poll', 'a/b')).toEqual({ status: 'pending' });
  answer = json(200, { status: 'approved', consumeToken: 'c' });
  expect(await call('desktop-auth:poll', 'a/b')).toEqual({ status: 'approved', consumeToken: 'c' });

  answer = json(409, { message: 'Already used.' });
  await expect(call('desktop-auth:consume', 'a/b', 'c')).rejects.toThrow('Already used.');
  // The first consume removed the secret before it read the refusal, so this one fails in `ask`
  // without a request, and the cancel after it returns early. That is why `seen` holds four
  // entries.
  await expect(call('desktop-auth:consume', 'a/b', 'c')).rejects.toThrow(
    'Desktop sign-in request is unavailable',
  );
  await call('desktop-auth:cancel', 'a/b');
  expect(seen).toEqual([
    'POST /desktop-auth/transactions ',
    'GET /desktop-auth/transactions/a%2Fb s3',
    'GET /desktop-auth/transactions/a%2Fb s3',
    'POST /desktop-auth/transactions/a%2Fb/consume s3',
  ]);
});

// The service's own words win except for 429 and 404, which are decided by status before the body
// is read.
test.each([
  [429, { message: 'slow down' }, /^Too many sign-in attempts/],
  [404, '', /wrong backend/],
  [503, '', /^The sign-in service is having a problem/],
  [503, { message: 'Down until noon.' }, /^Down until noon\.$/],
  [400, { error: 'Bad device.' }, /^Bad device\.$/],
  [400, { message: { no: 'text' } }, /^Sign-in was refused \(400\)\.$/],
  [401, 'not json', /^Sign-in was refused \(401\)\.$/],
])('says why a start was refused: %s %j', async (status, body, sentence) => {
  answer = json(status, body);
  await expect(call('desktop-auth:start')).rejects.toThrow(sentence);
});

test('tells a service that is not there from one that refuses', async () => {
  vi.stubEnv('BRIMLET_CORE_API_SERVICE_BASE_URL', 'http://127.0.0.1:1');
  await expect(call('desktop-auth:start')).rejects.toThrow(
    'Could not reach the sign-in service at http://127.0.0.1:1.',
  );
});
