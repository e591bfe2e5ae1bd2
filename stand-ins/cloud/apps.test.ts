import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type RunningCloud, startCloud } from './index';
import { signUp, type TestAccount } from './test-account';

const folder = mkdtempSync(join(tmpdir(), 'cloud-apps-'));
let cloud: RunningCloud;
let account: TestAccount;

beforeAll(async () => {
  cloud = await startCloud({ port: 0, dataFolder: join(folder, 'data'), testing: true, env: {} });
  account = await signUp(cloud.url, 'apps@example.com');
});
afterAll(async () => {
  await cloud.close();
  rmSync(folder, { recursive: true });
});

const git = (cwd: string, ...args: string[]) => execFileSync('git', args, { cwd, encoding: 'utf8' }).trim();

async function upload(path: string, bundle: string) {
  const answer = await fetch(`${cloud.url}/quarn/projects/${account.project}/source?${path}`, {
    method: 'POST',
    headers: { authorization: `Bearer ${account.bridgeToken}`, 'content-type': 'application/x-git-bundle' },
    body: readFileSync(bundle),
  });
  return { status: answer.status, body: await answer.json() };
}

test('an app starts with its code, and takes what a computer built on it', async () => {
  const { computer, project } = account;
  const app = await computer('POST /quarn/apps', { projectId: project, type: 'api-hono', name: 'Orders' });
  expect(app).toMatchObject({
    type: 'api',
    framework: 'hono',
    is_primary: true,
    deployment_status: 'not_deployed',
  });
  const second = await computer('POST /quarn/apps', { projectId: project, type: 'web', name: 'Shop' });
  expect(second.is_primary).toBe(false);
  expect(await computer('GET /quarn/conversations?scope=app')).toHaveLength(2);

  const read = () => computer(`GET /quarn/projects/${project}/source?webAppId=${app.id}`);
  const source = await vi.waitFor(read, 5000);
  expect(source).toMatchObject({ branch: 'dev', gitDeltaVersion: 1 });

  const work = join(folder, 'work');
  mkdirSync(work);
  writeFileSync(join(folder, 'in.bundle'), Buffer.from(source.bundleBase64, 'base64'));
  git(work, 'clone', '-q', '-b', 'dev', join(folder, 'in.bundle'), '.');
  expect(readFileSync(join(work, 'src/index.js'), 'utf8')).toContain('/health');
  writeFileSync(join(work, 'note.txt'), 'hello');
  git(work, 'add', '.');
  git(work, '-c', 'user.name=J', '-c', 'user.email=j@example.com', 'commit', '-qm', 'Add a note');
  const head = git(work, 'rev-parse', 'HEAD');
  git(work, 'bundle', 'create', '-q', join(folder, 'delta.bundle'), `${source.head}..HEAD`);

  const lease = `webAppId=${app.id}&baseSha=${source.head}`;
  const sent = await upload(lease, join(folder, 'delta.bundle'));
  expect(sent).toMatchObject({ status: 201, body: { branch: 'dev', version: { message: 'Add a note' } } });
  expect(sent.body.ref).not.toBe(head);
  expect((await read()).head).toBe(head);
  expect((await upload(lease, join(folder, 'delta.bundle'))).status).toBe(409);
  expect((await upload('', join(folder, 'delta.bundle'))).status).toBe(400);
  expect((await upload(`webAppId=${app.id}&branch=--help`, join(folder, 'delta.bundle'))).status).toBe(400);

  expect(await computer(`DELETE /quarn/apps/${app.id}`)).toEqual({ deleted: true, id: app.id, leaked: [] });
  expect(await computer(`GET /quarn/apps?project=${project}`)).toMatchObject([
    { id: second.id, is_primary: true },
  ]);
});

test('a folder belongs to the computer that linked it', async () => {
  const { computer, page, project } = account;
  const app = await computer('POST /quarn/apps', { projectId: project, type: 'web', name: 'Linked' });
  const link = { projectId: project, webAppId: app.id, localPath: '/home/j/brimlet/linked' };
  await computer('PUT /quarn/app-folders', link);
  await computer('PUT /quarn/app-folders', { ...link, localPath: '/home/j/moved' });
  const listed = `GET /quarn/app-folders?project=${project}&webAppId=${app.id}`;
  expect(await computer(listed)).toMatchObject([{ local_path: '/home/j/moved' }]);
  expect(await page(listed)).toEqual([]);
  const own = (await computer('GET /quarn/conversations?scope=app')).find(
    (conversation: { web_app_id: string }) => conversation.web_app_id === app.id,
  );
  expect(own.scope_path).toBe('/home/j/moved');
});
