import { mkdirSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { join } from 'node:path';
import { beforeAll, expect, test, vi } from 'vitest';
import { listCommandActivities } from '@/quarn/daemon/server/command-center-activity';
import { verifyTurn } from '@/quarn/daemon/workbench/turn-checks';
import { signUpComputer } from '@/stand-ins/cloud/test-account';
import { startComputer } from '@/test/computer';
import { processesOf } from '@/test/processes';

const { home, cloud, account, daemon } = await startComputer();
const folder = join(home, 'brimlet/org/shop/cakes');
let appId: string;

const lay = (name: string, text: string) => writeFileSync(join(folder, name), text);

beforeAll(async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  const { project: projectId } = account;
  const app = { projectId, type: 'api', framework: 'hono', name: 'Cakes' };
  appId = (await account.computer('POST /quarn/apps', app)).id;
  mkdirSync(folder, { recursive: true });
  lay('package.json', '{}');
  // The marker ties the folder to its app and project.
  lay('.brimlet-app', JSON.stringify({ appId, projectId }));
});

test('checks an app by its own manifest, and tells the command center how it went', async () => {
  const check = (body = {}) => daemon.post(`/v1/apps/${appId}/verify`, body);
  // The folder and its marker are there already, yet the check is refused until the folder is
  // linked to the app.
  expect(await check()).toMatchObject({ status: 400, body: { error: { code: 'bad_request' } } });
  await account.computer('PUT /quarn/app-folders', {
    projectId: account.project,
    webAppId: appId,
    localPath: folder,
  });

  const notDeployed = "1 live probe(s) skipped — the app isn't deployed yet.";
  const failed = await check();
  expect(failed.body.data).toMatchObject({ ok: false, ran: true, note: notDeployed });
  lay('index.js', `app.get('/health', (c) => c.text('ok'));`);
  expect((await check()).body.data).toMatchObject({
    ok: true,
    checks: [{ kind: 'static' }, { kind: 'static' }],
  });
  // An unknown id picks no check: that is `ok` but with `ran` false, and the command center is
  // still told of a failure.
  expect((await check({ checkId: 'nothing' })).body.data).toMatchObject({ ok: true, ran: false });

  const told = listCommandActivities('', [appId]).map(({ status, detail, error }) => [status, detail, error]);
  // Three checks got past the refusal, so three are told of; the refused call left nothing.
  // Sorting makes the order independent of when each was noted.
  expect(told.sort()).toEqual([
    ['failed', '/health is served failed and needs review.', notDeployed],
    ['failed', 'No check ran, so this app is not verified yet.', 'No check ran.'],
    ['succeeded', '2 checks passed.', undefined],
  ]);
});

test('a turn passes only with the project’s checks and those of its app', async () => {
  // Wrapped in a spy, so that the requests to the cloud can be counted at the end.
  const asked = vi.fn(account.computer);
  const call = async ({ path }: { path: string }) => {
    const data = await asked(`GET /quarn${path}`);
    return { ok: true, status: 200, data };
  };
  const verify = () =>
    verifyTurn(
      { call } as never,
      { folder, webAppId: appId, touched: [{ folder, files: ['index.js'] }] },
      new AbortController().signal,
    );
  // Emptied, so that `/health` from the test before is no longer served.
  lay('index.js', '');
  lay('package.json', JSON.stringify({ brimlet: { verify: ['exit 0'] } }));
  const result = await verify();
  expect(result).toMatchObject({ ok: false, ran: true });
  // The project's own command passes and still the turn fails, because one check of the app does.
  expect(result.checks.map(({ name, ok }) => [name, ok])).toEqual([
    ['exit 0', true],
    ['package.json exists', true],
    ['/health is served', false],
  ]);
  // Without commands of its own the project adds no check; those of the app alone make `ran` true.
  lay('package.json', '{}');
  const proven = await verify();
  expect([proven.ran, proven.note]).toEqual([true, undefined]);
  // Two turns were checked but the manifest was asked for once, so the second went by the first
  // answer.
  expect(asked.mock.calls.filter(([at]) => at.includes('manifest'))).toHaveLength(1);

  // Without its packages nothing can pass; what counts is why they aren't there.
  lay(
    'package.json',
    JSON.stringify({ scripts: { build: 'vite' }, dependencies: { gone: 'file:./gone.tgz' } }),
  );
  // The failed install is the only check in the answer: the build isn't tried after it.
  expect((await verify()).checks).toMatchObject([
    { name: 'install', command: 'npm install', ok: false, output: expect.stringContaining('gone.tgz') },
  ]);
  // For want of a network nothing is wrong with the change, and nobody is to put it right.
  lay('.npmrc', 'registry=http://127.0.0.1:9\nfetch-retries=0\n');
  // The registry above is a local port where no answer is expected, and without retries npm gives
  // up quickly.
  lay('package.json', JSON.stringify({ scripts: { build: 'vite' }, dependencies: { lost: '1' } }));
  const notChecked = { ok: true, ran: false, note: expect.stringContaining('downloaded') };
  expect(await verify()).toMatchObject(notChecked);
  expect((await daemon.post('/v1/verify', { cwd: folder })).body.data).toMatchObject(notChecked);
  const evals = await daemon.post(`/v1/apps/${appId}/evals/run`);
  expect(evals.body.error.message).toContain('couldn’t be downloaded');
});

test('runs the checks of a folder for as long as somebody waits for them', async () => {
  expect(await daemon.post('/v1/verify', { cwd: ' ' })).toMatchObject({ status: 400 });
  // Sleeps far longer than the test waits, so the process can only vanish because it was stopped.
  lay('package.json', JSON.stringify({ brimlet: { verify: ['sleep 302'] } }));
  const { socketPath, token } = daemon.daemon.getSession();
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' };
  const agent = request({ socketPath, method: 'POST', path: '/v1/verify', headers });
  // Destroying the request makes it emit an error, which would be thrown if nobody listened.
  agent.on('error', () => {}).end(JSON.stringify({ cwd: folder }));
  // Hanging up before the command runs would prove nothing about stopping it.
  await vi.waitFor(() => expect(processesOf(home).join()).toContain('sleep 302'));
  agent.destroy();
  await vi.waitFor(() => expect(processesOf(home)).toEqual([]));

  // A run stays on its project, also by way of a folder.
  const stranger = await signUpComputer(cloud.url, 'eve@example.com');
  const other = join(home, 'brimlet/eve');
  mkdirSync(other);
  writeFileSync(join(other, '.brimlet-project'), JSON.stringify({ projectId: stranger.project }));
  // The run belongs to the first project by its `cwd`, and the marker in the other folder names a
  // stranger's.
  expect(await daemon.as({ cwd: folder }).post('/v1/verify', { cwd: other })).toMatchObject({ status: 403 });
});
