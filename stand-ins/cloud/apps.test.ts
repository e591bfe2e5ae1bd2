/*
 * Drives a cloud over HTTP, started in this process on a temporary data folder, and checks what
 * happens to apps: their creation, source exchanged as git bundles, linked folders, deployments
 * and the tables of a project. The tests share one cloud, one account and one project, so the apps
 * that one test leaves behind are still there in the next. The restarts in the deployment test
 * replace the shared `cloud` and `account`, which is why a test takes its senders from `account`
 * when it begins.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type RunningCloud, startCloud } from './index';
import { sender, signUpComputer, type TestAccount } from './test-account';

const folder = mkdtempSync(join(tmpdir(), 'cloud-apps-'));
let cloud: RunningCloud;
let account: TestAccount;

beforeAll(async () => {
  cloud = await startCloud({ port: 0, dataFolder: join(folder, 'data'), testing: true, env: {} });
  account = await signUpComputer(cloud.url, 'apps@example.com');
});
afterAll(async () => {
  await cloud.close();
  rmSync(folder, { recursive: true });
});

/**
 * Arguments go to git as a list without a shell, so paths and ranges need no quoting. A failing
 * command throws and ends the test. The trim takes off the line end, so a hash can be compared or
 * put into a query.
 */
const git = (cwd: string, ...args: string[]) => execFileSync('git', args, { cwd, encoding: 'utf8' }).trim();

/**
 * Sends the bundle as raw bytes and hands back the status instead of throwing, so that refusals
 * such as 409 can be compared. `path` is only the query string, and an empty one names no app.
 */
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
  // It is primary without asking for it, because it is the first app of the project; the second
  // one below is not.
  expect(app).toMatchObject({
    type: 'api',
    framework: 'hono',
    is_primary: true,
    deployment_status: 'not_deployed',
  });
  const second = await computer('POST /quarn/apps', { projectId: project, type: 'web', name: 'Shop' });
  expect(second.is_primary).toBe(false);
  // Adding an app also inserts a conversation of scope "app", so two apps make two.
  expect(await computer('GET /quarn/conversations?scope=app')).toHaveLength(2);

  const read = () => computer(`GET /quarn/projects/${project}/source?webAppId=${app.id}`);
  // The app is answered before its repository is filled, so the first reads may fail. The wait
  // repeats `read` until one succeeds.
  const source = await vi.waitFor(read);
  expect(source).toMatchObject({ branch: 'dev', gitDeltaVersion: 1 });

  const work = join(folder, 'work');
  mkdirSync(work);
  writeFileSync(join(folder, 'in.bundle'), Buffer.from(source.bundleBase64, 'base64'));
  git(work, 'clone', '-q', '-b', 'dev', join(folder, 'in.bundle'), '.');
  expect(readFileSync(join(work, 'src/index.js'), 'utf8')).toContain('/health');
  writeFileSync(join(work, 'note.txt'), 'hello');
  git(work, 'add', '.');
  // The name and address are given for this one command, so the commit works on a machine where
  // git has no identity set up.
  git(work, '-c', 'user.name=J', '-c', 'user.email=j@example.com', 'commit', '-qm', 'Add a note');
  const head = git(work, 'rev-parse', 'HEAD');
  // The range leaves out everything up to `source.head`, so the bundle can only be applied where
  // that commit already exists.
  git(work, 'bundle', 'create', '-q', join(folder, 'delta.bundle'), `${source.head}..HEAD`);

  // `baseSha` names the head that the work was built on. The first upload moves the head past it,
  // so the same lease is refused with 409 when it is sent again.
  const lease = `webAppId=${app.id}&baseSha=${source.head}`;
  const sent = await upload(lease, join(folder, 'delta.bundle'));
  expect(sent).toMatchObject({ status: 201, body: { branch: 'dev', version: { message: 'Add a note' } } });
  // The answer's `ref` is something other than the commit's hash, although the branch itself ends
  // at exactly the commit that was sent.
  expect(sent.body.ref).not.toBe(head);
  expect((await read()).head).toBe(head);
  expect((await upload(lease, join(folder, 'delta.bundle'))).status).toBe(409);
  expect((await upload('', join(folder, 'delta.bundle'))).status).toBe(400);
  // A branch name that begins with a dash would read as an option on a git command line, so it
  // must be refused.
  expect((await upload(`webAppId=${app.id}&branch=--help`, join(folder, 'delta.bundle'))).status).toBe(400);

  expect(await computer(`DELETE /quarn/apps/${app.id}`)).toEqual({ deleted: true, id: app.id, leaked: [] });
  // The deleted app was the primary one, so the role has to pass to the app that remains.
  expect(await computer(`GET /quarn/apps?project=${project}`)).toMatchObject([
    { id: second.id, is_primary: true },
  ]);
});

