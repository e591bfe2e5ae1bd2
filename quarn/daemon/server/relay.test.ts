import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test } from 'vitest';
import { UpstreamClient } from '@/quarn/daemon/cloud/upstream';
import { startTestDaemon } from '@/test/daemon-client';
import { relay, relayed, upstreamPath } from './relay';
import { routes } from './route';

const ends: (() => void)[] = [];
afterEach(() => {
  for (const end of ends.splice(0)) end();
});

/** A cloud that answers as told and remembers what it was asked. */
async function cloud(answer: RequestListener = (_, response) => response.end('{}')) {
  const seen: { method?: string; url?: string; type?: string; body: string }[] = [];
  const server = createServer(async (request, response) => {
    let body = '';
    for await (const chunk of request) body += chunk;
    seen.push({ method: request.method, url: request.url, type: request.headers['content-type'], body });
    answer(request, response);
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  ends.push(() => {
    server.close();
    server.closeAllConnections();
  });
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { seen, url, upstream: clientOf(`${url}/`) };
}

const clientOf = (url: string, token: string | undefined = 'jwt-of-mine') =>
  new UpstreamClient({
    getBridgeJwt: () => token,
    getCoreApiUrl: () => url,
  });

test('every answer of the cloud becomes a value with the best words there are', async () => {
  let next = { status: 200, body: '' };
  const { upstream } = await cloud((_, response) => response.writeHead(next.status).end(next.body));
  const page = { data: [{ id: 'm1' }], hasMoreBefore: false };
  const credits = { error: { code: 'insufficient_credits', message: 'Not enough credits.', required: 4 } };
  const cases: [status: number, body: unknown, result: object][] = [
    [200, page, { ok: true, status: 200, data: page }],
    [201, 'text', { ok: true, status: 201, data: 'text' }],
    [204, '', { ok: true, status: 204, data: undefined }],
    [
      400,
      { statusCode: 400, message: ['a', 7, 'b'], error: 'Bad Request' },
      { errorCode: 'upstream_error', errorMessage: 'a; b' },
    ],
    [402, credits, { status: 402, errorCode: 'insufficient_credits', errorMessage: 'Not enough credits.' }],
    [
      400,
      { error: { code: 'conflict', message: 'No.' } },
      { errorCode: 'upstream_error', errorMessage: 'No.' },
    ],
    [
      403,
      { error: { code: 'unauthorized' } },
      { status: 403, errorCode: 'unauthorized', errorMessage: 'Upstream 403' },
    ],
    [401, 'null', { errorCode: 'unauthorized', errorMessage: 'Upstream 401' }],
    [502, 'Bad gateway', { errorCode: 'upstream_error', errorMessage: 'Bad gateway' }],
  ];
  for (const [status, body, result] of cases) {
    next = { status, body: typeof body === 'string' ? body : JSON.stringify(body) };
    expect(await upstream.call({ path: '/x' }), String(body)).toMatchObject(result);
  }
});

test('requests go where they were meant to, with exactly what was given', async () => {
  const { upstream, seen } = await cloud();
  await upstream.call({ path: '/a?limit=1&x=2', query: { limit: 5, none: undefined, zero: null } });
  await upstream.callAbsolute('/v1/tasks', { body: { a: 1 }, changes: [] });
  await upstream.call({ path: '/b', binary: Buffer.from('bundle'), body: {}, method: 'PUT', changes: [] });
  expect(seen).toEqual([
    { method: 'GET', url: '/quarn/a?limit=5&x=2&zero=null', type: undefined, body: '' },
    { method: 'POST', url: '/v1/tasks', type: 'application/json', body: '{"a":1}' },
    { method: 'PUT', url: '/quarn/b', type: 'application/x-git-bundle', body: 'bundle' },
  ]);
  // An id that climbs out of its place is refused here, for every caller.
  for (const id of ['..', '.', '%2e%2E']) {
    expect(await upstream.call({ path: `/projects/${id}/x` })).toMatchObject({ ok: false, status: 400 });
  }
  expect(await clientOf('http://localhost:1', '').call({ path: '/a' })).toMatchObject({
    status: 401,
    errorCode: 'unauthorized',
  });
  expect(seen).toHaveLength(3);
});

test.each([
  ['7', 7_000],
  [new Date(Date.now() + 60_000).toUTCString(), 60_000],
  ['99999999', 600_000],
  ['soon', undefined],
])('a busy cloud says when it wants to be asked again: %s', async (retryAfter, pause) => {
  const { upstream } = await cloud((_, response) =>
    response.writeHead(429, { 'retry-after': retryAfter }).end(),
  );
  const { retryAfterMs } = (await upstream.call({ path: '/x' })) as { retryAfterMs?: number };
  expect(retryAfterMs && Math.round(retryAfterMs / 10_000)).toBe(pause && Math.round(pause / 10_000));
});

test('an unreachable cloud is named by its origin and nothing more', async () => {
  const local = await clientOf('http://localhost:1').call({ path: '/projects/p1?secret=x' });
  expect(local).toMatchObject({ status: 502, errorCode: 'not_connected' });
  expect(local.errorMessage).toMatch(
    /^Couldn't reach Brimlet \(http:\/\/localhost:1\): connect ECONNREFUSED .+\. Nothing is answering there — the local core-api is probably not running\.$/,
  );
  const broken = await clientOf('nowhere').call({ path: '/p1' });
  expect(broken.errorMessage).toBe(
    "Couldn't reach Brimlet: Invalid URL. Check your connection, then try again.",
  );
  const given = await clientOf('http://localhost:1').call({ path: '/x', signal: AbortSignal.abort() });
  expect(given).toMatchObject({ status: 502, errorCode: 'not_connected' });
  const { upstream } = await cloud((_, response) => {
    response.write('{"half":');
    setTimeout(() => response.destroy(), 20);
  });
  expect(await upstream.call({ path: '/x' })).toMatchObject({ status: 502, errorCode: 'not_connected' });
});

test('an event stream is handed over as it runs and ends with its caller', async () => {
  let left = false;
  const { upstream } = await cloud((request, response) => {
    if (request.url === '/refused') return response.writeHead(409).end();
    response.write('event: unknown\n\n');
    response.on('close', () => {
      left = true;
    });
  });
  const caller = new AbortController();
  const stream = await upstream.stream('/runs/r1/stream', { signal: caller.signal });
  if (!stream.ok) throw new Error(stream.message);
  stream.body.on('error', () => {});
  const first = await new Promise((done) => stream.body.once('data', done));
  expect(String(first)).toBe('event: unknown\n\n');
  caller.abort();
  await expect.poll(() => left).toBe(true);
  const refused = await upstream.stream('/refused');
  expect(refused).toEqual({ ok: false, status: 409, message: 'Upstream refused the stream (409).' });
});

test('a relay passes on what was sent, and never a body it could not read', async () => {
  const { url, seen } = await cloud((request, response) =>
    request.url?.startsWith('/quarn/made') ? response.writeHead(201).end('{"id":1}') : response.end(),
  );
  const body = (sent: unknown) => ({ operation: (sent as { operation: string }).operation });
  const table = routes({
    'POST /call/:id': (call) => relay(call, { path: upstreamPath('call', call.id), body }),
    'POST /pictures': { limit: 6 * 1024 * 1024, answer: relayed() },
    '* /made': relayed('limit'),
    'POST /made/:id': relayed('limit'),
  });
  const client = await startTestDaemon({
    cloud: { url, bridgeToken: 'x' },
    hooks: { routes: [table] },
  });
  ends.push(client.stop);

  expect(await client.post('/v1/made/a%2Fb?limit=1&other=2', { x: 1 })).toEqual({
    status: 201,
    body: { data: { id: 1 } },
  });
  expect(await client.remove('/v1/made')).toMatchObject({ status: 201 });
  await client.post('/v1/call/x', { operation: 'send', projectId: 'smuggled' });
  expect(seen.splice(0)).toMatchObject([
    { method: 'POST', url: '/quarn/made/a%2Fb?limit=1', body: '{"x":1}' },
    { method: 'DELETE', url: '/quarn/made', body: '' },
    { method: 'POST', url: '/quarn/call/x', body: '{"operation":"send"}' },
  ]);

  const large = JSON.stringify('z'.repeat(5 * 1024 * 1024));
  expect((await client.post('/v1/made', '{oops')).body.error.message).toContain('not valid JSON');
  expect((await client.post('/v1/made', large)).body.error.message).toContain('too long');
  expect(seen).toEqual([]);
  expect(await client.post('/v1/pictures', large)).toEqual({ status: 200, body: { data: null } });
  expect(seen[0]?.body).toHaveLength(large.length);
});

test('what its owner wants gone and is gone already is gone, and an agent hears that there is none', async () => {
  const { url } = await cloud((_, response) => response.writeHead(404).end());
  const client = await startTestDaemon({
    cloud: { url, bridgeToken: 'x' },
    hooks: { routes: [routes({ '* /customers/:id': relayed() })] },
  });
  ends.push(client.stop);
  const { remove, get } = client.page;
  const asked = await Promise.all([
    remove('/v1/customers/1'),
    get('/v1/customers/1'),
    client.remove('/v1/customers/1'),
  ]);
  expect(asked.map(({ status }) => status)).toEqual([200, 404, 404]);
});
