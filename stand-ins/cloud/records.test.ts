/*
 * Exercises the records that a running cloud keeps: documents, conversations, agents, variables,
 * files, the business of a project, app connections, resets and the published canvas. Most tests
 * share one account and its project, so their rows add up in the order of the file, and some
 * expected totals depend on what earlier tests deleted. Tests that would disturb the others, or
 * need a clean start, sign up an account of their own. Requests go through `computer` and `page`;
 * plain `fetch` is used where the point is that an address works without them, or for a form with
 * a file.
 */
import { createHash } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type RunningCloud, startCloud } from './index';
import { signUpComputer, type TestAccount } from './test-account';

const dataFolder = mkdtempSync(join(tmpdir(), 'cloud-records-'));
let cloud: RunningCloud;
let account: TestAccount;

beforeAll(async () => {
  // Port 0 asks the system for any free port, and the empty `env` hands the cloud no settings from
  // the machine that runs the tests.
  cloud = await startCloud({ port: 0, dataFolder, testing: true, env: {} });
  account = await signUpComputer(cloud.url, 'records@example.com');
});
afterAll(async () => {
  await cloud.close();
  rmSync(dataFolder, { recursive: true });
});

// Each row holds a path, the body sent to it, and the fields expected back. The third part shows
// what differs from the body: a field kept under another name, such as `kind` as `doc_kind`, or a
// default such as `draft`.
test.each([
  [
    '/documents',
    { title: 'Plan', contentJson: [], kind: 'plan', labels: ['a'] },
    { doc_kind: 'plan', labels: ['a'] },
  ],
  ['/requirements', { title: 'R', body: 'Must' }, { status: 'draft' }],
  ['/architecture-decisions', { title: 'D', context: 'C', decision: 'Yes' }, { status: 'accepted' }],
  ['/work-items', { title: 'Card', labels: ['a'] }, { status: 'backlog', priority: 'normal' }],
  ['/v1/sub-agents', { name: 'Helper', image_url: 'x' }, { imageUrl: 'x' }],
  ['/conversations', { title: 'Talk', scopeType: 'project' }, { scope_type: 'project', status: 'open' }],
])(
  '%s keeps what it is given, changes only what is named, and forgets what is deleted',
  async (path, sent, kept) => {
    const { computer, project } = account;
    const made = await computer(`POST ${path}`, sent);
    expect(made).toMatchObject({ ...kept, project_id: project });
    // The field that gets changed is whichever of the two the row was made with.
    const name = 'name' in sent ? 'name' : 'title';
    if (path !== '/architecture-decisions') {
      // An unknown field is dropped without an error, but a known one with a value of the wrong
      // type refuses the request.
      const changed = await computer(`PATCH ${path}/${made.id}`, { [name]: 'New', unknown: 1 });
      expect(changed).toMatchObject({ ...kept, [name]: 'New' });
      // The dates are compared as text, which follows time as long as both have the same format.
      // The change must be strictly later, not just as late.
      expect(changed.updated_at > made.updated_at).toBe(true);
      expect(changed).not.toHaveProperty('unknown');
      await expect(computer(`PATCH ${path}/${made.id}`, { [name]: 7 })).rejects.toThrow('400');
    }
    // Decisions skip the change above and requirements skip the deletion, so those two rows check
    // only part of what the title says.
    if (path === '/requirements') return;
    await computer(`DELETE ${path}/${made.id}`);
    await expect(computer(`PATCH ${path}/${made.id}`, {})).rejects.toThrow('404');
  },
);

test('a list narrows, pages and counts', async () => {
  const { computer } = account;
  // Made one after another because the order is checked: lists come newest first. The label is the
  // first letter of the title, so `t` fits "two" and "three" but not "one".
  for (const title of ['one', 'two', 'three'])
    await computer('POST /quarn/documents', { title, contentJson: [], labels: [title.slice(0, 1)] });
  const titles = async (query: string) =>
    (await computer(`GET /quarn/documents?${query}`)).map(({ title }: { title: string }) => title);
  expect(await titles('limit=2')).toEqual(['three', 'two']);
  expect(await titles('label=t')).toEqual(['three', 'two']);
  // `%25` arrives as a plain percent sign. If the search took it for a wildcard, all three
  // documents would be found instead of none.
  expect(await titles('q=%25')).toEqual([]);
  // The total counts what matches before paging, so it is 3 although one item is returned. It also
  // relies on the earlier test having deleted its own document.
  expect(await computer('GET /quarn/documents?withTotal=1&limit=1&offset=1')).toMatchObject({
    items: [{ title: 'two' }],
    total: 3,
  });
  await expect(computer('GET /quarn/documents?limit=x')).rejects.toThrow('400');
  expect(await computer('GET /quarn/search?q=THREE')).toMatchObject({
    total: 1,
    results: [{ kind: 'document' }],
  });
});

