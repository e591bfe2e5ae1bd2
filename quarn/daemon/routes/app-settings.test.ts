/*
 * Follows one app's settings from the cloud into the .env.local of its folder, into the running
 * process, and back out through the daemon's answers. The tests share one computer, one app and
 * one folder and run in order: the first prepares the folder and leaves it for the third. Calls
 * that need the owner's word stay open until the test answers the pending approval. Faults set on
 * the cloud play the failures, each for a set number of times.
 */
import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { stopAllDevServers } from '@/quarn/daemon/apps/dev-servers';
import { syncDatabaseLogin } from '@/quarn/daemon/apps/local-env-sync';
import { clearKnownSecrets, redact } from '@/quarn/daemon/server/redact.pure';
import { startComputer } from '@/test/computer';
import type { DaemonAnswer } from '@/test/daemon-client';

/** An app's settings, here and in the cloud, and the app that runs with them on this computer. */
const { home, account, daemon, cloud } = await startComputer();
/**
 * The list of open questions, through which the tests answer in the owner's place.
 */
const { approvals } = daemon.daemon.parts;
const projectId = account.project;
let webAppId: string;
/**
 * Set in the first test and read again in the last, which therefore can't run alone.
 */
let folder: string;

beforeAll(async () => {
  webAppId = (await daemon.post('/v1/apps', { projectId, name: 'Shop', type: 'web' })).body.data.id;
  await account.page(`POST /projects/${projectId}/web-apps/${webAppId}/envs`, {
    envs: [
      { key: 'GREETING', value: 'Hello' },
      { key: 'API_TOKEN', value: 'tok-1234567890' },
    ],
  });
});
afterAll(async () => {
  await stopAllDevServers();
});

const look = async () => (await daemon.get(`/v1/dev-server?webAppId=${webAppId}`)).body.data;

/**
 * Takes the promise of a request that isn't awaited, since it can't settle before its question is
 * answered. That promise is returned inside an object: an async function that returned it bare
 * would wait for it, and the test would hang.
 */
const asked = async (call: Promise<unknown>) => {
  // The condition gives false while the list is empty and the list itself once it isn't. The first
  // entry is taken, so a test may have one question open at a time.
  const [request] = await vi.waitUntil(
    () => approvals.listPendingApprovals().length > 0 && approvals.listPendingApprovals(),
  );
  return { call, ...request!, answer: (allow: boolean) => approvals.resolveApproval(request!.id, allow) };
};

