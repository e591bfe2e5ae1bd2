import { mkdtempSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { startCloud } from '@/stand-ins/cloud';
import type { Fault } from '@/stand-ins/cloud/faults';
import { signUpComputer } from '@/stand-ins/cloud/test-account';
import './lasting';
import { Outbox } from './outbox';
import { UpstreamClient, type UpstreamLike, type UpstreamRequest } from './upstream';

const cloud = await startCloud({ port: 0, dataFolder: mkdtempSync(join(tmpdir(), 'cloud-')), testing: true });
const account = await signUpComputer(cloud.url, 'jane@example.com');
afterAll(() => cloud.close());

let user = 'jane';
let isSignedIn = true;
const upstream = new UpstreamClient({
  getBridgeJwt: () => (isSignedIn ? account.bridgeToken : undefined),
  getUserId: () => user,
  getCoreApiUrl: () => cloud.url,
});

/** An app that has just been started on this computer, until it is killed. */
async function start(onRefused?: (reason: string) => void) {
  let call: UpstreamLike['call'] = (request) => upstream.call(request);
  const outbox = new Outbox(
    { call: (request) => call(request), account: () => upstream.account() },
    onRefused,
  );
  await outbox.open(folder, { isAlone: true });
  const kill = () => {
    call = () => new Promise(() => {});
  };
  const post = (list: string, body: object) =>
    outbox.handOver('write', path, { path: `${path}/${list}`, method: 'POST', body });
  const say = (content: string) => post('messages', { role: 'assistant', sender: 'codex', content });
  const end = (step: string | null, output: string) => {
    const body = { status: 'completed', output: { output } };
    return outbox.handOver('write', path, { path: `${path}/steps/${step}`, method: 'PATCH', body });
  };
  return { outbox, post, say, end, kill };
}

let path: string;
let folder: string;
beforeEach(async () => {
  user = 'jane';
  cloud.faults.remove();
  path = `/conversations/${(await account.page('POST /conversations', {})).id}`;
  folder = mkdtempSync(join(tmpdir(), 'outbox-'));
});
const said = async () =>
  (await account.page(`GET ${path}/messages`)).map(({ content }: { content: string }) => content);

test.each<[string, Omit<Fault, 'id' | 'path'>]>([
  ['is busy', { status: 503 }],
  ['stumbles after it has taken a record', { status: 500, carriesOut: true }],
  ['has had enough', { status: 429 }],
  ['breaks off before it has taken a record', { drop: true }],
  ['breaks off after that', { drop: true, carriesOut: true }],
  ['loses the answer on the way', { status: 502, carriesOut: true }],
])('everything stands there once and in order although the cloud %s', async (_, fault) => {
  const { post, say, end } = await start();
  await say('Same.').taken;
  cloud.faults.add({ ...fault, path: `*${path}*`, times: 2 });
  // With what no database takes.
  const first = say('Sa\0me.\ud83d');
  const step = post('steps', { type: 'command', title: 'Build', status: 'in_progress' });
  // Nobody waits for the cloud, and what isn't there yet can be changed all the same.
  expect(await Promise.all([first.answer, step.answer])).toEqual([undefined, undefined]);
  const ended = end(step.id(), 'built');
  await Promise.all([say('Same.'), say('Last.'), ended].map(({ taken }) => taken));
  expect(await said()).toEqual(['Same.', 'Same.', 'Same.', 'Last.']);
  const { data: steps } = await account.page(`GET ${path}/steps`);
  expect(steps).toMatchObject([{ title: 'Build', status: 'completed' }]);
  expect((await account.page(`GET ${path}/steps/${steps[0].id}`)).output).toEqual({ output: 'built' });
});

test('what the cloud takes slowly is done once, also when nobody can wait for its answer any more and its clock is another', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const rows: object[] = [];
  const cloudNow = () => Date.now() - 3_600_000;
  const arrive = (body: object) =>
    rows.push({ id: 'r', created_at: new Date(cloudNow()).toISOString(), ...body });
  const sent: string[] = [];
  const call = async ({ method = 'GET', body = {}, signal }: UpstreamRequest) => {
    sent.push(method);
    if (method === 'GET') return { ok: true, status: 200, data: [...rows], answeredAt: cloudNow() } as const;
    // It is given up after two minutes, and done all the same a minute later.
    setTimeout(() => arrive(body as object), 180_000);
    await new Promise<void>((done) => setTimeout(done, 120_000));
    expect(signal).toBeDefined();
    return { ok: false, status: 502, errorCode: 'not_connected', errorMessage: 'Too late.' } as const;
  };
  const outbox = new Outbox({ call: call as UpstreamLike['call'], account: () => 'jane' });
  const { taken } = outbox.handOver('write', 'talk', {
    path: '/talk',
    method: 'POST',
    body: { content: 'Once.' },
  });
  await vi.advanceTimersByTimeAsync(240_000);
  expect(await taken).toMatchObject({ ok: true, data: { content: 'Once.' } });
  expect(sent.filter((method) => method === 'POST')).toHaveLength(1);
  expect(rows).toHaveLength(1);
});

