/*
 * Runs the app's daemon against a temporary home folder and drives it as pages do: the fake page
 * channels collect the handlers in a map, and `ask` calls them with a fixed caller. What is sent
 * back to pages lands in `pushed` and `sendTo`. Tests play a sign-in, a cloud or a second app by
 * changing `bridge`, the environment or the session file. Home and app are new for each test, but
 * `bridge` is shared, so a test that signs in must sign out again before it ends.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer as createCloud } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getDefaultBridgeConfig } from '@/bridge/bridge-config';
import type { ApiFetchRequest } from '@/common/daemon/envelope';
import { ConsoleFeeder } from '@/quarn/daemon/console/console-feed';
import { type ActiveRun, activeRuns } from '@/quarn/daemon/runs/active-runs';
import { QuarnDaemon } from '@/quarn/daemon/server/server';
import { type PageChannels, setPageChannels } from '@/system/page-channels';

/**
 * The app reads this object through `signIn`, so changing a field here is a sign-in. The empty
 * token counts as signed out.
 */
const bridge = {
  ...getDefaultBridgeConfig(),
  authToken: '',
  coreApiUrl: 'http://localhost:1',
  projectId: 'p1',
};
const window = { isDestroyed: () => false, once: () => {}, webContents: { id: 7, capturePage: vi.fn() } };
// `vi.mock` is hoisted above the constants, so the factory may touch `window` only inside
// functions that run later.
vi.mock('@/desktop/runtime', () => ({
  app: { isPackaged: false, getPath: () => tmpdir() },
  BrowserWindow: { getAllWindows: () => [window] },
}));
vi.mock('@/quarn/cli/agent-path', async (actual) => ({
  ...(await actual<object>()),
  warmAgentPath: () => {},
}));

const { AppDaemon } = await import('./app-daemon');
const { registerQuarnIpc } = await import('./channels');

// biome-ignore lint/suspicious/noExplicitAny: channels of every shape.
const answers = new Map<string, (...args: any[]) => any>();
/**
 * Pairs of channel and payload in the order of sending. `channels` keeps hold of this very array,
 * so it is emptied by its length.
 */
const pushed: unknown[] = [];
const sendTo = vi.fn();
const channels: PageChannels = {
  handle: (channel, answer) => {
    // A second registration replaces the first, so `ask` reaches the handlers of the newest app.
    answers.set(channel, answer);
    return () => {};
  },
  broadcast: (channel, payload) => pushed.push([channel, payload]),
  sendTo,
};
const caller = { pageId: 7, url: 'http://localhost:51733/projects/p1/home' };
/**
 * Gives back what the handler gives, a promise or a plain value. A channel that nobody registered
 * throws here.
 */
const ask = (channel: string, ...args: unknown[]) => answers.get(channel)!(caller, ...args);
const fetchAs = (request: ApiFetchRequest) => ask('quarn:apiFetch', request);

let home: string;
let app: InstanceType<typeof AppDaemon>;
const session = () => join(home, '.brimlet/session.json');
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'host-'));
  // Leads the session file and everything else under `.brimlet` into the temporary folder, away
  // from the home of whoever runs the tests.
  vi.stubEnv('HOME', home);
  for (const method of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, method).mockImplementation(() => {});
  setPageChannels(channels);
  app = new AppDaemon(
    { approvals: { show: vi.fn(), hide: vi.fn() }, announce: vi.fn(), refused: vi.fn() },
    { signIn: () => bridge, openPageWindow: vi.fn() },
  );
  registerQuarnIpc(app);
  pushed.length = 0;
  sendTo.mockReset();
});
afterEach(() => {
  // Stopping comes first, because it still reads and clears the session file under the stubbed
  // home.
  void app.stopQuarn();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(home, { recursive: true, force: true });
});

