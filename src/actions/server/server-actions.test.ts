/*
 * Runs the server actions against a stubbed global fetch, so that a test sees both the requests
 * that go out and the results that come back. The session is mocked to hand over fixed headers,
 * and each test that calls an action first sets how fetch answers. One fetch mock serves the whole
 * file and is reset before each test, since several tests count its calls or read their order.
 */
import { NextRequest } from 'next/server';
import { beforeEach, expect, test, vi } from 'vitest';
import { failureInWords } from '@/common/text/error-message.pure';
import { createAiAgentTask } from './ai-agent-tasks';
import { getAuthConfigByToolkitSlug, reauthorizeComposioToolkit } from './composio';
import { cloudRequest, pathSegment } from './core-api';
import { submitGenUIAction } from './genui';
import {
  deleteProjectChannel,
  listProjectChannels,
  postChannelMessage,
  setChannelMessagePinned,
} from './project-channels';
import { runAction } from './run-action';

// Vitest lifts this call above the imports, so the actions load with this session already in
// place.
vi.mock('@/src/auth/session', () => ({
  getCoreApiHeaders: async () => ({ Authorization: 'Bearer token', 'Content-Type': 'application/json' }),
}));
vi.spyOn(console, 'error').mockImplementation(() => {});

const fetch = vi.fn<(url: string, init: RequestInit) => Promise<Response>>();
vi.stubGlobal('fetch', fetch);
const reply = (body: unknown, status = 200) => Response.json(body, { status });
/**
 * The requests so far, in order, as method and path; host and query are left out, so a POST to the
 * waiting agent at wait.test reads "POST /w".
 */
const sent = () => fetch.mock.calls.map(([url, { method }]) => `${method} ${new URL(url).pathname}`);

beforeEach(() => {
  process.env.BRIMLET_CORE_API_SERVICE_BASE_URL = 'http://cloud.test/';
  // A reset drops the answers along with the recorded calls, so a test that sets none can't live
  // on those of the one before.
  fetch.mockReset();
});

test.each([
  [
    () => reply({ message: ['Name is missing', 'So is the key'] }, 400),
    'Name is missing. So is the key',
    400,
  ],
  [() => reply({ message: ' ' }, 500), 'The server refused this (500) without saying why.', 500],
  [() => new Response('<html>', { status: 502 }), 'The server refused this (502) without saying why.', 502],
  [
    () => Promise.reject(Object.assign(new TypeError('fetch failed'), { cause: { code: 'ECONNREFUSED' } })),
    "Couldn't reach the service (ECONNREFUSED).",
    null,
  ],
])('a failure says what the reader can use (%#)', async (answer, error, status) => {
  // Three actions ask in turn and the body of a Response can be read only once, so each call gets
  // a fresh one from answer().
  fetch.mockImplementation(async () => answer());
  await expect(cloudRequest('/x')).rejects.toMatchObject({ message: error, status });
  // cloudRequest throws, whereas this action returns the same failure as a value; a null status
  // means that no answer came at all.
  expect(await listProjectChannels('p')).toEqual({ data: null, error: failureInWords(error), status });
  expect((await createAiAgentTask({})).error?.message).toBe(failureInWords(error));
});

test('a body of form data keeps its own type, and an id can’t leave its place in the path', async () => {
  fetch.mockImplementation(async () => reply({}));
  await cloudRequest('/x', { method: 'POST', body: new FormData() });
  // The session's JSON type has to go: fetch writes the multipart type itself, with the boundary
  // without which the server can't tell the parts of the form.
  expect(fetch.mock.calls[0]![1].headers).toEqual({ Authorization: 'Bearer token' });
  // Encoding alone wouldn't help here: two dots stay as they are and would climb a level in the
  // address, so the id is refused.
  expect(() => pathSegment('..')).toThrow();
  expect(pathSegment('a/../b')).toBe('a%2F..%2Fb');
  expect(await deleteProjectChannel('p', 'c')).toEqual({ data: null, error: null, status: null });
});

test('what is to be deleted and is gone already is gone', async () => {
  fetch.mockImplementation(async () => reply({ message: 'There is no such channel.' }, 404));
  // A 404 fulfils a delete, but the same 404 stays an error for the list and for unpinning below.
  expect(await deleteProjectChannel('p', 'c')).toMatchObject({ error: null });
  expect((await listProjectChannels('p')).error).toBe('There is no such channel.');
  expect((await setChannelMessagePinned('p', 'c', 'm', false)).error).toBe('There is no such channel.');
});

test('a message that waited is posted once, however often its page asks, and anew after a refusal', async () => {
  // The last argument marks the message as one and the same across calls.
  const post = () => postChannelMessage('p', 'c', 'Slice it', [], [], 'waiting-1');
  fetch.mockImplementationOnce(async () => reply({ message: 'Busy' }, 503));
  expect((await post()).error).toBeTruthy();
  fetch.mockImplementation(async () => reply({ id: 'm', content: 'Slice it' }));
  // The second call starts while the first is still under way, so it has to join that request and
  // not only find a finished result.
  const [first, afterReload] = await Promise.all([post(), post()]);
  expect([first.data?.id, afterReload.data?.id, (await post()).data?.id]).toEqual(['m', 'm', 'm']);
  // One request was refused and one went through; the three later calls share the second.
  expect(fetch).toHaveBeenCalledTimes(2);
});