test('a cloud that fails at everything gets it once it has recovered, and one that fails at a single record goes on without that', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const recovers = Date.now() + 60_000;
  const call = async ({ method, body }: UpstreamRequest) => {
    const fails = Date.now() < recovers || JSON.stringify(body)?.includes('Bad.');
    if (fails) return { ok: false, status: 500, errorCode: 'internal', errorMessage: 'Stumbled.' } as const;
    return { ok: true, status: 200, data: method === 'POST' ? { id: 'r' } : [] } as const;
  };
  const outbox = new Outbox({ call: call as UpstreamLike['call'], account: () => 'jane' });
  const said = ['First.', 'Bad.', 'Last.'].map((content) =>
    outbox.handOver('write', 'talk', { path: '/talk', method: 'POST', body: { content } }),
  );
  await vi.advanceTimersByTimeAsync(180_000);
  const results = await Promise.all(said.map(({ taken }) => taken));
  expect(results.map(({ ok }) => ok)).toEqual([true, false, true]);
});

test('the next start goes on with what was left, in the name of its owner alone', async () => {
  const first = await start();
  await first.say('Same.').taken;
  await vi.waitFor(() => expect(readdirSync(folder)).toEqual([]));
  cloud.faults.add({ method: 'POST', path: `*${path}/messages`, drop: true, carriesOut: true, times: 1 });
  cloud.faults.add({ path: `*${path}*`, status: 503 });
  for (const text of ['Same.', 'Same.', 'Last.']) first.say(text);
  const step = first.post('steps', { type: 'command', title: 'Build', status: 'in_progress' });
  await first.end(step.id(), 'built').answer;
  await first.outbox.kept();
  const [file = ''] = readdirSync(folder);
  expect(statSync(join(folder, file)).mode & 0o777).toBe(0o600);
  expect(readFileSync(join(folder, file), 'utf8')).toContain('Last.');
  first.kill();

  user = 'joe';
  cloud.faults.remove();
  const { n: before = 0 } = cloud.requests.list().at(-1) ?? {};
  const second = await start();
  expect(await second.outbox.caughtUp()).toBe(true);
  expect(cloud.requests.list({ after: before })).toEqual([]);
  second.kill();

  user = 'jane';
  const third = await start();
  await third.outbox.caughtUp();
  expect(await said()).toEqual(['Same.', 'Same.', 'Same.', 'Last.']);
  expect((await account.page(`GET ${path}/steps`)).data).toMatchObject([{ status: 'completed' }]);
  await third.outbox.kept();
  expect(readdirSync(folder)).toEqual([]);
});

test('what the cloud was still at work on when the app ended isn’t sent again by the next start', async () => {
  const first = await start();
  cloud.faults.add({ method: 'POST', path: `*${path}/messages`, delayMs: 1_500, times: 1 });
  const asked = vi.spyOn(upstream, 'call');
  first.say('Once.');
  await vi.waitFor(() => expect(asked).toHaveBeenCalledWith(expect.objectContaining({ method: 'POST' })));
  first.kill();
  const second = await start();
  await second.say('After.').taken;
  await Promise.all(asked.mock.results.map(({ value }) => value));
  expect(await said()).toEqual(['Once.', 'After.']);
  await second.outbox.kept();
  expect(readdirSync(folder)).toEqual([]);
});

test('what is said while the sign-in has run out follows once it is renewed', async () => {
  const { say } = await start();
  await say('Before.').taken;
  isSignedIn = false;
  const late = say('Meanwhile.');
  expect(await late.answer).toBeUndefined();
  isSignedIn = true;
  await late.taken;
  expect(await said()).toEqual(['Before.', 'Meanwhile.']);
});

test('what waits for somebody who has signed out holds up nobody else', async () => {
  const { say } = await start();
  user = 'joe';
  say('From Joe.');
  user = 'jane';
  await say('From Jane.').taken;
  expect(await said()).toEqual(['From Jane.']);
  user = 'joe';
  await vi.waitFor(async () => expect(await said()).toEqual(['From Jane.', 'From Joe.']));
});

test('what the cloud refuses for good goes where else it belongs, or is told', async () => {
  const refused = vi.fn();
  const { outbox, say } = await start(refused);
  const body = { type: 'command', title: 'Build', status: 'in_progress' };
  const instead = { path: `${path}/steps`, method: 'POST', body };
  const attempt = '/project-subtasks/runs/gone/steps';
  const step = outbox.handOver('write', 'attempt', { path: attempt, method: 'POST', body, instead });
  await step.taken;
  expect((await account.page(`GET ${path}/steps`)).data).toMatchObject([{ id: step.id(), title: 'Build' }]);
  expect(refused).not.toHaveBeenCalled();

  const unknown = outbox.handOver('write', path, {
    path: `${path}/messages`,
    method: 'POST',
    body: { role: 'x' },
  });
  expect(await unknown.answer).toMatchObject({ ok: false, status: 400 });
  expect(refused.mock.calls).toEqual([[expect.stringContaining('"role" must be one of')]]);
  expect(unknown.id()).toBeNull();
  expect(await say('Goes on.').answer).toMatchObject({ ok: true });

  // Whoever deletes a talk while an agent works there misses nothing.
  await account.page(`DELETE ${path}`);
  expect(await say('Too late.').answer).toMatchObject({ ok: false, status: 404 });
  expect(refused).toHaveBeenCalledTimes(1);
});
