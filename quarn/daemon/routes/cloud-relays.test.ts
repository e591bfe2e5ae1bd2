import { beforeAll, expect, test, vi } from 'vitest';
import { mayChangeData } from '@/common/apps/project-database.pure';
import { businessLines } from '@/common/daemon/routes/business';
import { type ActiveRun, activeRuns } from '@/quarn/daemon/runs/active-runs';
import { relayed } from '@/quarn/daemon/server/relay';
import { startComputer } from '@/test/computer';
import type { DaemonClient } from '@/test/daemon-client';
import { ROUTES } from '.';
import { connectUrlOf, summarizeResult } from './integrations';

const { cloud, account, daemon } = await startComputer();
const { approvals } = daemon.daemon.parts;
const project = `/v1/projects/${account.project}`;
const steps: Record<string, unknown>[] = [];
const artifacts: object[] = [];
let agent: DaemonClient;

beforeAll(() => {
  const sink = {
    createStep: async (step: Record<string, unknown>) => void steps.push(step),
    createArtifact: async (artifact: object) => void artifacts.push(artifact),
  };
  const run = { projectId: account.project, autonomy: 'auto', sink, cwd: '', startedAt: 0 };
  activeRuns.set('run', run as unknown as ActiveRun);
  agent = daemon.as({ runId: 'run' });
});
// The first database in a new checkout is set up from nothing, which is much work for a small computer.
beforeAll(async () => void (await daemon.get(`${project}/db/tables`)));

type Verb = 'get' | 'post' | 'patch' | 'remove';
const send = (asked: string, body?: unknown, caller: DaemonClient = daemon) => {
  const [method = '', path = ''] = asked.split(' ');
  const verb = ({ GET: 'get', POST: 'post', PATCH: 'patch', DELETE: 'remove' } as Record<string, Verb>)[
    method
  ]!;
  return caller[verb](`${project}/${path}`, body);
};
/** The paths at which the cloud was asked while `work` ran. */
async function reached<T>(work: Promise<T>): Promise<[T, string[]]> {
  const after = cloud.requests.list().at(-1)?.n;
  const answer = await work;
  const calls = cloud.requests.list({ after }).map(({ method, path, query }) => {
    const asked = new URLSearchParams(query as Record<string, string>).toString();
    return `${method} ${path.replace(account.project, ':id')}${asked && `?${asked}`}`;
  });
  return [answer, calls];
}
const decide = async (allow: boolean) => {
  const [question] = await vi.waitFor(() => {
    expect(approvals.listPendingApprovals()).toHaveLength(1);
    return approvals.listPendingApprovals();
  });
  approvals.resolveApproval(question!.id, allow);
  return question!.action;
};

test.each([
  ['GET orders?limit=5', 'GET /quarn/projects/:id/orders?limit=5'],
  ['GET sales/deals', 'GET /quarn/projects/:id/sales/deals'],
  ['GET channels', 'GET /quarn/projects/:id/channels'],
  ['GET channels/slack/operations', 'GET /quarn/projects/:id/channels/slack/operations'],
  ['POST channels/line/verify', 'POST /quarn/projects/:id/channels/line/verify'],
  ['GET logs?lines=3&cwd=x', 'GET /quarn/projects/:id/logs?lines=3'],
  ['GET images/usage', 'GET /quarn/projects/:id/images/usage'],
  ['GET media-understanding/usage', 'GET /quarn/projects/:id/media-understanding/usage'],
  ['GET integrations?toolkit=gmail&x=1', 'GET /quarn/projects/:id/integrations?toolkit=gmail'],
  ['GET integrations/gmail/tools', 'GET /quarn/projects/:id/integrations/gmail/tools'],
  ['GET payments/overview?mode=test&x=1', 'GET /quarn/projects/:id/payments/overview?mode=test'],
  ['GET db/tables', 'GET /quarn/projects/:id/db/tables'],
])('%s reaches the cloud and comes back', async (asked, expected) => {
  const [{ status }, calls] = await reached(send(asked));
  expect([status, calls]).toEqual([200, [expected]]);
});

test('a picture comes along for those who can’t fetch it themselves', async () => {
  const { body } = await send('POST images/generate', { prompt: 'Bread', inline: true });
  expect(body.data).toMatchObject({
    images: [{ publicUrl: expect.stringMatching(/^data:image\/\S+;base64,./) }],
  });
});

