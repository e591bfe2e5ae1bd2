/*
 * Starts daemons in a temporary home folder and calls them through the socket, loopback or
 * hand-written bytes. The first tests use `start`, which builds a `QuarnDaemon` with hardly any
 * hooks, to see which door it opens, keeps and replaces. The later ones use `startEcho`, whose
 * routes send back what the pipeline told them, so that scope, run and body can be read from the
 * answer. Both put their daemon in `started`, which is emptied after each test before the folder
 * goes.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { daemonClient, startTestDaemon, type TestDaemon } from '@/test/daemon-client';
import { daemonParts } from './parts';
import { bodyProblem, readFields } from './read-body';
import { sendData } from './respond';
import { routes } from './route';
import { QuarnDaemon } from './server';
import type { Answer, DaemonHooks, ProjectFinders } from './types';

const host = {
  getBridgeJwt: () => undefined,
  getCoreApiUrl: () => 'http://localhost:1',
  getWorkspaceId: () => 'p1',
  getDefaultProjectId: () => 'p1',
};
const hooks: DaemonHooks = { routes: [], projectFinders: {} as ProjectFinders };
let home: string;
const started: { stop(): void }[] = [];

/** A daemon as the app starts it, on the socket in the home folder. */
async function start() {
  const daemon = new QuarnDaemon(daemonParts(host), hooks);
  started.push(daemon);
  return { daemon, port: await daemon.start(), client: daemonClient(daemon.getSession()) };
}

const lateBody = vi.fn();

/** Answers what it was told about the request. */
const echo: Answer = async ({ request, response, segments, method, run, scope, internal }) => {
  sendData(response, { segments, method, run, scope, internal, body: await readFields(request) });
};
const fail: Answer = ({ segments }) => {
  // `/throw` has no second segment, so the error has no message and the answer must do without the
  // colon and detail.
  throw new Error(segments[1] ?? '');
};

async function startEcho(hooks = {}): Promise<TestDaemon> {
  const echoes = routes({
    'GET /files/*': echo,
    '* /apps': echo,
    'POST /app-folders/prepare': echo,
    'GET /throw': fail,
    'GET /throw/*': fail,
    async 'POST /late'({ request }) {
      // Waiting until the caller is gone makes `bodyProblem` start on a request that is already
      // destroyed, where no further event of the body may come.
      await vi.waitUntil(() => request.destroyed);
      lateBody(await bodyProblem(request));
    },
  });
  const daemon = await startTestDaemon({ hooks: { routes: [echoes], ...hooks } });
  started.push(daemon);
  return daemon;
}

beforeEach(() => {
  // The socket's path lies under the home folder, so `HOME` must be set before a daemon starts.
  home = mkdtempSync(join(tmpdir(), 'home-'));
  vi.stubEnv('HOME', home);
  for (const method of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, method).mockImplementation(() => {});
});
afterEach(() => {
  // `splice(0)` empties the list as it hands it over, so no daemon is stopped again after the next
  // test.
  for (const daemon of started.splice(0)) daemon.stop();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(home, { recursive: true, force: true });
});

const socket = () => join(home, '.brimlet', 'quarn.sock');
const alive = { status: 200, body: { ok: true, service: 'brimlet-quarn-daemon' } };

test('listens on the user’s socket alone, over the leftover of a crashed run, and tells no token', async () => {
  mkdirSync(join(home, '.brimlet'));
  // An ordinary file at the socket's path plays the leftover: nobody answers there, so the daemon
  // must take the place over instead of falling back.
  writeFileSync(socket(), '');
  const { daemon, port, client } = await start();
  expect(port).toBe(0);
  // `toEqual` also fails on a field too many, so a `token` or `endpoint` in the session would be
  // noticed.
  expect(daemon.getSession()).toEqual({ workspaceId: 'p1', defaultProjectId: 'p1', socketPath: socket() });
  expect(statSync(socket()).mode & 0o777).toBe(0o600);
  expect(await client.get('/v1/health')).toEqual(alive);
  expect((await client.get('/v1/nothing')).status).toBe(404);
  daemon.stop();
  expect(existsSync(socket())).toBe(false);
});