test('a folder belongs to the computer that linked it', async () => {
  const { computer, page, project } = account;
  const app = await computer('POST /quarn/apps', { projectId: project, type: 'web', name: 'Linked' });
  const link = { projectId: project, webAppId: app.id, localPath: '/home/j/brimlet/linked' };
  await computer('PUT /quarn/app-folders', link);
  // Linking the same app again replaces the path: the list below holds one row, not two.
  await computer('PUT /quarn/app-folders', { ...link, localPath: '/home/j/moved' });
  const listed = `GET /quarn/app-folders?project=${project}&webAppId=${app.id}`;
  expect(await computer(listed)).toMatchObject([{ local_path: '/home/j/moved' }]);
  // `page` signs in as the same user but with the access token instead of the computer's bridge
  // token, so it gets an empty list.
  expect(await page(listed)).toEqual([]);
  const own = (await computer('GET /quarn/conversations?scope=app')).find(
    (conversation: { web_app_id: string }) => conversation.web_app_id === app.id,
  );
  // The conversation began with a null `scope_path`; linking the folder fills it in, and moving
  // the folder updates it.
  expect(own.scope_path).toBe('/home/j/moved');
});

test('a version is published for trying out, then for everybody, and keeps its address after a restart', async () => {
  const { project } = account;
  let { computer } = account;
  const deploy = `POST /quarn/projects/${project}/deploy`;
  const work = join(folder, 'site');
  mkdirSync(work);
  git(work, 'init', '-q');
  writeFileSync(join(work, 'index.html'), '<h1>Hello</h1>');
  for (const beside of ['reports', '.well-known']) {
    mkdirSync(join(work, beside));
    writeFileSync(join(work, beside, 'earnings.json'), '{}');
  }
  git(work, 'add', '.');
  git(work, '-c', 'user.name=J', '-c', 'user.email=j@example.com', 'commit', '-qm', 'First page');
  // Naming `HEAD` without a range packs the whole history, which a repository that lacks these
  // commits needs.
  git(work, 'bundle', 'create', '-q', join(folder, 'site.bundle'), 'HEAD');
  const web = await computer('POST /quarn/apps', { projectId: project, type: 'web', name: 'Hello' });
  // Nothing was uploaded for this app yet, so there is no version that could go live.
  await expect(computer(deploy, { prod: true, webAppId: web.id })).rejects.toThrow('not_ready');
  await expect(computer(deploy, {})).rejects.toThrow('400');
  const sent = await upload(`webAppId=${web.id}`, join(folder, 'site.bundle'));

  const preview = await computer(deploy, { prod: false, webAppId: web.id, ref: sent.body.ref });
  expect(preview).toMatchObject({ version: 1, status: 'queued', environment: 'preview' });
  // A deployment is answered as "queued" and built afterwards. The failed expectation inside makes
  // the wait ask again, and the finished deployment is what it returns.
  const ready = (id: string) =>
    vi.waitFor(async () => {
      const deployment = await computer(`GET /quarn/deployments/${id}`);
      expect(deployment).toMatchObject({ status: 'ready', error_message: null });
      return deployment;
    });
  const { url: tried } = await ready(preview.id);
  expect(await (await fetch(tried)).text()).toBe('<h1>Hello</h1>');
  // What is written for the owner is for nobody else.
  const beside = ['reports', '%2Freports', '.well-known'].map((name) =>
    fetch(new URL(`/${name}/earnings.json`, tried)),
  );
  expect((await Promise.all(beside)).map(({ status }) => status)).toEqual([404, 404, 200]);
  const live = await computer(deploy, { prod: true, webAppId: web.id });
  expect(live).toMatchObject({ version: 1, environment: 'production' });
  expect(live.commit_sha).not.toBe(preview.commit_sha);
  await ready(live.id);
  const name = `POST /quarn/projects/${project}/web-apps/${web.id}/deployments/publish`;
  await computer(name, { environment: 'production', hostname: 'hello', exactHostname: true });
  const named = await computer(`GET /quarn/projects/${project}/web-apps/${web.id}/web-info`);
  expect(named).toMatchObject({
    hostname: 'hello',
    production_url: `http://hello.${new URL(cloud.url).host}`,
  });
  expect(await computer(`GET /quarn/projects/${project}/versions?webAppId=${web.id}`)).toMatchObject([
    { deployed: true },
  ]);

  // `meanwhile` runs while the cloud is down and its ports are free. The senders are made anew for
  // the new cloud's address, but with the old tokens, which must therefore outlive the restart.
  // Assigning the shared `cloud` lets `afterAll` close the one that is running.
  const restart = async (meanwhile = async () => {}) => {
    await cloud.close();
    await meanwhile();
    cloud = await startCloud({ port: 0, dataFolder: join(folder, 'data'), testing: true, env: {} });
    computer = sender(cloud.url, account.bridgeToken);
    account = { ...account, computer, page: sender(cloud.url, account.accessToken) };
    return computer(`GET /quarn/apps/${web.id}`);
  };
  const before = await computer(`GET /quarn/apps/${web.id}`);
  const { production_url } = before;
  // The whole row is compared, so the addresses must come back unchanged although the cloud is
  // started with port 0 again.
  expect(await restart()).toEqual(before);
  expect(await (await fetch(production_url)).text()).toBe('<h1>Hello</h1>');
  expect((await fetch(`${production_url}/%2e%2e/%2e%2e/cloud.db`)).status).toBe(404);

  // Another program has the first of its ports by now. The others stay with whom they lead to.
  const { preview_deployment_url: taken, ...kept } = before;
  const other = createServer();
  const moved = await restart(async () => {
    // The port must really be taken before the cloud starts, or the cloud could get it back first.
    // Hence the wait for "listening".
    await once(other.listen(Number(new URL(taken).port), '127.0.0.1'), 'listening');
  });
  other.close();
  // Only the preview address and `updated_at` may differ from the row before.
  expect(moved).toMatchObject({ ...kept, updated_at: moved.updated_at });
  expect(moved.preview_deployment_url).not.toBe(taken);
  expect(await (await fetch(moved.preview_deployment_url)).text()).toBe('<h1>Hello</h1>');
});