test.each([
  ['GET channels/line/credentials', undefined, 'Unknown route'],
  ['GET secrets', undefined, 'Unknown route'],
  ['POST images/generate', { prompt: '  ' }, 'A prompt is required to generate an image.'],
  ['POST video/understand', { source: { type: 'file' }, query: ' ' }, 'A query is required.'],
  ['POST audio/understand', { source: { type: 'file' }, query: 'Who?' }, 'source is required: { type: "url"'],
  ['POST images/understand', { source: { type: 'url' }, query: 'Who?' }, 'source.url is required'],
  ['DELETE db/tables/User', undefined, 'holds the accounts'],
  ['POST db/tables', { name: 'a b', columns: [] }, `can't be named "a b"`],
  ['POST db/tables', { name: 'a', columns: [{ name: 'b', type: 'text; drop' }] }, 'one of these types'],
])('%s is refused before the cloud is asked', async (asked, body, message) => {
  const [answer, calls] = await reached(send(asked, body));
  expect(answer.body.error.message).toContain(message);
  expect(calls).toEqual([]);
});

test('a chat service is connected, used and left; its credential never comes back', async () => {
  const credential = { token: 'xoxb-very-secret' };
  const connected = await send('POST channels/slack/connect', credential);
  expect(connected.body.data).toMatchObject({ provider: 'slack', connected: true });
  expect(JSON.stringify((await send('GET channels/slack')).body)).not.toContain('very-secret');
  expect((await send('DELETE channels/slack')).status).toBe(200);
  expect((await send('GET channels/slack')).body.data.connected).toBe(false);
});

test('what can harm the database waits for the owner, reads do not', async () => {
  const columns = [{ name: 'id', type: 'integer', nullable: false, primary_key: true }];
  expect((await send('POST db/tables', { name: 'visits', columns })).status).toBe(201);
  await send('POST db/tables/visits/record', { data: { id: '7' } });
  expect((await send('POST db/query', { query: 'select id from visits' })).body.data.rows).toEqual([
    { id: 7 },
  ]);

  const held = send('POST db/query', { query: 'delete from visits' });
  expect(await decide(false)).toBe('db.query.destructive');
  expect((await held).status).toBe(423);
  expect((await send('GET db/tables/visits/records')).body.data.total).toBe(1);

  // An agent on its own may change rows, never drop a table.
  expect((await send('POST db/query', { query: 'delete from visits' }, agent)).status).toBe(200);
  const refused = send('POST db/query', { query: 'select 1; drop table visits' }, agent);
  expect(await decide(false)).toBe('db.delete');
  expect((await refused).status).toBe(423);
  const dropped = send('DELETE db/tables/visits', undefined, agent);
  expect(await decide(true)).toBe('db.delete');
  expect((await dropped).status).toBe(200);
});

test('a question names its app or project, and the whole statement', async () => {
  const { id } = (
    await daemon.post('/v1/apps', { projectId: account.project, name: 'Cake shop', type: 'web' })
  ).body.data;
  const asked: unknown[] = [];
  for (const [call, body] of [
    ['POST db/query', { query: 'drop table cakes' }],
    [`GET web-apps/${id}/envs/CRON_SECRET`, undefined],
    ['GET env/CRON_SECRET', undefined],
    [`POST web-apps/${id}/domains`, { domain: 'shop.example.com' }],
  ] as const) {
    const held = send(call, body);
    const [question] = await vi.waitFor(() => {
      expect(approvals.listPendingApprovals()).toHaveLength(1);
      return approvals.listPendingApprovals();
    });
    approvals.resolveApproval(question!.id, false);
    expect((await held).status).toBe(423);
    asked.push([question!.summary, question!.destinationLabel]);
  }
  expect(asked).toEqual([
    ['Run a query that may delete tables of this project\ndrop table cakes', 'My first project'],
    ['Show the value of "CRON_SECRET"', 'Cake shop'],
    ['Show the value of "CRON_SECRET"', 'My first project'],
    ['Use shop.example.com for this app', 'Cake shop'],
  ]);
});

test.each([
  ['SELECT 1; -- all\n /* and */ select 2;', false],
  ['with gone as (delete from a returning *) select * from gone', true],
  ['select * into copy from a', true],
  ['explain analyze update a set b = 1', true],
  ["select E'\\''; drop table a; --'", true],
  ['vacuum', true],
  ['--\rdrop table a', true],
  ['--;/*\nalter table a rename to b --*/ select 1', true],
  ['/* /* */ select 1 */ truncate a', true],
])('%s may change data: %s', (sql, expected) => expect(mayChangeData(sql)).toBe(expected));