test('a search finds words of any language, and shows where they stand', async () => {
  const { computer, project } = account;
  // The ß and the ligature ﬁ can become two letters when text is folded for comparing. Repeated
  // twenty times, they would push an excerpt far off its place if it were cut at a position
  // counted in the folded text.
  const beginning = 'Groß ﬁng es an. '.repeat(20);
  const contentJson = [{ text: `${beginning}Am Ende die ÖFFNUNGSZEITEN.` }];
  await computer('POST /quarn/documents', { title: 'İstanbul Şubesi', contentJson });
  const first = async (path: string) => (await computer(path)).results[0];
  // Lowercasing `İ` in JavaScript gives an i followed by a combining dot, so a plain comparison
  // with "istanbul" would miss this title.
  const withTotal = await computer(`GET /quarn/documents?withTotal=1&q=${encodeURIComponent('istanbul ş')}`);
  expect(withTotal).toMatchObject({ items: [{ title: 'İstanbul Şubesi' }], total: 1 });
  expect(await first('GET /quarn/search?q=istanbul')).toMatchObject({ title: 'İstanbul Şubesi' });
  const { excerpt } = await first(`GET /quarn/search?q=${encodeURIComponent('öffnung')}`);
  // The excerpt starts at a whole word after the ellipsis, keeps the original spelling, and has no
  // ellipsis at its end because the text ends there.
  expect(excerpt).toBe('…ﬁng es an. Groß ﬁng es an. Groß ﬁng es an. Am Ende die ÖFFNUNGSZEITEN.');

  await computer(`POST /projects/${project}/memory`, { content: '顧客一覧は毎月更新する' });
  // The question and the memory share only a few characters and have no spaces between words, so a
  // search for whole words split at spaces would find nothing.
  const found = await first(`GET /projects/${project}/memory/search?q=${encodeURIComponent('顧客はどこ')}`);
  expect(found).toMatchObject({ memory: '顧客一覧は毎月更新する' });
});

test('the metadata of a conversation merges at its top level, and its messages page by number', async () => {
  const { computer } = account;
  const { id } = await computer('POST /quarn/conversations', {
    metadata: { model: 'a', agentSessions: { x: 1 } },
  });
  // Only the top level merges: `agentSessions` is replaced as a whole, so `x` is gone, and a key
  // sent as null is removed.
  const changed = await computer(`PATCH /quarn/conversations/${id}`, {
    metadata: { agentSessions: { y: 2 }, model: null },
  });
  expect(changed.metadata).toEqual({ agentSessions: { y: 2 } });
  for (const content of ['1', '2', '3', '4'])
    await computer(`POST /quarn/conversations/${id}/messages`, {
      role: 'assistant',
      sender: 'codex',
      content,
    });
  const contents = async (query: string) =>
    (await computer(`GET /quarn/conversations/${id}/messages?${query}`)).map(
      ({ content }: { content: string }) => content,
    );
  // Without a position the newest messages are returned, oldest of them first. `before` and
  // `after` both leave out the number they name: before 3 gives 1 and 2, after 3 gives 4.
  expect(await contents('limit=2')).toEqual(['3', '4']);
  expect(await contents('limit=2&before=3')).toEqual(['1', '2']);
  expect(await contents('after=3')).toEqual(['4']);
});

test('a team is answered as it was written, and a project without one has its owner’s', async () => {
  const { computer, project } = account;
  const own = { mainAgent: 'codex', backupAgent: null, roles: [], mainAgentConfig: { model: '' } };
  // Nothing has been saved yet, neither for the project nor for its owner, so the answer is an
  // empty team and not an error.
  expect(await computer(`GET /quarn/agent-config?projectId=${project}`)).toEqual({
    mainAgent: null,
    backupAgent: null,
    roles: [],
  });
  await computer('PUT /quarn/agent-config', own);
  // The project has no team of its own at this point and shows the one saved for the account.
  // Saving one for the project afterwards must not write through to the account, which the last
  // line checks.
  expect(await computer(`GET /quarn/agent-config?projectId=${project}`)).toEqual(own);
  await computer(`PUT /quarn/agent-config?projectId=${project}`, { ...own, mainAgent: 'opencode' });
  expect(await computer('GET /quarn/agent-config')).toEqual(own);
});