test('a second instance leaves the first one its socket and asks for the token', async () => {
  const first = await start();
  // Same home, same path: the first daemon still answers there, so `listen` goes on to loopback
  // and the port is no longer 0.
  const second = await start();
  expect(second.port).toBeGreaterThan(0);
  const session = second.daemon.getSession();
  expect(session).toMatchObject({
    endpoint: `http://127.0.0.1:${second.port}`,
    token: expect.stringMatching(/^\w{64}$/),
  });
  expect(session.socketPath).toBeUndefined();
  expect((await second.client.get('/v1/nothing')).status).toBe(404);
  // The last case is the real token without `Bearer ` before it, which isn't enough. As the path
  // is unknown too, 401 instead of 404 shows that the token is checked before the route.
  for (const authorization of ['', `Bearer ${'0'.repeat(64)}`, session.token!]) {
    const stranger = daemonClient({ endpoint: session.endpoint }, { headers: { authorization } });
    const refused = await stranger.get('/anything');
    expect(refused.body.error).toMatchObject({ code: 'unauthorized', status: 401 });
  }
  expect(await daemonClient({ endpoint: session.endpoint }).get('/health')).toEqual(alive);
  // On loopback `socketPath` is unset, so `stop` must leave the socket file, which belongs to the
  // first daemon.
  second.daemon.stop();
  expect(await first.client.get('/v1/health')).toEqual(alive);
});

test('a listener that is lost while running is replaced, and whoever needs the new door is told', async () => {
  const sessionChanged = vi.fn();
  const daemon = new QuarnDaemon(daemonParts(host), { ...hooks, sessionChanged });
  started.push(daemon);
  await daemon.start();
  const listener = (daemon as unknown as { sockServer: import('node:http').Server }).sockServer;
  // `recover` returns early while the server still listens. Had it replaced the listener here,
  // `sessionChanged` would be called more than once in the end.
  listener.emit('error', new Error('one connection could not be taken'));
  expect(listener.listening).toBe(true);
  // Only a closed listener has `listening` false, which `recover` needs to see before it opens
  // another.
  await new Promise((closed) => listener.close(closed));
  listener.emit('error', new Error('gone'));
  await vi.waitFor(() => expect(sessionChanged).toHaveBeenCalledOnce());
  expect(await daemonClient(daemon.getSession()).get('/v1/health')).toEqual(alive);
});

test('routes get decoded segments; what no route can answer is said clearly', async () => {
  const client = await startEcho();
  // The path is split before it is decoded, so `a%2Fb` stays one segment; the empty one between
  // the two slashes is dropped.
  const { body } = await client.get('/v1/files/a%2Fb//c?x=1');
  expect(body.data).toMatchObject({ segments: ['files', 'a/b', 'c'], method: 'GET', internal: false });
  const cases: [path: string, status: number, code: string, message: string][] = [
    ['/v1/nobody/here', 404, 'bad_request', 'Unknown route: /v1/nobody/here'],
    ['/v1', 404, 'bad_request', 'Not a /v1 route.'],
    ['/v1/%zz', 400, 'bad_request', 'The address of this request is not valid. Check its "%" signs.'],
    ['/v1/throw/no%20luck', 500, 'internal', 'Internal daemon error: no luck'],
    ['/v1/throw', 500, 'internal', 'Internal daemon error'],
    [`/v1/throw/${client.daemon.getToken()}`, 500, 'internal', 'Internal daemon error: [redacted]'],
  ];
  for (const [path, status, code, message] of cases) {
    expect(await client.get(path)).toEqual({ status, body: { ok: false, error: { code, message, status } } });
  }
  // The error that carried the token may be logged as well, so the log has to be as clean of it as
  // the answer.
  expect(JSON.stringify(vi.mocked(console.error).mock.calls)).not.toContain(client.daemon.getToken());
});

