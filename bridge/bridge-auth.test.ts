import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { BridgeConfig } from '@/common/bridge/bridge-types';
import { BridgeAuth } from './bridge-auth';
import { getDefaultBridgeConfig } from './bridge-config';

interface Call {
  at: string;
  token?: string;
  body: Record<string, unknown>;
}

let calls: Call[];
let answer: { status: number; text: string };
/** What happens between a question and its answer. */
let meanwhile: () => unknown;
let config: BridgeConfig;
let saved: BridgeConfig[];
let auth: BridgeAuth;

const server = createServer(async (request, response) => {
  let text = '';
  for await (const chunk of request) text += chunk;
  calls.push({
    at: `${request.method} ${request.url}`,
    token: request.headers.authorization,
    body: JSON.parse(text),
  });
  if (request.url === '/bridge/login') await meanwhile();
  response.writeHead(request.url === '/bridge/login' ? answer.status : 200).end(answer.text);
});

beforeEach(async () => {
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  vi.spyOn(console, 'log').mockReturnValue();
  calls = [];
  saved = [];
  meanwhile = () => {};
  config = {
    ...getDefaultBridgeConfig(),
    coreApiUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    serverUrl: 'ws://before',
  };
  auth = new BridgeAuth(config, async (next) => saved.push(structuredClone(next)));
});

afterEach(() => new Promise((done) => (server.listening ? server.close(done) : done(undefined))));

const answers = (status: number, body: unknown) => {
  answer = { status, text: typeof body === 'string' ? body : JSON.stringify(body) };
};

test('stores what the cloud answers, in either spelling, and names the device once more', async () => {
  answers(201, {
    token: 'bridge-token',
    ws_url: 'ws://cloud',
    user: { id: 'cloud-user' },
    project: { id: 'cloud-project', project_name: 'Shop' },
    device_id: 'record-1',
  });
  expect(await auth.login('u', 'p', 'access')).toEqual({ success: true });
  expect(saved).toEqual([
    {
      ...config,
      authToken: 'bridge-token',
      serverUrl: 'ws://cloud',
      userId: 'cloud-user',
      projectId: 'cloud-project',
      projectName: 'Shop',
      bridgeDeviceId: 'record-1',
      platform: process.platform,
      enabled: true,
      autoConnect: true,
    },
  ]);
  await vi.waitFor(() => expect(calls).toHaveLength(2));
  expect(calls[0]).toMatchObject({
    at: 'POST /bridge/login',
    token: 'Bearer access',
    body: { userId: 'u', user_id: 'u', deviceId: config.deviceId, device_id: config.deviceId },
  });
  expect(calls[1]).toMatchObject({
    at: 'PATCH /bridge/devices/record-1',
    body: { device_name: config.deviceName, platform: process.platform },
  });
});

test.each([
  ['a refusal, as received', 403, 'No seat\nleft', 'Login failed: 403 No seat\nleft'],
  ['an answer that is no JSON', 200, '<html>', /could not be read/],
  ['an answer without a project', 200, { token: 't', user: { id: 'u' } }, /could not be read/],
  ['an answer without a token', 200, { user: { id: 'u' }, project: { id: 'p' } }, /could not be read/],
])('a failed sign-in stores nothing: %s', async (_name, status, body, error) => {
  answers(status, body);
  const before = structuredClone(config);
  const result = await auth.login('u', 'p', 'access');
  expect(result).toEqual({
    success: false,
    error: typeof error === 'string' ? error : expect.stringMatching(error),
  });
  expect([config, saved]).toEqual([before, []]);
});

test('signing out forgets the sign-in, also when the cloud is away', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  Object.assign(config, { authToken: 'bridge-token', userId: 'u', projectId: 'p', enabled: true });
  await new Promise((done) => server.close(done));
  await auth.logout();
  expect(console.warn).toHaveBeenCalledOnce();
  expect(saved).toHaveLength(1);
  expect(saved[0]).toMatchObject({ enabled: true, autoConnect: false });
  expect(saved[0]).not.toHaveProperty('authToken');
  expect(saved[0]).not.toHaveProperty('projectId');
});

test('who signs out while a sign-in is under way stays signed out, here and in the cloud', async () => {
  answers(200, { token: 'late-token', user: { id: 'u' }, project: { id: 'p' } });
  meanwhile = () => auth.logout();
  expect(await auth.login('u', 'p', 'access')).toMatchObject({ success: false });
  expect(config).not.toHaveProperty('authToken');
  await vi.waitFor(() =>
    expect(calls.map(({ token }) => token)).toEqual(['Bearer access', 'Bearer late-token']),
  );
  // The next one counts again.
  meanwhile = () => {};
  expect(await auth.login('u', 'p', 'access')).toEqual({ success: true });
});