test('an agent connected on one computer is connected for the account', async () => {
  const { computer } = account;
  // Connected before any computer has reported it. The report then names only codex, yet the
  // answer still lists `claude_code` as connected and not installed, and makes it the default,
  // since codex is merely detected.
  await computer('POST /quarn/local-agents/claude_code/connect', {});
  const agents = [{ agentId: 'codex', installed: true, authed: 'true', version: '1.0' }];
  const report = (sent: object[]) =>
    computer('POST /quarn/local-agents/report', { agents: sent, devicePlatform: 'linux' });
  expect(await report(agents)).toMatchObject({
    agents: [
      { agentId: 'codex', status: 'detected' },
      { agentId: 'claude_code', status: 'connected', installed: false },
    ],
    hasConnectedAgent: true,
    defaultAgent: 'claude_code',
  });
  // One agent with an id that is not known refuses the whole report, although the codex entry
  // beside it was accepted before.
  await expect(report([...agents, { agentId: 'claude', installed: true, authed: 'true' }])).rejects.toThrow(
    '400',
  );
});

test('variables of one environment leave the others alone', async () => {
  const { computer, project } = account;
  await computer('POST /quarn/apps', { projectId: project, type: 'worker', name: 'Vars' });
  const env = `/quarn/projects/${project}/env`;
  // Given without a target, the value counts as the live one. The next request names `preview`
  // alone and has to leave it untouched, and deleting the preview value brings back the state
  // before it.
  await computer(`POST ${env}`, { key: 'API', value: 'live-value' });
  await computer(`POST ${env}`, { envs: [{ key: 'API', value: 'try', target: ['preview'] }] });
  expect(await computer(`GET ${env}/API`)).toMatchObject({
    value: 'live-value',
    previewValue: 'try',
    hasPreviewOverride: true,
  });
  await computer(`DELETE ${env}/API?environment=preview`);
  expect(await computer(`GET ${env}/API`)).toMatchObject({ value: 'live-value', hasPreviewOverride: false });
  // Asking for a variable that does not exist is answered with a null value, not with a 404.
  expect(await computer(`GET ${env}/NONE`)).toMatchObject({ value: null });
  await expect(computer(`POST ${env}`, { key: 'A B', value: '' })).rejects.toThrow('400');
});

test('a stored file is read in parts, and a large one goes up without a sign-in', async () => {
  const { page } = account;
  const sent = await page('POST /storage/upload-file', {
    file: Buffer.from('hello world').toString('base64'),
    file_name: '../../etc/note.txt',
    prefix: 'ai-requests',
  });
  // Of the name that was sent only the last part remains, and the size is that of the decoded
  // bytes: "hello world" has 11.
  expect(sent).toMatchObject({ filename: 'note.txt', size: 11 });
  // The range is open at its end. Counting starts at 0 and the last position is included, so bytes
  // 6 to 10 of 11 are "world".
  const part = await fetch(sent.url, { headers: { range: 'bytes=6-' } });
  expect([part.status, await part.text(), part.headers.get('content-range')]).toEqual([
    206,
    'world',
    'bytes 6-10/11',
  ]);
  const form = new FormData();
  form.append('image', new File(['<svg/>'], 'a.svg', { type: 'image/svg+xml' }));
  const image = await fetch(`${cloud.url}/storage/upload-image`, {
    method: 'POST',
    headers: { authorization: `Bearer ${account.accessToken}` },
    body: form,
  });
  // An SVG can contain scripts, so it is served under a policy that sandboxes it when it is opened
  // as a page.
  expect((await fetch((await image.json()).url)).headers.get('content-security-policy')).toContain('sandbox');

  const { uploadUrl, publicUrl } = await page('POST /storage/presigned-upload', {
    filename: 'app.zip',
    prefix: 'builds/1',
  });
  // No authorization header is sent: the upload address alone is enough. The public address keeps
  // the prefix and the name that were asked for.
  expect((await fetch(uploadUrl, { method: 'PUT', body: 'zip' })).status).toBe(200);
  expect(publicUrl).toMatch(/\/builds\/1\/app\.zip$/);
  expect(await (await fetch(publicUrl)).text()).toBe('zip');
  // A prefix that leads upwards is refused, unlike the file name above, which is shortened.
  await expect(page('POST /storage/presigned-upload', { filename: 'a', prefix: '../x' })).rejects.toThrow(
    '400',
  );
});