test('only the app itself is unconfined, and nobody else can claim to be it', async () => {
  const client = await startEcho();
  // With an active project set, a confined call would report `active`; `none` below can therefore
  // only come from being internal.
  client.daemon.parts.openProject.setActiveScope({ projectId: 'p1', orgId: 'o1' });
  // `requestSelf` puts its own key after the given headers, so `replaced` is overwritten. The `ä`
  // takes two bytes in UTF-8: a length counted in characters would cut off the end of the JSON.
  const own = await client.daemon.requestSelf({
    path: '/v1/apps',
    method: 'POST',
    body: { projectId: 'somebody-elses', text: 'ä' },
    headers: { 'x-brimlet-internal': 'replaced' },
  });
  expect(JSON.parse(own.text).data).toMatchObject({
    internal: true,
    scope: { source: 'none' },
    body: { text: 'ä' },
  });
  // The bearer token and the internal key are separate values, so knowing the first doesn't make a
  // caller internal.
  const forged = await client
    .as({ headers: { 'x-brimlet-internal': client.daemon.getToken() } })
    .get('/v1/apps');
  expect(forged.body.data).toMatchObject({ internal: false, scope: { source: 'active', projectId: 'p1' } });
});

test('a project named only in the body is guarded before any route, which still finds the body', async () => {
  const client = await startEcho({
    getActiveRun: (id: string) => (id === 'run-1' ? { projectId: 'p1', autonomy: 'auto' } : undefined),
    projectFinders: { app: async () => 'p1' },
  });
  const agent = client.as({ runId: 'run-1' });
  const foreign = await agent.post('/v1/app-folders/prepare', { projectId: 'p2', webAppId: 'a' });
  expect(foreign).toMatchObject({
    status: 403,
    body: { error: { code: 'out_of_scope', details: { scopeProjectId: 'p1', requested: ['p2'] } } },
  });
  // The guard has already read the body to find `projectId`, and `echo` reads it again through
  // `readFields`: a stream that could be read only once would leave it nothing.
  const own = await agent.post('/v1/app-folders/prepare', { projectId: 'p1', webAppId: 'a' });
  expect(own.body.data).toMatchObject({
    run: { id: 'run-1', projectId: 'p1', autonomy: 'auto' },
    body: { webAppId: 'a' },
  });
  // A shell in a folder that names a project is known by that folder, whatever its script.
  const folder = join(home, 'größe');
  mkdirSync(folder);
  writeFileSync(join(folder, '.brimlet-project'), JSON.stringify({ projectId: 'p3', orgId: 'o3' }));
  const shell = await client.as({ cwd: folder }).get('/v1/apps');
  expect(shell.body.data.scope).toEqual({
    source: 'folder',
    projectId: 'p3',
    orgId: 'o3',
    projectRoot: folder,
  });
});

test('headers without end or sent twice, half a request and a caller that hangs up leave the daemon serving', async () => {
  // Any id counts as a live run here, so only the choice between the two headers decides which one
  // is bound.
  const client = await startEcho({ getActiveRun: () => ({ projectId: 'p1' }) });
  const { socketPath } = client.daemon.getSession();
  // Resolves when the connection closes, with whatever arrived until then, so a valid request has
  // to ask for `connection: close`.
  const raw = (text: string, hangUp = false) =>
    new Promise<string>((done) => {
      let answer = '';
      const caller = connect(socketPath!, () => {
        caller.write(text);
        if (hangUp) caller.destroy();
      });
      caller.on('data', (chunk) => {
        answer += chunk;
      });
      caller.on('error', () => {});
      caller.on('close', () => done(answer));
    });
  expect(await raw(`GET /v1/x HTTP/1.1\r\nhost: x\r\nx-long: ${'a'.repeat(40_000)}\r\n\r\n`)).toContain(
    ' 431 ',
  );
  expect(await raw('nonsense\r\n\r\n')).toContain(' 400 ');
  const twice = 'x-brimlet-run-id: run-1\r\nx-brimlet-run-id: run-2\r\nconnection: close';
  // The closing quote matters: two headers joined into `run-1, run-2` would not match.
  expect(await raw(`GET /v1/apps HTTP/1.1\r\nhost: x\r\n${twice}\r\n\r\n`)).toContain('"id":"run-1"');
  await raw('POST /v1/x HTTP/1.1\r\nhost: x\r\ncontent-length: 100\r\n\r\n{"half"', true);
  // A route that asks for the body only then goes on, and lets go of what it holds.
  await raw('POST /v1/late HTTP/1.1\r\nhost: x\r\ncontent-length: 100\r\n\r\n{"half"', true);
  // The caller's promise settles before the route has noticed the loss, so its result has to be
  // awaited separately.
  await vi.waitFor(() => expect(lateBody).toHaveBeenCalledWith('broken_off'));
  expect(await client.get('/v1/health')).toEqual(alive);
});