test('an app starts in its own folder with its settings, and again when they change', async () => {
  // Sends the home folder as cwd on purpose: the server is expected in the app's own folder all
  // the same.
  const start = (more = {}) => daemon.post('/v1/dev-server', { webAppId, projectId, cwd: home, ...more });
  const unprepared = await start();
  expect([unprepared.status, unprepared.body.error.code]).toEqual([409, 'folder_unavailable']);
  expect((await daemon.get(`/v1/app-env?webAppId=${webAppId}`)).status).toBe(409);

  const prepare = async () =>
    (await daemon.post('/v1/app-folders/prepare', { projectId, webAppId })).body.data.localPath;
  // Deleted by hand, it isn't an app without code and settings.
  rmSync(await prepare(), { recursive: true });
  // The link is still there but the folder is gone, and this must be refused just like an app that
  // was never prepared.
  expect((await start()).status).toBe(409);
  expect((await daemon.get(`/v1/app-env?webAppId=${webAppId}`)).status).toBe(409);
  folder = await prepare();
  // So that nothing has to be installed.
  mkdirSync(join(folder, 'node_modules'));
  const scripts = { dev: 'node server.js' };
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ scripts }));
  // The server answers with the GREETING it was started with, so one fetch tells which settings
  // the running process has.
  writeFileSync(
    join(folder, 'server.js'),
    `require('node:http').createServer((_, response) => response.end(process.env.GREETING)).listen(process.env.PORT)`,
  );
  expect((await start({ tunnel: true })).body.error.code).toBe('tunnel_dependency');
  // What couldn't be read is asked for again at the next start, also at one that comes at the same moment.
  cloud.faults.add({ path: '*/env/API_TOKEN', status: 503, times: 2 });
  // GREETING fails once and is then a second late, while API_TOKEN fails twice. The two starts
  // below overlap in that second: the app must come up with its greeting, and the file must lack
  // the token that couldn't be read.
  cloud.faults.add({ path: '*/env/GREETING', status: 503, times: 1 });
  cloud.faults.add({ path: '*/env/GREETING', delayMs: 1_000, times: 1 });
  const settings = () => readFileSync(join(folder, '.env.local'), 'utf8');
  const [, { body }] = await Promise.all([start(), start()]);
  expect(await (await fetch(body.data.server.url)).text()).toBe('Hello');
  expect(settings()).not.toContain('API_TOKEN');
  // The faults are used up, so this start brings the missing token into the file.
  const { server } = (await start()).body.data;
  expect(settings()).toContain('API_TOKEN=tok-1234567890');
  expect(server).toMatchObject({ cwd: folder, kind: 'web' });
  const read = async () => (await fetch(server.url)).text();
  expect(await read()).toBe('Hello');
  expect(await look()).toMatchObject({ server: { port: server.port }, expectedPort: server.port });
  // The mask drops the bits for the file type: 0o100600 & 0o777 is 0o600, readable and writable by
  // the owner of the file alone.
  expect(statSync(join(folder, '.env.local')).mode & 0o777).toBe(0o600);

  // A second file that sets the same key. The value saved next must reach the app in spite of it.
  writeFileSync(join(folder, '.env.development.local'), 'GREETING=Here\n');
  // The key is trimmed to GREETING and the blank one is dropped without being reported, hence one
  // written and none skipped.
  const vars = [{ key: ' GREETING ', value: 'Good day' }, { key: ' ' }];
  const saved = (await daemon.post('/v1/app-env', { webAppId, projectId, vars })).body.data;
  expect(saved).toEqual({ file: '.env.local', written: 1, skipped: [], restarted: true });
  expect(await read()).toBe('Good day');
  // Saves that come together must each report a restart; none may say false because another is
  // already restarting the app.
  const atOnce = ['A', 'B', 'C'].map((key) =>
    daemon.post('/v1/app-env', { webAppId, projectId, vars: [{ key, value: '1' }] }),
  );
  const answers = (await Promise.all(atOnce)).map((answer) => answer.body.data.restarted);
  expect(answers).toEqual([true, true, true]);

  // An answer without a value counts as unread. The pull then has to keep the token that the file
  // already holds.
  cloud.faults.add({ path: '*/env/API_TOKEN', status: 200, body: { key: 'API_TOKEN' }, times: 1 });
  const pull = () => asked(daemon.post('/v1/app-env/pull', { webAppId, projectId }));
  const refused = await pull();
  expect(refused.action).toBe('env.get');
  refused.answer(false);
  expect(((await refused.call) as DaemonAnswer).status).toBe(423);
  // A refused pull changes nothing: the app still runs with the value saved here.
  expect(await read()).toBe('Good day');
  const copy = await pull();
  copy.answer(true);
  const pulled = (await copy.call) as DaemonAnswer;
  expect(pulled.body.data).toMatchObject({ pulled: expect.any(Number), unread: 1, restarted: true });
  expect(settings()).toContain('API_TOKEN=tok-1234567890');
  // The pull has put the cloud's greeting over the local one.
  expect(await read()).toBe('Hello');
  // Puts the local greeting back, which the listing below expects.
  await daemon.post('/v1/app-env', { webAppId, projectId, vars });

  const at = `/v1/app-env?webAppId=${webAppId}`;
  const listed = (await daemon.get(at)).body.data;
  expect(listed).toMatchObject({ file: '.env.local', dir: folder, vars: expect.any(Array) });
  expect(listed.vars).toContainEqual(expect.objectContaining({ key: 'GREETING', value: 'Good day' }));
  expect(redact('It uses tok-1234567890')).toBe('It uses [redacted]');
  // A key that no file has gives an empty list and no restart.
  expect((await daemon.remove(`${at}&key=NONE`)).body.data).toEqual({ removedFrom: [], restarted: false });

  await daemon.remove(`/v1/dev-server?webAppId=${webAppId}`);
  expect((await look()).server).toBe(null);
  // An agent that starts it by itself does so on the app's port.
  const byAgent = createServer().listen(server.port);
  // The daemon didn't start this listener; it is recognised by the app's port and reported as
  // adopted.
  expect((await look()).server).toMatchObject({ adopted: true, port: server.port, cwd: folder });
  // Closing is awaited, or the next look could still find the port taken.
  await new Promise((done) => byAgent.close(done));
  expect((await look()).server).toBe(null);
  const removed = (await daemon.remove(`${at}&key=GREETING`)).body.data;
  // The key goes from both files. Nothing is restarted, as no server runs by now.
  expect(removed).toEqual({ removedFrom: ['.env.local', '.env.development.local'], restarted: false });
  expect(readFileSync(join(folder, '.env.local'), 'utf8')).not.toContain('GREETING');
  // A line break in a key would start a second line in the file, so it is refused.
  expect((await daemon.post('/v1/app-env', { webAppId, vars: [{ key: 'A\nB', value: '' }] })).status).toBe(
    400,
  );

  // Whoever looks at an app that lacked a setting tries again once it is there.
  writeFileSync(join(folder, 'server.js'), `if (!process.env.SHOP) throw Error('No shop')`);
  expect((await start()).body.error.message).toContain('No shop');
  // The failure was already told to whoever started the app, so a look doesn't repeat it. It shows
  // up below with changed: true once a setting was saved.
  expect((await look()).ended).toBe(null);
  await daemon.post('/v1/app-env', { webAppId, vars: [{ key: 'SHOP', value: 'open' }] });
  expect((await look()).ended).toMatchObject({ changed: true });
});