test('what pages ask while the daemon comes up waits for it, and never gets its credentials', async () => {
  // Not awaited yet: these settle only once the start is through, so waiting here would never
  // reach it.
  const early = [fetchAs({ path: 'whoami' }), ask('quarn:getStatus'), ask('quarn:getSession')];
  await app.startQuarn();
  const socketPath = join(home, '.brimlet/quarn.sock');
  const handshake = { workspaceId: 'p1', defaultProjectId: 'p1', socketPath };
  // `toEqual` refuses any further key that has a value, so a token in the page's session would
  // fail here, and one in the file below.
  expect(await Promise.all(early)).toEqual([
    expect.objectContaining({ status: 401, error: expect.objectContaining({ code: 'unauthorized' }) }),
    expect.objectContaining({ running: true }),
    handshake,
  ]);
  expect(JSON.parse(readFileSync(session(), 'utf8'))).toEqual(handshake);
  // The mask drops the bits for the file type: 0o100600 becomes 0o600, readable by its owner
  // alone.
  expect(statSync(session()).mode & 0o777).toBe(0o600);
  expect(await ask('quarn:getDiagnostics')).toMatchObject({
    running: true,
    transport: 'socket',
    endpoint: socketPath,
    healthWatch: { running: true },
  });
  // Also what an agent does while its steps are still being recorded can be sent to a page.
  const told = [{ type: 'tool_call', stepId: Promise.resolve('s') }];
  activeRuns.set('c', { projectId: 'p1', cwd: home, told } as unknown as ActiveRun);
  // `structuredClone` throws on a promise, so the `stepId` above must not get into the answer.
  expect(structuredClone(await ask('quarn:getDiagnostics'))).toMatchObject({ activeRuns: [{ key: 'c' }] });
  activeRuns.delete('c');
  // Signing in counts at the next call.
  bridge.authToken = 'jwt';
  // The 401 from before has become a 502: the new token was read at this call, and nothing answers
  // at port 1.
  expect(await fetchAs({ path: '/v1/whoami' })).toMatchObject({
    status: 502,
    error: { code: 'not_connected' },
  });
  bridge.authToken = '';
  // Nothing was installed for somebody who never signed in.
  expect(existsSync(join(home, '.brimlet/bin'))).toBe(false);
  void app.stopQuarn();
  // Looked for without waiting, since quitting leaves no time: the file must be gone when the call
  // returns.
  expect(existsSync(session())).toBe(false);
  expect(await ask('quarn:getDiagnostics')).toMatchObject({
    running: false,
    healthWatch: { running: false },
  });
});

test('when the daemon can’t start, whoever waits for it hears so at once', async () => {
  // The failure stays inside `startQuarn`, which resolves all the same. Callers get an answer with
  // status 0, not an exception.
  vi.spyOn(QuarnDaemon.prototype, 'start').mockRejectedValue(new Error('no door'));
  ask('quarn:setActiveProject', { projectId: 'p1' });
  ask('quarn:console:subscribe');
  const early = [
    fetchAs({ path: 'whoami' }),
    ask('quarn:getStatus'),
    ask('quarn:connectAgent', { agent: 'codex' }),
  ];
  await app.startQuarn();
  const message = 'Brimlet Code daemon not running.';
  expect(await Promise.all(early)).toMatchObject([
    { ok: false, status: 0, error: { code: 'not_connected', message } },
    { running: false },
    { ok: false, error: { code: 'not_connected' } },
  ]);
  expect(sendTo).toHaveBeenCalledWith(
    7,
    'quarn:console:feed',
    expect.objectContaining({ error: { message } }),
  );
  ask('quarn:setActiveProject', {});
});

test('a window that asked for the command center before the daemon was there gets it at once then', async () => {
  ask('quarn:setActiveProject', { projectId: 'p1' });
  ask('quarn:console:subscribe');
  expect(sendTo).not.toHaveBeenCalled();
  await app.startQuarn();
  const refused = expect.objectContaining({
    projectId: 'p1',
    error: expect.objectContaining({ status: 401 }),
  });
  // The feed may arrive after the start has resolved, so it is polled for. Its 401 comes from
  // being signed out, and shows that the daemon answered.
  await vi.waitFor(() => expect(sendTo).toHaveBeenCalledWith(7, 'quarn:console:feed', refused));
  ask('quarn:setActiveProject', {});
});

