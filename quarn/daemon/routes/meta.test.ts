/*
 * Runs a test daemon against a local test cloud and checks what the account, clock, status,
 * project and search routes answer to a shell and to a page. `beforeAll` makes one account with a
 * project in each of two organizations; the daemon is open on the first, and the folder `work` is
 * tied to the second. Shell calls use `daemon.get`, or `daemon.as` for a given folder, and page
 * calls use `requestSelf`. The last test starts a daemon of its own without a cloud.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type RunningCloud, startCloud } from '@/stand-ins/cloud';
import { signUpComputer, type TestAccount } from '@/stand-ins/cloud/test-account';
import { startTestDaemon, type TestDaemon } from '@/test/daemon-client';

/** An account with two organizations, the desktop open on one of them, and a folder of the other. */
const folder = mkdtempSync(join(tmpdir(), 'meta-'));
let cloud: RunningCloud;
let account: TestAccount;
let daemon: TestDaemon;
let other: { organization: string; project: string };

beforeAll(async () => {
  vi.stubEnv('HOME', folder);
  // Port 0 lets the system pick a free port, so the address is read from `cloud.url` afterwards.
  cloud = await startCloud({ port: 0, dataFolder: join(folder, 'cloud'), env: {} });
  account = await signUpComputer(cloud.url, 'jane@example.com');
  const organization = (await account.page('POST /organizations', { name: 'Second' })).id;
  const project = (await account.page('POST /projects', { name: 'Elsewhere', organization_id: organization }))
    .id;
  other = { organization, project };
  mkdirSync(join(folder, 'work'));
  // Ties the folder to the second project; the tests below expect calls made from `work` to be
  // scoped to it.
  writeFileSync(join(folder, 'work/.brimlet-project'), JSON.stringify({ projectId: project }));
  daemon = await startTestDaemon({
    cloud: { url: cloud.url, bridgeToken: account.bridgeToken },
    projectId: account.project,
  });
  daemon.daemon.parts.openProject.setActiveScope({ projectId: account.project, orgId: account.organization });
});
afterAll(async () => {
  // The daemon stops before the cloud it talks to, and the folder goes last because the cloud
  // keeps its data there.
  daemon.stop();
  await cloud.close();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

/** The same call as a page makes it. */
const page = async (path: string, from = daemon) =>
  JSON.parse((await from.daemon.requestSelf({ path })).text);
/**
 * Sorted, so the tests don't depend on the order of a list.
 */
const ids = (answer: { data: { id: string }[] }) => answer.data.map(({ id }) => id).sort();

test('says who is signed in', async () => {
  expect((await daemon.get('/v1/whoami')).body.data.user.email).toBe('jane@example.com');
});

test('knows the cloud’s time where this computer’s clock is wrong', async () => {
  const aheadMs = async () => (await page('/v1/clock')).data.aheadMs;
  // The route gives differences under a minute as 0, so the time the call takes doesn't show.
  expect(await aheadMs()).toBe(0);
  // Just `Date` is faked, so real timers go on. With this clock 600,000 ms ahead, the cloud
  // appears about ten minutes behind, which rounds to -10.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 600_000 });
  expect(Math.round((await aheadMs()) / 60_000)).toBe(-10);
  vi.useRealTimers();
});

test('tells a shell about the project it stands in, and a page about the one it has open', async () => {
  const shell = await daemon.as({ cwd: join(folder, 'work') }).get('/v1/status');
  expect(shell.body.data).toMatchObject({
    project: { id: other.project },
    scope: {
      orgId: other.organization,
      projectId: other.project,
      source: 'folder',
      projectRoot: join(folder, 'work'),
    },
  });
  // A page stands in no folder, so its scope is empty; the project comes from the desktop's
  // default instead.
  expect((await page('/v1/status')).data).toMatchObject({
    project: { id: account.project },
    scope: { orgId: null, projectId: null, source: 'none', projectRoot: null },
  });
});

test('a page lists the whole account, a shell its organization, and neither reads past it', async () => {
  expect(ids(await page('/v1/projects'))).toEqual([account.project, other.project].sort());
  expect(ids((await daemon.get('/v1/projects')).body)).toEqual([account.project]);
  const inFolder = daemon.as({ cwd: join(folder, 'work') });
  expect(ids((await inFolder.get('/v1/projects')).body)).toEqual([other.project]);
  // Both projects belong to the same account, but the folder's scope ends at its own organization.
  expect((await inFolder.get(`/v1/projects/${account.project}`)).body.error.code).toBe('out_of_scope');
  expect((await inFolder.get(`/v1/projects/${other.project}`)).body.data.name).toBe('Elsewhere');
  expect((await page(`/v1/projects/${other.project}/nothing`)).error.message).toContain('Unknown route');
});

test('searches the project stood in, and asks for words first', async () => {
  // `%20` is a single space, which is trimmed away and refused like a missing query.
  expect((await daemon.get('/v1/search?q=%20')).body.error).toMatchObject({
    message: 'q is required',
    status: 400,
  });
  const shell = daemon.as({ cwd: join(folder, 'work') });
  expect((await shell.get('/v1/search?q=Elsewhere&maxResults=3')).status).toBe(200);
  // The call names no project, so the one sent to the cloud comes from the folder.
  expect(cloud.requests.list({ path: '/search' }).at(-1)?.query).toEqual({
    q: 'Elsewhere',
    maxResults: '3',
    project: other.project,
  });
});

test('shows a status while the cloud is out of reach', async () => {
  const offline = await startTestDaemon({ projectId: 'p1' });
  const answer = await page('/v1/status?project=p2', offline);
  offline.stop();
  // The project asked for wins over the daemon's own, which still shows as the workspace.
  expect(answer.data).toEqual({ user: null, workspace: { id: 'p1' }, project: 'p2', latestDeploy: null });
});