test('an order is numbered and adds itself up', async () => {
  const { computer, project } = account;
  const line_items = [{ name: 'Cup', unit_price: '500', quantity: 2, discount_amount: 100 }];
  const orders = `/quarn/projects/${project}/orders`;
  const paid = { line_items, currency: 'USD', payment_status: 'paid' };
  const order = await computer(`POST ${orders}`, { ...paid, tax_amount: 90 });
  // The line is 2 * 500 - 100 = 900, and the tax of 90 makes it 990; the price may come as text.
  // The discount on the whole order then brings the total to 890, with the tax kept from before.
  expect(order).toMatchObject({ order_number: '1001', subtotal: 900, total_amount: 990 });
  expect(await computer(`PATCH ${orders}/${order.id}`, { discount_amount: 100 })).toMatchObject({
    total_amount: 890,
  });
  // A number of its own stays, and an emptied date is cleared.
  const own = await computer(`POST ${orders}`, { order_number: 'A-7', due_date: '2026-03-05', mode: 'test' });
  expect(await computer(`PATCH ${orders}/${own.id}`, { due_date: '' })).toMatchObject({
    order_number: 'A-7',
    due_date: null,
  });
  // A paid order in another currency. Below it counts among the 2 paid orders but adds nothing to
  // the revenue of 890 or to the units of the product, which would otherwise be 4. The product's
  // 900 is its line alone, before the tax and discount of the order.
  await computer(`POST ${orders}`, { ...paid, currency: 'eur' });
  expect(await computer(`GET /quarn/projects/${project}/analytics/business/overview`)).toMatchObject({
    totals: { revenue: 890, paid_orders: 2, paid_in_other_currencies: 1 },
    currency: 'usd',
    top_products: [{ name: 'Cup', units: 2, revenue: 900 }],
  });
  // None of the requests above created a configuration for the business; reading a missing one
  // gives null.
  expect(await computer(`GET /quarn/projects/${project}/business-config`)).toBeNull();
});

test('what names no currency is sold in that of the business', async () => {
  // An account of its own, because setting the currency of the shared project would change what
  // the order test expects there.
  const { computer, project } = await signUpComputer(cloud.url, 'florist@example.com');
  const at = `/quarn/projects/${project}`;
  await computer(`PUT ${at}/business-config`, { currency: 'EUR' });
  const add = (list: string, body: object) => computer(`POST ${at}/${list}`, body);
  expect(await add('products', { name: 'Rose' })).toMatchObject({ price_currency: 'eur' });
  expect(await add('sales/deals', { title: 'Wedding' })).toMatchObject({ currency: 'eur' });
  const discount = { code: 'MAY', type: 'fixed_amount' };
  expect(await add('discounts', { ...discount, value: 500 })).toMatchObject({ currency: 'eur' });
  // A fixed amount is counted in hundredths of the currency and has to be a whole number. The next
  // discount names no type, and there 7.5 is accepted.
  await expect(add('discounts', { ...discount, value: 7.5 })).rejects.toThrow('whole hundredths');
  expect(await add('discounts', { code: 'JUNE', value: 7.5 })).toMatchObject({ value: 7.5 });
  const order = await add('orders', {});
  expect(order).toMatchObject({ currency: 'eur' });
  expect(await add('orders', { currency: 'usd' })).toMatchObject({ currency: 'usd' });
  await computer(`PUT ${at}/business-config`, { currency: 'chf' });
  // The order was made while the business sold in euros. Switching the business to francs and then
  // marking the order as paid must not rewrite its currency.
  const paid = await computer(`PATCH ${at}/orders/${order.id}`, { payment_status: 'paid' });
  expect(paid).toMatchObject({ currency: 'eur' });
});

test('an order and a deal are of a customer who exists', async () => {
  const { computer, project } = account;
  const at = `/quarn/projects/${project}`;
  const { id: customer_id } = await computer(`POST ${at}/customers`, { first_name: 'Mia' });
  const order = await computer(`POST ${at}/orders`, { customer_id });
  // Here a name stands where an id belongs. It is refused with a message that says so, and the
  // stage of a deal is checked in the same way.
  await expect(computer(`POST ${at}/orders`, { customer_id: 'Mia' })).rejects.toThrow(
    'no customer with the id',
  );
  const deal = { title: 'Cups', customer_id };
  await computer(`POST ${at}/sales/deals`, deal);
  await expect(computer(`POST ${at}/sales/deals`, { ...deal, stage_id: 'New' })).rejects.toThrow(
    'no stage with the id',
  );
  // Whoever was deleted stays named there, and nothing else is refused for it.
  await computer(`DELETE ${at}/customers/${customer_id}`);
  const shipped = { status: 'shipped', customer_id, customer_name: 'Mia' };
  // The whole order is sent back, including the id of the customer who is now deleted. An id that
  // the order already had passes, whereas a new order with an unknown one is refused above.
  expect(await computer(`PATCH ${at}/orders/${order.id}`, { ...order, ...shipped })).toMatchObject(shipped);
  expect((await computer(`GET ${at}/sales/deals`))[0]).toMatchObject({ title: 'Cups', customer_name: 'Mia' });
});