test('a project keeps tables that its apps and its panel share', async () => {
  const { computer, project } = account;
  const db = `/quarn/projects/${project}/db`;
  // `more` is spread last so that it can override the defaults, as `id` does with `primary_key`.
  const column = (name: string, type: string, more = {}) => ({
    name,
    type,
    nullable: true,
    primary_key: false,
    ...more,
  });
  const id = column('id', 'uuid', { primary_key: true });
  const columns = [id, column('title', 'text'), column('price', 'numeric'), column('due', 'date')];
  expect(await computer(`POST ${db}/tables`, { name: 'orders', columns })).toMatchObject({
    column_count: 4,
    row_count: 0,
  });
  const row = await computer(`POST ${db}/tables/orders/record`, {
    data: { title: '', price: '12.50', due: '' },
  });
  // An empty string stays one in a text column but becomes null in a date column. The price comes
  // back as the string "12.50", with its last zero.
  expect(row).toMatchObject({ title: '', price: '12.50', due: null });
  await computer(`PATCH ${db}/tables/orders/record/${row.id}`, { data: { title: "it's" } });
  expect(await computer(`POST ${db}/query`, { query: 'SELECT title FROM orders' })).toEqual({
    rows: [{ title: "it's" }],
  });
  // No COMMIT follows the BEGIN, so the delete must not last: the next line still counts one
  // order.
  expect(await computer(`POST ${db}/query`, { query: 'BEGIN; DELETE FROM orders' })).toEqual({ rows: [{}] });
  expect((await computer(`GET ${db}/tables/orders/records?sort=price`)).total).toBe(1);
  await expect(computer(`POST ${db}/query`, { query: 'SELEKT 1' })).rejects.toThrow('syntax error');
  // The quote would close a quoted identifier and let the rest run as SQL. The name has to be
  // looked up as a whole, and no table has it.
  const evil = encodeURIComponent('orders"; DROP TABLE orders; --');
  await expect(computer(`DELETE ${db}/tables/${evil}`)).rejects.toThrow('404');
  await expect(computer(`POST ${db}/tables`, { name: 'a b', columns })).rejects.toThrow('400');

  await computer(`PATCH /quarn/projects/${project}/auth`, { enabled: true });
  const user = { email: 'Ann@example.com', password: 'long enough', emailVerified: true };
  await computer(`POST /quarn/projects/${project}/auth/users`, user);
  // The same address a second time is a conflict. It is kept in lower case, as the list below
  // shows.
  await expect(computer(`POST /quarn/projects/${project}/auth/users`, user)).rejects.toThrow('409');
  expect(await computer(`GET /quarn/projects/${project}/auth/users`)).toMatchObject([
    { email: 'ann@example.com' },
  ]);
  // Somebody who came in with an account from elsewhere gets a password, too.
  const query = (sql: string) => computer(`POST ${db}/query`, { query: sql });
  // This adds a user without a row in "account", so setting the password has to create that row,
  // not just change one.
  await query(`INSERT INTO "user" ("id", "name", "email") VALUES ('g', 'Gil', 'gil@example.com')`);
  await computer(`POST /quarn/projects/${project}/auth/users/g/password`, { password: 'long enough' });
  expect(await query(`SELECT "password" <> '' AS given FROM "account" WHERE "userId" = 'g'`)).toEqual({
    rows: [{ given: true }],
  });
  await expect(computer(`DELETE ${db}/tables/user`)).rejects.toThrow('403');
});