test('an app beside this one keeps its session file, and gets it back', async () => {
  const other = join(home, 'other.sock');
  // A socket that really listens, because a session file counts as another app's only while its
  // door answers.
  const daemon = createServer().listen(other);
  await new Promise((ready) => daemon.once('listening', ready));
  // Indented by two as `forgetHandshake` writes it, so the file that is given back can be compared
  // as text.
  const text = JSON.stringify({ socketPath: other }, null, 2);
  mkdirSync(join(home, '.brimlet'));
  writeFileSync(session(), text);
  void app.stopQuarn();
  // The check whether the other app lives runs on after the stop. A wrong removal would show only
  // after this pause.
  await new Promise((later) => setTimeout(later, 50));
  expect(readFileSync(session(), 'utf8')).toBe(text);
  await app.startQuarn();
  expect(readFileSync(session(), 'utf8')).toContain('quarn.sock');
  void app.stopQuarn();
  expect(readFileSync(session(), 'utf8')).toBe(text);
  await new Promise((closed) => daemon.close(closed));
  // Now nobody answers at the other door, so the same call that spared the file before removes it.
  void app.stopQuarn();
  await vi.waitFor(() => expect(existsSync(session())).toBe(false));
});

test('work that an earlier app left open is closed, but not while another one runs', async () => {
  const asked: (string | undefined)[] = [];
  const cloud = createCloud(({ method, url }, response) => {
    if (method === 'POST') asked.push(url);
    response.end(method === 'POST' ? '{"reconciled":0}' : '[]');
  }).listen(0);
  await once(cloud, 'listening');
  vi.stubEnv(
    'BRIMLET_CORE_API_SERVICE_BASE_URL',
    `http://localhost:${(cloud.address() as AddressInfo).port}`,
  );
  // An empty `coreApiUrl` falls through to the environment variable, which names the fake cloud.
  Object.assign(bridge, { authToken: 'jwt', coreApiUrl: '' });
  const other = join(home, 'other.sock');
  const daemon = createServer().listen(other);
  await once(daemon, 'listening');
  mkdirSync(join(home, '.brimlet'));
  writeFileSync(session(), JSON.stringify({ socketPath: other }));

  await app.startQuarn();
  // The other app answered during the start, so its open work was left alone.
  expect(asked).toEqual([]);
  await new Promise((closed) => daemon.close(closed));
  // The file goes back to the other app, and away with it.
  void app.stopQuarn();
  // The file names the closed socket again and goes once that is found dead. This is over before
  // the next start writes its own.
  await vi.waitFor(() => expect(existsSync(session())).toBe(false));
  await app.startQuarn();
  expect(asked).toEqual(['/quarn/job-runs/reconcile', '/quarn/project-subtasks/runs/reconcile']);
  Object.assign(bridge, { authToken: '', coreApiUrl: 'http://localhost:1' });
  cloud.close();
});

test('what an earlier app left open is closed and told of once the cloud can be reached', async () => {
  // Only intervals are faked: a minute can be skipped while requests to the fake cloud run in real
  // time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const asked: (string | undefined)[] = [];
  let runs = [{ id: 'r1', run_key: 'c1', status: 'running', opts_snapshot: { conversationId: 'c1' } }];
  const cloud = createCloud(({ method, url }, response) => {
    if (method === 'POST') asked.push(url);
    // It closes them, though its first answer says otherwise.
    if (url === '/quarn/job-runs/reconcile') runs = [];
    // Lists can be read from the start, but the first two POSTs get a 503 and only the third and
    // later ones succeed.
    response.statusCode = method === 'GET' || asked.length > 2 ? 200 : 503;
    response.end(JSON.stringify(method === 'GET' ? runs : { id: 'm1', reconciled: 0 }));
  }).listen(0);
  await once(cloud, 'listening');
  const url = `http://localhost:${(cloud.address() as AddressInfo).port}`;
  vi.stubEnv('BRIMLET_CORE_API_SERVICE_BASE_URL', url);
  Object.assign(bridge, { authToken: 'jwt', coreApiUrl: '' });
  await app.startQuarn();
  const jobs = () => asked.filter((path) => path === '/quarn/job-runs/reconcile').length;
  expect(jobs()).toBe(1);
  vi.advanceTimersByTime(60_000);
  await vi.waitFor(() => expect(jobs()).toBe(2));
  // The list has been empty since the first POST, so this conversation can only be known from a
  // list read before it.
  await vi.waitFor(() => expect(asked).toContain('/quarn/conversations/c1/messages'));

  // So is that of whoever signs in next, once.
  const steps = () => asked.filter((path) => path === '/quarn/project-subtasks/runs/reconcile').length;
  // Lets the second round get this far before the user changes.
  await vi.waitFor(() => expect(steps()).toBe(2));
  Object.assign(bridge, { userId: 'next' });
  vi.advanceTimersByTime(60_000);
  await vi.waitFor(() => expect([jobs(), steps()]).toEqual([3, 3]));
  vi.advanceTimersByTime(60_000);
  expect(jobs()).toBe(3);
  // `afterEach` doesn't bring back the real timers, so this must happen here.
  vi.useRealTimers();
  Object.assign(bridge, { authToken: '', userId: undefined, coreApiUrl: 'http://localhost:1' });
  cloud.close();
});