test('a post that is set to published says since when', async () => {
  const { computer, project } = account;
  const posts = `/quarn/projects/${project}/blog-posts`;
  const { id, published_at } = await computer(`POST ${posts}`, { title: 'May', status: 'published' });
  expect(published_at).toBeTruthy();
  // Publishing what is already published keeps the first date.
  expect(await computer(`PATCH ${posts}/${id}`, { status: 'published' })).toMatchObject({ published_at });
  // A post that brings its own date keeps it when it is published later, and a day without a time
  // is stored as midnight UTC.
  const old = await computer(`POST ${posts}`, { title: 'June', published_at: '2020-06-01' });
  expect(await computer(`PATCH ${posts}/${old.id}`, { status: 'published' })).toMatchObject({
    published_at: '2020-06-01T00:00:00.000Z',
  });
  await computer(`DELETE ${posts}/${id}`);
  await expect(computer(`PATCH ${posts}/${id}`, {})).rejects.toThrow('There is no such blog post.');
});

test('an app is connected on its consent page before its actions run', async () => {
  const { computer, page, project } = account;
  const { value: authConfigId } = await page('GET /brimlet-config/COMPOSIO_GMAIL_AUTH_CONFIG_ID');
  await expect(page('GET /brimlet-config/OTHER')).rejects.toThrow('404');
  const { authScheme } = await page(`GET /proxy/composio/auth-configs/${authConfigId}`);
  // `userId` carries the id of the project here, so the connection belongs to the project whose
  // actions run below.
  const sent = { userId: project, authConfigId, authScheme, callbackUrl: 'http://localhost:3333/back' };
  const { id, redirectUrl } = await page('POST /proxy/composio/connected-accounts/initiate', sent);
  const act = `POST /quarn/projects/${project}/integrations/GMAIL_SEND_EMAIL/execute`;
  // Starting a connection is not enough: the same action is refused until somebody has allowed it
  // on the consent page, and runs afterwards.
  await expect(computer(act, { arguments: {} })).rejects.toThrow('not_linked');
  expect(await (await fetch(redirectUrl)).text()).toContain('Connect Gmail?');
  await page(`POST /connect/${id}`, { allow: true });
  expect(await page(`GET /proxy/composio/connected-accounts/${id}`)).toMatchObject({ status: 'ACTIVE' });
  // `simulated` marks the answer as one for which no mail went out.
  expect(await computer(act, { arguments: { to: 'x' } })).toMatchObject({
    successful: true,
    simulated: true,
  });
});

test('a key that connects an app is asked for, and kept nowhere', async () => {
  const { computer, page, project } = account;
  const initiate = (credentials?: object) =>
    page('POST /proxy/composio/connected-accounts/initiate', {
      userId: project,
      authConfigId: 'ac_stripe',
      authScheme: 'API_KEY',
      credentials,
    });
  await expect(initiate({ api_key: ' ' })).rejects.toThrow('400');
  // With the key sent along, the connection is active at once and there is no consent page to
  // visit, hence no `redirectUrl`.
  const { id, redirectUrl } = await initiate({ api_key: 'sk_test_7' });
  expect(redirectUrl).toBeUndefined();
  expect(await page(`GET /proxy/composio/connected-accounts/${id}`)).toMatchObject({ status: 'ACTIVE' });

  const connect = `POST /quarn/projects/${project}/integrations/connect`;
  // The other way to connect sends no key. The page then asks for it, and allowing without one is
  // refused.
  const { oauth_url, connection_id } = await computer(connect, { toolkit: 'stripe' });
  expect(await (await fetch(oauth_url)).text()).toContain('API key');
  await expect(page(`POST /connect/${connection_id}`, { allow: true })).rejects.toThrow('400');
  await page(`POST /connect/${connection_id}`, { allow: true, api_key: 'sk_test_7' });
  // Looks for the key in both places where it could surface: the log of requests, two of which
  // carried it, and the list of integrations.
  const seen = [cloud.requests.list(), await computer(`GET /quarn/projects/${project}/integrations`)];
  expect(JSON.stringify(seen)).not.toContain('sk_test_7');
});