test('an app that can’t be connected is told from a cloud that doesn’t say', async () => {
  fetch.mockImplementation(async () => reply({}, 404));
  // Only null means that there is no such app. A 503 has to throw, or a passing outage would look
  // like an app that can't be connected.
  expect(await getAuthConfigByToolkitSlug('GMAIL')).toBeNull();
  fetch.mockImplementation(async () => reply({}, 503));
  await expect(getAuthConfigByToolkitSlug('GMAIL')).rejects.toMatchObject({ status: 503 });
});

test('an app is connected anew before its old account goes', async () => {
  // The fetch mock reads this at each call, so changing it later lets the new account become
  // active for the second run.
  let status = 'INITIATED';
  fetch.mockImplementation(async (url, { method }) => {
    const { pathname } = new URL(url);
    if (pathname.startsWith('/brimlet-config')) return reply({ value: 'config' });
    if (pathname.endsWith('/config')) return reply({ id: 'config', authScheme: 'API_KEY' });
    if (pathname.endsWith('/initiate')) return reply({ id: 'new' });
    if (pathname.endsWith('/new')) return reply({ id: 'new', status });
    if (method === 'DELETE') return reply({ deleted: true });
    // What is left is the list of accounts, in which the old one is still active.
    return reply({ items: [{ id: 'old', status: 'ACTIVE', toolkit: { slug: 'gmail' } }] });
  });
  const request = { projectId: 'p', toolkit: 'gmail' };
  await reauthorizeComposioToolkit(request);
  // The new account is only initiated, so the old one must stay, or the project would be left with
  // no working connection.
  expect(sent()).not.toContain('DELETE /proxy/composio/connected-accounts/old');
  status = 'ACTIVE';
  await reauthorizeComposioToolkit(request);
  // The delete has to be the very last request, after the new account was seen to be active.
  expect(sent().at(-1)).toBe('DELETE /proxy/composio/connected-accounts/old');
});

test('only a page of this server runs actions, and only exported ones', async () => {
  fetch.mockImplementation(async () => reply([]));
  // The headers of a case are spread last, so they replace the good ones.
  const run = async (name: string, headers: Record<string, string> = {}) => {
    const request = new NextRequest(`http://localhost:3333/api/actions/${name}`, {
      method: 'POST',
      headers: { 'sec-fetch-site': 'same-origin', 'content-type': 'application/json', ...headers },
      body: '["p"]',
    });
    return (await runAction(request, { params: Promise.resolve({ name }) })).status;
  };
  expect(await run('projects.getProject')).toBe(200);
  // Another port of localhost counts as the same site, so "same-site" isn't enough: only
  // "same-origin" passes.
  for (const site of ['', 'same-site', 'cross-site']) {
    expect(await run('projects.getProject', { 'sec-fetch-site': site })).toBe(403);
  }
  // A browser sends text/plain to other origins without asking first, which it doesn't do for
  // JSON.
  expect(await run('projects.getProject', { 'content-type': 'text/plain' })).toBe(403);
  // Names that ordinary objects inherit are no actions, so they get the 404 of an unknown name.
  expect(await run('projects.constructor')).toBe(404);
  expect(await run('__proto__.toString')).toBe(404);
});

test('an answer is recorded first, and only the agent that waits gets its secrets', async () => {
  const bodies: unknown[] = [];
  let status = 200;
  fetch.mockImplementation(async (_, { body }) => {
    bodies.push(JSON.parse(String(body)));
    return reply({ message: 'Already answered', step: { id: 's' } }, status);
  });
  // The fourth argument holds the real answer for the waiting agent, the last one the masked form
  // that is recorded.
  const answer = (token_url: string, public_access_token?: string) =>
    submitGenUIAction('t', 's', 'submit', { key: 'm-22' }, { token_url, public_access_token }, { key: '•' });
  expect(await answer('https://wait.test/w', 'token')).toMatchObject({ success: true });
  // The order counts: the step is recorded in the cloud before anything goes to the agent's
  // address.
  expect(sent()).toEqual(['POST /v1/ai-agent-tasks/t/steps/s/genui-action', 'POST /w']);
  expect(bodies).toMatchObject([{ action_data: { key: '•' } }, { action_data: { key: 'm-22' } }]);

  // Nobody waits there: the answer isn't used up.
  expect(await answer('https://wait.test/w')).toMatchObject({ success: false });
  // Still two: without a token not even the record was sent, so the step can be answered later.
  expect(fetch).toHaveBeenCalledTimes(2);
  // An address of the agent's choice doesn't lead to the services of this computer.
  expect(await answer('http://127.0.0.1:9000/w', 'token')).toMatchObject({ unheard: {} });
  // Only the record was added; nothing went to the local address.
  expect(fetch).toHaveBeenCalledTimes(3);
  status = 409;
  expect(await answer('https://wait.test/w', 'token')).toMatchObject({
    isConflict: true,
    updatedStep: { id: 's' },
  });
  // The record was refused with 409, so the one new call is that attempt and the secret wasn't
  // sent again.
  expect(fetch).toHaveBeenCalledTimes(4);
});