test('a press of the production button ends with the call it was made for', async () => {
  await app.startQuarn();
  // No route takes it here, so the press stays unused.
  await fetchAs({ path: 'projects/p1/deploy', body: { prod: true } });
  // True would mean that an unused press outlives its call and could serve a later one.
  expect(app.parts.approvals.consumePreApproval('deploy.prod', 'p1')).toBe(false);
});

test('selecting a project tells every window and finds its folder; blank clears it', async () => {
  const folder = join(home, 'brimlet/org/shop');
  mkdirSync(folder, { recursive: true });
  // The folder is found by the id in this file, not by its name: the file says Old while the page
  // says Shop, and is then brought up to date.
  writeFileSync(join(folder, '.brimlet-project'), JSON.stringify({ projectId: 'p1', projectName: 'Old' }));
  const scope = { projectId: 'p1', orgId: 'o1', projectName: 'Shop' };
  expect(ask('quarn:setActiveProject', scope)).toEqual({ ok: true, scoped: true, projectFolder: folder });
  expect(JSON.parse(readFileSync(join(folder, '.brimlet-project'), 'utf8'))).toMatchObject(scope);
  expect(ask('quarn:setActiveProject', { projectId: 'p2' })).toMatchObject({ projectFolder: null });
  expect(ask('quarn:setActiveProject', { projectId: ' ' })).toEqual({ ok: true, scoped: false });
  const nothing = { projectId: null, orgId: null, projectName: null };
  expect(pushed.at(0)).toEqual(['quarn:scope:changed', scope]);
  expect(pushed.at(-1)).toEqual(['quarn:scope:changed', nothing]);
  expect(ask('quarn:getActiveScope')).toEqual(nothing);
});

test('a project that is told again is no other one: what has just come up in it stays news', () => {
  const reset = vi.spyOn(ConsoleFeeder.prototype, 'resetConsoleFeed');
  for (const name of ['Shop', 'New shop'])
    ask('quarn:setActiveProject', { projectId: 'p1', projectName: name });
  // The first call goes from no project to p1 and resets the feed. The second changes only the
  // name, so the count stays at one until the project is cleared.
  expect(reset).toHaveBeenCalledOnce();
  ask('quarn:setActiveProject', {});
  expect(reset).toHaveBeenCalledTimes(2);
});

test('captures what there is to capture, and frames previews only where pages show them', async () => {
  const rect = { x: -2.4, y: 1.6, width: 10, height: 5 };
  window.webContents.capturePage.mockResolvedValue({ toDataURL: () => 'data:image/png;base64,' });
  expect(await ask('quarn:design:captureRect', rect)).toEqual({
    ok: true,
    dataUrl: 'data:image/png;base64,',
  });
  // The x of -2.4 ends at 0, the edge of the page, and the y of 1.6 is rounded to 2.
  expect(window.webContents.capturePage).toHaveBeenCalledWith({ x: 0, y: 2, width: 10, height: 5 });
  expect(await ask('quarn:design:captureRect', { ...rect, width: 0 })).toEqual({
    ok: false,
    reason: 'nothing to capture',
  });
  const register = answers.get('quarn:registerPreviewUrl')!;
  const preview = 'https://shop.vercel.app';
  expect(await register(caller, preview)).toBe(true);
  // Same page id and same preview: the address the caller is at decides.
  expect(await register({ ...caller, url: 'http://localhost:51733/settings' }, preview)).toBe(false);
});

test('an agent is asked for before anything is connected', async () => {
  // Answered though no daemon has started, so the missing argument is noticed before any waiting
  // for one.
  expect(await ask('quarn:connectAgent', {})).toMatchObject({ error: { message: 'Missing agent.' } });
  await app.startQuarn();
  expect(await ask('quarn:injectRoles')).toEqual({ ok: false, reason: 'No main agent configured.' });
});
