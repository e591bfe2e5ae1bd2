import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { ApiCallRequest, ApiCallResult } from '@/common/apps/api-calls';
import { register } from '@/quarn/daemon/apps/dev-server-table';
import type { OpenPageWindow } from '@/quarn/daemon/server/types';
import { startComputer } from '@/test/computer';

/**
 * Holds the address that the page window loaded last. The window's capture returns it in place of
 * an image.
 */
let shown = '';
const openPageWindow: OpenPageWindow = () => ({
  async load(url) {
    // Throws before the address is noted, which gives the walkthrough one page that fails beside
    // one that opens.
    if (url.endsWith('/cart')) throw new Error('refused');
    shown = url;
  },
  loadFile: async () => {},
  title: () => '',
  capture: async () => Buffer.from(shown),
  close() {},
});
const { home, cloud, account, daemon } = await startComputer({ desktop: { openPageWindow } });
const { project: projectId } = account;
const folder = join(home, 'brimlet/org/shop/orders');
let appId: string;

/**
 * Text is written as it is and anything else as JSON. Missing folders are made, so a name may
 * contain a subfolder.
 */
function lay(name: string, content: unknown) {
  const path = join(folder, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content));
}

/** A service that answers with what it was asked. */
const service = createServer(async (request: IncomingMessage, response) => {
  let body = '';
  for await (const part of request) body += part;
  const { url = '', method, headers } = request;
  // The service describes only /live, while the file laid in the folder describes only /kept. The
  // listed operations thus tell which of the two was read.
  if (url === '/openapi.json') return response.end(JSON.stringify({ paths: { '/live': { get: {} } } }));
  if (url === '/moved') return response.writeHead(302, { location: 'http://evil.test' }).end();
  if (url === '/long') return response.end('x'.repeat(300_000));
  response.writeHead(url === '/none' ? 404 : 200).end(JSON.stringify({ method, url, headers, body }));
});
/**
 * Enters the test service into the table of dev servers. The port can only be read once the
 * service listens, because listening on port 0 lets the system choose one.
 */
const runHere = () => {
  const { port } = service.address() as AddressInfo;
  const what = {
    webAppId: appId,
    kind: 'api',
    cwd: folder,
    script: 'dev',
    flavor: 'web' as const,
    output: '',
  };
  const times = { startedAt: 0, lastUsedAt: 0 };
  register({ ...what, ...times, port, url: `http://127.0.0.1:${port}`, tunnel: false, adopted: true });
};

beforeAll(async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  await new Promise<void>((done) => service.listen(0, '127.0.0.1', done));
  const app = { projectId, type: 'api', framework: 'hono', name: 'Orders' };
  // The app comes first, since both the marker file and the link to the folder need its id.
  appId = (await account.computer('POST /quarn/apps', app)).id;
  lay('.brimlet-app', { appId, projectId });
  await account.computer('PUT /quarn/app-folders', { projectId, webAppId: appId, localPath: folder });
});
afterAll(() => service.close());

/**
 * Without a result, or with an empty body as from /moved, the echo is an empty object. A body that
 * isn't JSON makes this throw, so the test of /long posts its call directly.
 */
const send = async (request: ApiCallRequest) => {
  const { status, body } = await daemon.post(`/v1/apps/${appId}/api/call`, request);
  const result = body.data as ApiCallResult | undefined;
  return { status, error: body.error?.message as string, result, echo: JSON.parse(result?.body || '{}') };
};