test('work in connected apps is told in the conversation, reading about them is not', async () => {
  const refused = await send(
    'POST integrations/GMAIL_SEND_EMAIL/execute',
    { arguments: { to: 'a@b.c' } },
    agent,
  );
  expect(refused.status).toBe(403);
  const connected = await send('POST integrations/connect', { toolkit: 'gmail' }, agent);
  const { oauth_url: link, connection_id: id } = connected.body.data;
  await send('GET integrations/apps', undefined, agent);
  await account.page(`POST /connect/${id}`, { allow: true });
  await send('POST integrations/GMAIL_SEND_EMAIL/execute', { arguments: { to: 'a@b.c' } }, agent);
  await send(`DELETE integrations/${id}`, undefined, agent);

  expect(steps).toMatchObject([
    { status: 'failed', error: refused.body.error.message, input: { tool: 'GMAIL_SEND_EMAIL' } },
    { title: 'Connect Gmail', status: 'completed', input: { toolkit: 'gmail' } },
    { type: 'app_action', status: 'completed', output: { result: expect.any(String) } },
    { title: 'Disconnect an app', refId: id },
  ]);
  expect(steps[0]?.title).toMatch(/send email/i);
  expect(artifacts).toMatchObject([{ kind: 'url', title: 'Finish connecting Gmail', url: link }]);
});

test('finds the link of a consent, and keeps the start of a long result', () => {
  const [first, second] = ['https://a.example', 'HTTP://b.example'];
  expect(connectUrlOf({ url: first, oauth_url: second })).toBe(second);
  expect(connectUrlOf({ url: 'javascript:alert(1)', data: { connectUrl: first } })).toBe(first);
  expect(connectUrlOf([first])).toBeUndefined();
  expect(summarizeResult('x'.repeat(3_000))).toBe(`${'x'.repeat(2_000)}…`);
});

test('payments are turned on by the owner, or by an agent of theirs; real charges only by the owner', async () => {
  const denied = send('POST payments/enable', { country: 'CH' });
  expect(await decide(false)).toBe('payment.enable');
  expect((await denied).status).toBe(423);
  expect((await send('POST payments/enable', { country: 'CH' }, agent)).status).toBe(200);
  expect((await send('POST payments/account-link')).body.data.url).toMatch(/^http/);

  expect((await send('PATCH payments/mode', { environment: 'production', mode: 'test' })).status).toBe(200);
  const live = send('PATCH payments/mode', { environment: 'production', mode: 'live' }, agent);
  expect(await decide(true)).toBe('payment.live');
  expect((await live).body.data.warnings).toEqual(['live_not_ready']);

  // Orders are kept in hundredths, charges in the smallest coin there is.
  const order = { shipping_amount: 125_000, currency: 'jpy', payment_status: 'paid', mode: 'test' };
  await send('POST orders', order);
  const charges = await send('GET payments/resources/payments?mode=test');
  expect(charges.body.data).toMatchObject([{ amount: 1_250, currency: 'jpy' }]);

  const opened = send('POST payments/account', { project_id: 'another' });
  await decide(true);
  expect((await opened).body.data.project_id).toBe(account.project);
});

test('an agent hands keys over where that is asked of it, and tells them nowhere else', async () => {
  const key = `ghp_${'a1B2'.repeat(9)}`;
  const { id } = await account.page('POST /apps', { name: 'Shop', type: 'web', projectId: account.project });
  const { body } = await agent.patch(`/v1/apps/${id}`, { description: `Deploys with ${key}` });
  expect(body.data.description).toBe('Deploys with [redacted]');
  await send('POST env', { webAppId: id, envs: [{ key: 'GITHUB_TOKEN', production_value: key }] }, agent);
  const sent = cloud.requests.list().findLast(({ path }) => path.endsWith('/env'));
  expect(JSON.stringify(sent?.body)).toContain(key);
});

test('the local cloud answers all that is only handed on to it', async () => {
  const handsOn = String(relayed());
  const lines = ROUTES.flatMap((table) => Object.entries(table)).flatMap(([line, { answer }]) =>
    // Of the business's records it keeps those that pages show.
    String(answer) === handsOn && !line.startsWith('*') && !(line in businessLines) ? line : [],
  );
  expect(lines.length).toBeGreaterThan(60);
  const answers = lines.map(async (line) => {
    const [method = '', path = ''] = line
      .replace(/:(\w+)/g, (_, name) => (name === 'projectId' ? account.project : 'x'))
      .split(' ');
    const answer = await daemon.daemon.requestSelf({ method, path: `/v1${path}`, body: {} });
    return answer.status === 501 ? line : [];
  });
  expect((await Promise.all(answers)).flat()).toEqual([]);
});
