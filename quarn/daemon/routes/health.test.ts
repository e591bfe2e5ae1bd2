import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type RunningCloud, startCloud } from '@/stand-ins/cloud';
import { signUpComputer, type TestAccount } from '@/stand-ins/cloud/test-account';
import { startTestDaemon, type TestDaemon } from '@/test/daemon-client';

const folder = mkdtempSync(join(tmpdir(), 'health-'));
let cloud: RunningCloud;
let account: TestAccount;
let daemon: TestDaemon;

// The order matters: signing up needs the cloud's address, and the daemon needs the token and
// project of that account.
beforeAll(async () => {
  cloud = await startCloud({ port: 0, dataFolder: folder, testing: true, env: {} });
  account = await signUpComputer(cloud.url, 'jane@example.com');
  daemon = await startTestDaemon({
    cloud: { url: cloud.url, bridgeToken: account.bridgeToken },
    projectId: account.project,
  });
});
// The folder goes last, because the cloud keeps its data there until it is closed.
afterAll(async () => {
  daemon.stop();
  await cloud.close();
  rmSync(folder, { recursive: true, force: true });
});

test('an app that stops answering is on the board at the third look, once', async () => {
  const { computer, project } = account;
  const none = await daemon.get('/v1/health/');
  expect(none.body.data).toMatchObject({
    projectId: project,
    checks: [],
    note: expect.stringMatching(/^None/),
  });
  const app = await computer('POST /quarn/apps', { projectId: project, type: 'web', name: 'Shop' });
  const path = `/v1/apps/${app.id}/health`;
  // The fault is used up by the first request below, which passes the failure on; the second one
  // gets the real list.
  cloud.faults.add({ path: '*/apps', method: 'GET', status: 503, times: 1 });
  expect((await daemon.get(path)).body.ok).toBe(false);
  expect((await daemon.get(path)).body.data.note).toMatch(/^This app has no web address yet/);

  let isDown = false;
  const site = createServer(({ url }, response) => {
    // While the site is up, `/` redirects to `/sign-in`, which gets Node's default 200. The status
    // 200 expected below therefore shows that the redirect was followed.
    if (url === '/') response.writeHead(isDown ? 503 : 302, { location: '/sign-in' });
    response.end();
  }).listen(0, '127.0.0.1');
  await once(site, 'listening');
  const productionUrl = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  // From here on the list of apps carries the address of the local site.
  cloud.faults.add({ path: '*/apps', method: 'GET', body: [{ ...app, productionUrl }] });
  const look = async () => (await daemon.get(path)).body.data.checks;
  expect(await look()).toMatchObject([{ appId: app.id, url: productionUrl, ok: true, status: 200 }]);
  isDown = true;
  // Counting starts at 1 after the good look. The fourth failure proves that the incident is
  // opened at exactly 3 and not again.
  for (const failures of [1, 2, 3, 4])
    expect(await look()).toMatchObject([
      { ok: false, error: 'answered 503', failures, incidentOpened: failures === 3 },
    ]);
  // Open connections are ended too, so the next look can't reuse one and has to be refused.
  site.close();
  site.closeAllConnections();
  expect(await look()).toMatchObject([{ status: null, error: expect.stringContaining('ECONNREFUSED') }]);

  // One task in the list, after five failed looks in a row.
  expect(await computer('GET /quarn/project-tasks')).toMatchObject([
    {
      title: 'Shop is not responding',
      category: 'incident',
      created_by_kind: 'system',
      status: 'working',
      approval_state: 'approved',
      targets: [{ kind: 'app', appName: 'Shop' }],
    },
  ]);
});

test('a computer without a project has nothing to look at', async () => {
  const unlinked = await startTestDaemon();
  expect((await unlinked.get('/v1/health/')).body.error).toMatchObject({ code: 'no_project', status: 400 });
  unlinked.stop();
});