test("the cloud's settings are only seen masked, until the owner shows one", async () => {
  const project = `/v1/projects/${projectId}`;
  // Two routes to the same settings, and the key that is revealed through both.
  const [lists, one] = [
    [`${project}/env?webAppId=${webAppId}`, `${project}/web-apps/${webAppId}/envs`],
    'API_TOKEN',
  ];
  // 29 characters become 12: the first two, eight dots and the last two. The mask doesn't tell how
  // long the value is.
  const envs = [{ key: 'LONG', value: 'ab-a-value-of-many-letters-yz', target: ['production'] }];
  // The save is awaited before the lists are read, so LONG is in all three answers; the answer to
  // the save has to be masked too.
  const answers = [
    await daemon.post(lists[1]!, { envs }),
    ...(await Promise.all(lists.map((path) => daemon.get(path)))),
  ];
  for (const { status, body } of answers) {
    expect([status, JSON.stringify(body)]).toEqual([200, expect.not.stringMatching(/tok-1234|many-letters/)]);
    expect(body.data).toContainEqual(expect.objectContaining({ key: 'LONG', masked: 'ab••••••••yz' }));
  }

  for (const path of [`${project}/env/${one}?webAppId=${webAppId}`, `${lists[1]}/${one}`]) {
    for (const allow of [false, true]) {
      const reveal = await asked(daemon.get(path));
      expect(reveal.action).toBe('env.get');
      // Forgets the token after the question was raised and before it is answered, so that a
      // redaction below can come from this reveal alone.
      clearKnownSecrets();
      reveal.answer(allow);
      const { status, body } = (await reveal.call) as DaemonAnswer;
      expect([status, body.data?.value]).toEqual(allow ? [200, 'tok-1234567890'] : [423, undefined]);
      // Whoever was shown it doesn't tell it in a conversation.
      expect(redact('tok-1234567890')).toBe(allow ? '[redacted]' : 'tok-1234567890');
    }
  }
  // A value that the cloud keeps to itself isn't an empty one, which the next save would write.
  cloud.faults.add({ path: '*/envs', body: { envs: [{ key: one, isSecret: true }] }, status: 200, times: 1 });
  const unread = await asked(daemon.get(`${lists[1]}/${one}`));
  unread.answer(true);
  // An answer without a value becomes an error, not an empty string.
  expect(((await unread.call) as DaemonAnswer).status).toBe(502);
  const removal = await asked(daemon.remove(`${project}/env/LONG?webAppId=${webAppId}`));
  expect(removal.action).toBe('env.delete');
  removal.answer(true);
  expect(((await removal.call) as DaemonAnswer).body.data).toMatchObject({ deleted: true });
});

test('an app here reaches its database also after the password was reset, and stays with one of its owner', async () => {
  const project = `/v1/projects/${projectId}`;
  await daemon.post(`${project}/databases`);
  // Both ways of mending ask the owner first. The call is awaited to its end, so that the new
  // login is in place when the test goes on.
  const mend = async (way: string) => {
    const question = await asked(daemon.post(`${project}/db/${way}`));
    question.answer(true);
    await question.call;
  };
  const online = async () =>
    (await account.computer(`GET /quarn/projects/${projectId}/env/DATABASE_URL?webAppId=${webAppId}`)).value;
  const use = (value: string) =>
    daemon.post('/v1/app-env', { webAppId, vars: [{ key: 'DATABASE_URL', value }] });
  const settings = () => readFileSync(join(folder, '.env.local'), 'utf8');
  await mend('repair-connection');
  const before = await online();
  // A part added by hand. The address already has a query, so & is right, and the later sync must
  // keep it.
  await use(`${before}&schema=shop`);
  await mend('reset-password');
  expect(await online()).not.toBe(before);
  // The file isn't expected to be ready when the reset is answered, so this is tried again until
  // the new login and the added part are both in it.
  await vi.waitFor(async () => expect(settings()).toContain(`${await online()}&schema=shop`));

  // The same server with another database name. The sync is called directly and must report that
  // it changed nothing.
  await use(before.replace('/postgres?', '/own?'));
  const { upstream } = daemon.daemon.parts;
  expect(await syncDatabaseLogin({ upstream, projectId, webAppId, localPath: folder })).toBe(false);
});