test('the running service is asked first, then its file', async () => {
  const catalog = async (query = '') =>
    (await daemon.get(`/v1/projects/${projectId}/api-catalog${query}`)).body.data.services;
  const security = [{ Key: [] }];
  const schemes = { securitySchemes: { Key: { type: 'apiKey', in: 'query', name: 'key' } } };
  const info = { title: 'Order desk' };
  lay('docs/openapi.json', { info, paths: { '/kept': { get: { security } } }, components: schemes });
  lay('.env', 'KEY=open sesame\n');
  // A list that couldn't be read is no project without services.
  cloud.faults.add({ path: '*/apps', status: 503, times: 1 });
  expect((await daemon.get(`/v1/projects/${projectId}/api-catalog`)).status).toBe(503);
  const [stopped] = await catalog();
  expect(stopped).toMatchObject({
    appName: 'Orders',
    source: join(folder, 'docs/openapi.json'),
    operations: [{ path: '/kept' }],
    credentials: { Key: { envKey: 'KEY' } },
  });
  // The catalog names the variable that holds the credential, but not its value.
  expect(JSON.stringify(stopped)).not.toContain('sesame');
  // An app without a name in the cloud goes by the title in its own description.
  cloud.faults.add({ path: '*/apps', status: 200, body: [{ id: appId, type: 'api', name: '' }], times: 1 });
  expect((await catalog())[0].appName).toBe('Order desk');
  expect((await catalog('?environment=live'))[0].note).toBe('No production URL is available yet.');
  expect((await send({ path: '/x' })).error).toContain('not running on this computer');
  expect((await send({ path: '/x', environment: 'preview' })).status).toBe(409);

  // The file is still in the folder, yet from here on the running service's description wins.
  runHere();
  expect((await catalog(`?appId=${appId}`))[0].operations).toMatchObject([{ path: '/live' }]);
  expect(await catalog('?appId=another')).toEqual([]);
});

test('a call carries the app’s credentials, and no answer shows them', async () => {
  lay(
    '.env',
    'API_TOKEN=token-of-the-app\nKEY=open sesame\nBASIC=jane:päss word\nSESSION_ID=cookie-secret\n',
  );
  // With envKey null, the variable is found by the credential's name: key leads to KEY, and
  // session_id to SESSION_ID.
  const auth = { scheme: 'none', kind: 'apiKey', envKey: null } as const;
  const envCredentials: ApiCallRequest['envCredentials'] = [
    { ...auth, location: 'query', name: 'key' },
    { ...auth, location: 'cookie', name: 'session_id' },
  ];
  // The headers are taken directly from the requests, because the echo reaches the caller with its
  // secrets replaced.
  const seen: IncomingMessage['headers'][] = [];
  service.on('request', ({ headers }) => seen.push(headers));
  // The sent path tries three things at once: an old key that must give way to the one from the
  // settings, a limit that must stay, and a fragment that must not reach the service. The Host
  // header must not replace the real one either.
  const { result, echo } = await send({
    path: '/orders?key=old&limit=2#top',
    headers: { cookie: 'a=1', Host: 'evil.test' },
    envCredentials,
  });
  // No credential in the call mentions API_TOKEN; its value is sent as a bearer token all the
  // same. The cookie from the settings is added after the caller's own.
  expect(seen[0]).toMatchObject({
    authorization: 'Bearer token-of-the-app',
    cookie: 'a=1; session_id=cookie-secret',
    host: expect.stringContaining('127.0.0.1'),
  });
  expect(result?.url).toMatch(/\/orders\?limit=2&key=\[redacted\]$/);
  // The service received the real key and sent it back. It is replaced in the body of the answer
  // too, not only in the result's own address.
  expect(echo.url).toBe('/orders?limit=2&key=[redacted]');
  expect(result?.body).not.toMatch(/token-of-the-app|sesame|cookie-secret/);

  const basic = {
    ...auth,
    kind: 'basic',
    envKey: 'BASIC',
    location: 'header',
    name: 'Authorization',
  } as const;
  await send({ path: '/', envCredentials: [basic] });
  // The user and password are encoded as UTF-8 before base64, which the umlauts make visible.
  expect(seen[1]?.authorization).toBe(`Basic ${Buffer.from('jane:päss word').toString('base64')}`);
  // An authorization header that the caller wrote is kept, even though the same credential is
  // given.
  await send({ path: '/', envCredentials: [basic], headers: { authorization: 'Bearer expired' } });
  expect(seen[2]?.authorization).toBe('Bearer expired');
});