test('an account filled with examples is made by requests that all succeed', async () => {
  const { page } = await signUpComputer(cloud.url, 'examples@example.com');
  // The number of the last request before the seeding, so that the check below sees only what came
  // after it.
  const after = cloud.requests.list().at(-1)!.n;
  const { created } = await page('POST /__dev/seed', { email: 'examples@example.com' });
  // No kind of example may be left at zero. Each step of the seeding shows up as a request of its
  // own in the log, so a refused one would be seen there.
  expect(Object.values(created)).not.toContain(0);
  expect(cloud.requests.list({ after }).filter(({ status }) => status >= 400)).toEqual([]);
});

test('a reset empties a project but leaves its apps their conversation; deleting it leaves nothing', async () => {
  const { page, organization, user } = await signUpComputer(cloud.url, 'reset@example.com');
  const fields = { organization_id: organization, user_id: user, name: 'Short life', is_enable_cloud: true };
  const { id } = await page('POST /projects', fields);
  const app = await page('POST /quarn/apps', { projectId: id, type: 'worker', name: 'Stays' });
  await page('POST /quarn/project-tasks', { projectId: id, title: 'Goes' });
  // The conversation was not made here; it came with the app. That is why the reset keeps it and
  // removes only its messages, while the task and its conversation go.
  const [talk] = await page(`GET /quarn/conversations?project=${id}&scope=app`);
  await page(`POST /quarn/conversations/${talk.id}/messages`, {
    role: 'user',
    sender: 'user',
    content: 'Goes',
  });
  expect((await page(`POST /projects/${id}/reset`, {})).reset).toContain('data');
  expect(await page(`GET /quarn/conversations?project=${id}`)).toMatchObject([
    { id: talk.id, web_app_id: app.id },
  ]);
  expect(await page(`GET /quarn/conversations/${talk.id}/messages`)).toEqual([]);
  expect(await page(`GET /quarn/project-tasks?project=${id}`)).toEqual([]);

  // Makes the project the active one right before it is deleted, so that `whoami` has to fall back
  // to the project that remains.
  await page('PATCH /users/me', { active_project_id: id });
  await page(`DELETE /projects/${id}`);
  await expect(page(`GET /quarn/apps/${app.id}`)).rejects.toThrow('404');
  expect((await page('GET /quarn/whoami')).project.name).toBe('My first project');
});

test('a published canvas names only pictures that were sent', async () => {
  const { computer, page, project } = account;
  const bytes = Buffer.from('picture');
  const sha256 = createHash('sha256').update(bytes).digest('hex');
  const at = `/v1/projects/${project}/design-canvas`;
  // The title contains markup on purpose, to show that the published page escapes it. `shot` names
  // the picture by the hash of its bytes.
  const board = {
    id: 'a',
    title: '<b>Home',
    file: 'a.html',
    kind: 'page',
    x: 0,
    y: 0,
    width: 10,
    height: 10,
    shot: sha256,
  };
  const manifest = {
    version: 1,
    publishedAt: 'now',
    pages: [board],
    annotations: { links: [], notes: [], ink: [] },
  };
  const publish = () => computer(`PUT ${at}`, { manifest, deviceLabel: 'Mac' });
  // The picture has not been sent yet, so publishing is refused. The same manifest passes once the
  // file is there.
  await expect(publish()).rejects.toThrow('400');
  expect(await computer(`POST ${at}/diff`, { sha256: [sha256] })).toEqual({ missing: [sha256] });
  const picture = { path: 'a.png', contentType: 'image/png', dataBase64: bytes.toString('base64') };
  // The hash is checked against the bytes, so a picture cannot be stored under a name that is not
  // its own.
  await expect(computer(`POST ${at}/files`, { ...picture, sha256: '0'.repeat(64) })).rejects.toThrow('400');
  await computer(`POST ${at}/files`, { ...picture, sha256 });
  expect(await (await fetch((await publish()).url)).text()).toContain('&lt;b&gt;Home');
  expect(await computer(`GET ${at}`)).toMatchObject({ deviceLabel: 'Mac', pages: [{ id: 'a' }] });
  // Its owner knows of no such file.
  const files = await page(`GET /projects/${project}/storage/hierarchy`);
  expect(JSON.stringify(files)).not.toContain(sha256);
});