test('whatever the service answers is an answer; a file that can’t be sent is named', async () => {
  // Here ok means that an answer came back, whatever its status.
  expect((await send({ path: '/none' })).result).toMatchObject({ ok: true, status: 404 });
  // The redirect itself is the answer; it isn't followed to its location.
  expect((await send({ path: '/moved' })).result).toMatchObject({ ok: true, status: 302 });
  const { result } = await daemon
    .post(`/v1/apps/${appId}/api/call`, { path: '/long' })
    .then(({ body }) => ({ result: body.data as ApiCallResult }));
  // Of 300,000 characters, 262,144 are kept, which is 256 times 1,024, and the result says that it
  // was cut.
  expect([result.truncated, result.body.length]).toEqual([true, 262_144]);
  // A path has to be relative to the service, so a full address is refused.
  expect((await send({ path: 'http://evil.test/' })).status).toBe(400);

  lay('sales.csv', 'a,b');
  // The given content type lacks a boundary, so the one that is sent has to be completed. The file
  // that doesn't exist is left out with a note while the rest of the form still goes, including
  // the field with an empty value.
  const upload = await send({
    path: '/up',
    method: 'post',
    headers: { 'content-type': 'multipart/form-data' },
    form: [
      { name: 'file', filePath: join(folder, 'sales.csv'), contentType: 'text/csv' },
      { name: 'gone', filePath: join(folder, 'gone.csv') },
      { name: 'limit', value: '' },
    ],
  });
  expect(upload.echo.headers['content-type']).toContain('boundary=');
  expect(upload.echo.body).toMatch(/name="file"; filename="sales.csv"\r\nContent-Type: text\/csv\r\n\r\na,b/);
  expect(upload.echo.body).toContain('name="limit"');
  expect(upload.result?.notes).toEqual(['gone.csv wasn’t sent: it can’t be read.']);
});

test('reports are listed, shown and exported whole', async () => {
  const get = async (path = '') => (await daemon.get(`/v1/apps/${appId}/reports${path}`)).body;
  expect((await get()).data).toMatchObject({ reports: [], note: expect.stringContaining('No reports yet') });
  // This makes 602 rows: two with names and 600 empty ones. The list and the page stop at 500, of
  // which one has a cost and 499 don't. The export holds all 602 and a header, hence 603 lines.
  const rows = [{ name: 'A, "b"', cost: 1200 }, { name: 'B' }, ...Array.from({ length: 600 }, () => ({}))];
  lay('reports/May sales.json', { title: 'May', rows });
  expect((await get()).data.reports).toMatchObject([{ id: 'May sales', title: 'May', rows: 500 }]);
  expect((await get('/May%20sales')).data).toMatchObject({ known: 1, missing: 499 });
  const csv = (await get('/May%20sales/csv')).split('\n');
  // A value with a comma or quotes is put in quotes, and its own quotes are doubled. A missing
  // cost leaves its column empty.
  expect([csv.length, ...csv.slice(0, 3)]).toEqual([603, 'name,cost', '"A, ""b""",1200', 'B,']);
  // An id that leads out of the reports folder is answered as not found.
  expect((await get('/..%2F.brimlet-app')).error).toMatchObject({ code: 'bad_request', status: 404 });
});

test('the pages of a walkthrough are photographed from the running app', async () => {
  const door = `/v1/apps/${appId}/walkthrough`;
  // There is no walkthrough.json yet, so there is nothing to photograph.
  expect((await daemon.post(`${door}/capture`)).status).toBe(400);
  // A page may be a bare route or a record with a caption.
  lay('walkthrough.json', ['/', { route: '/cart', caption: 'The cart' }]);
  const { shots, caption } = (await daemon.post(`${door}/capture`)).body.data;
  // The failed page keeps its place in the list with an error, and the capture as a whole still
  // succeeds.
  expect(shots).toEqual([
    { route: '/', dataUri: expect.stringMatching(/^data:image\/png;base64,/) },
    { route: '/cart', error: 'The page did not open.' },
  ]);
  expect(caption).toContain('1 of 2 pages');
  expect((await daemon.get(door)).body.data).toMatchObject({
    title: 'How it works',
    previewUrl: expect.any(String),
  });
});
