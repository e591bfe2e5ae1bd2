import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { BridgeConfig, BridgeStatus } from '@/common/bridge/bridge-types';
import { Approvals } from '@/quarn/daemon/server/approvals';
import { startCloud } from '@/stand-ins/cloud';
import { sender, signUpComputer } from '@/stand-ins/cloud/test-account';
import { type PageAnswer, type PageChannels, setPageChannels } from '@/system/page-channels';
import { BridgeApprovals } from './bridge-approvals';
import { getDefaultBridgeConfig } from './bridge-config';
import { cleanupBridgeIPC, getBridgeClient, setupBridgeIPC } from './bridge-ipc';
import { CapabilityRouter } from './capabilities/capability-router';
import { showBox } from './capabilities/platform/desktop-services';

vi.mock('./capabilities/platform/desktop-services', () => ({
  showBox: vi.fn(),
}));

/** Plays the pages: calls what is answered and collects what is pushed. */
const answered = new Map<string, PageAnswer<never>>();
const pushed: unknown[][] = [];
const pages: PageChannels = {
  handle: (channel, answer) => {
    answered.set(channel, answer as PageAnswer<never>);
    return () => answered.delete(channel);
  },
  broadcast: (channel, payload) => void pushed.push([channel, payload]),
  sendTo: () => {},
};
const ask = (channel: string, ...args: unknown[]) =>
  (answered.get(channel) as (...all: unknown[]) => unknown)({ pageId: 1, url: '' }, ...args);
const status = () => ask('bridge:getStatus') as BridgeStatus;

const temporary = () => mkdtempSync(join(tmpdir(), 'bridge-journey-'));
let cloud: Awaited<ReturnType<typeof startCloud>>;

beforeAll(async () => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  cloud = await startCloud({ port: 0, dataFolder: temporary(), testing: true });
});

afterAll(async () => {
  await getBridgeClient()?.destroy();
  await cloud.close();
  setPageChannels(undefined);
});

test('a page signs this computer in, the cloud reaches it, and losing the sign-in is told to the page', async () => {
  const defaults = getDefaultBridgeConfig();
  const security = { ...defaults.security, blockedPaths: ['*.old'] };
  let bridge: BridgeConfig = { ...defaults, coreApiUrl: cloud.url, security };
  const configManager = {
    getConfig: () => ({ bridge }),
    updateConfig: async (updates: { bridge: BridgeConfig }) => {
      bridge = updates.bridge;
    },
  };
  const endWorkOfOwner = vi.fn(async () => {});
  setPageChannels(pages);
  setupBridgeIPC(bridge, {
    configManager,
    logPath: join(temporary(), 'log.json'),
    capabilities: new CapabilityRouter({
      shell: { runCommand: async ({ command }) => ({ ran: command }) },
      clipboard: { readText: async () => ({ text: 'copied' }) },
    }),
    approvals: new BridgeApprovals(new Approvals()),
    endWorkOfOwner,
  });
  expect(answered.size).toBe(11);
  // Its owner would take these files for protected.
  expect(await ask('bridge:updateSecurity', { blockedPaths: ['*.csv'] })).toMatchObject({ success: false });
  expect(ask('bridge:getSecurity')).toEqual(security);
  // One from before that was said holds up no other change.
  const slower = { ...security, rateLimitPerMinute: 30 };
  expect(await ask('bridge:updateSecurity', slower)).toEqual({ success: true });
  expect(bridge.security).toEqual(slower);
  expect(ask('bridge:connect')).toEqual({ success: true });
  expect(status()).toMatchObject({ state: 'disconnected', isLoggedIn: false });

  const { user, project, accessToken, page } = await signUpComputer(cloud.url, 'ada@example.com');
  expect(await ask('bridge:login', user, project, accessToken)).toEqual({ success: true });
  await vi.waitFor(() => expect(status().state).toBe('connected'));
  expect(status()).toMatchObject({ isLoggedIn: true, userId: user, projectName: 'My first project' });
  expect(JSON.stringify(status())).not.toContain(bridge.authToken);

  const send = (command: object) => page(`POST /bridge/devices/${bridge.deviceId}/commands`, command);
  expect(await send({ capability: 'system', action: 'getSystemInfo' })).toMatchObject({
    status: 'error',
    error: 'Unknown capability: system.getSystemInfo',
  });
  vi.mocked(showBox).mockResolvedValueOnce(1).mockResolvedValueOnce(0);
  const listing = { capability: 'tool', action: 'runCommand', params: { command: 'ls' } };
  expect(await send(listing)).toMatchObject({ status: 'success', data: { ran: 'ls' } });
  expect(await send(listing)).toMatchObject({ status: 'denied', error: 'User denied the request' });
  expect(ask('bridge:getActivityLog', 5)).toMatchObject([
    { method: 'getSystemInfo', result: 'error' },
    { method: 'runCommand', result: 'success', approvalAction: 'allowed_once' },
    { method: 'runCommand', result: 'denied', approvalAction: 'denied' },
  ]);

  // The owner's switches hold for the operation, whatever it is called by.
  const tools = `/bridge/devices/${bridge.deviceId}/tools`;
  const copied = { capability: 'tool', action: 'readText' };
  expect(await send(copied)).toMatchObject({ data: { text: 'copied' } });
  const { categories } = await page(`GET ${tools}`);
  expect(categories).toMatchObject([{ name: 'Commands' }, { name: 'Clipboard', tools: [{ enabled: true }] }]);
  await page(`PUT ${tools}/clipboard/readClipboardText`, { enabled: false });
  expect((await page(`GET ${tools}`)).categories[1].tools).toMatchObject([{ enabled: false }]);
  await expect(send(copied)).rejects.toThrow('tool_disabled');
  await expect(send({ capability: 'clipboard', action: 'readText' })).rejects.toThrow('tool_disabled');
  vi.mocked(showBox).mockResolvedValueOnce(1);
  expect(await send(listing)).toMatchObject({ status: 'success' });

  // The app signs in again with each project that is opened.
  await ask('bridge:setEnabled', false);
  expect(await ask('bridge:login', user, project, accessToken)).toEqual({ success: true });
  expect(status()).toMatchObject({ state: 'disconnected', enabled: false, isLoggedIn: true });
  await ask('bridge:setEnabled', true);
  ask('bridge:connect');
  await vi.waitFor(() => expect(status().state).toBe('connected'));

  await sender(cloud.url)('POST /__dev/bridge/close', { code: 4001 });
  await vi.waitFor(() => expect(status().isLoggedIn).toBe(false));
  expect(pushed.filter(([channel]) => channel !== 'bridge:activity')).toEqual([
    ['quarn:changed', { kind: 'bridge' }],
    ['bridge:stateChanged', 'connecting'],
    ['bridge:stateChanged', 'connected'],
    ['bridge:stateChanged', 'disconnected'],
    ['bridge:stateChanged', 'connecting'],
    ['bridge:stateChanged', 'connected'],
    ['bridge:stateChanged', 'disconnected'],
    ['bridge:tokenExpired', undefined],
  ]);
  expect(pushed).toContainEqual(['bridge:activity', expect.objectContaining({ method: 'getSystemInfo' })]);
  expect(bridge).not.toHaveProperty('authToken');

  // With another account the computer is theirs: the first one's agents lose it, also what they still wait for.
  expect(await ask('bridge:login', user, project, accessToken)).toEqual({ success: true });
  await vi.waitFor(() => expect(status().state).toBe('connected'));
  const naming = { ...listing, params: { command: 'whoami' } };
  vi.mocked(showBox).mockResolvedValueOnce(2);
  expect(await send(naming)).toMatchObject({ status: 'success' });
  expect(await send(naming)).toMatchObject({ status: 'success' });
  let allow = (_button: number) => {};
  vi.mocked(showBox).mockReturnValueOnce(new Promise((answer) => (allow = answer)));
  const waiting = send(listing);
  await vi.waitFor(() => expect(showBox).toHaveBeenCalledTimes(5));
  const second = await signUpComputer(cloud.url, 'grace@example.com');
  expect(await ask('bridge:login', second.user, second.project, second.accessToken)).toEqual({
    success: true,
  });
  await vi.waitFor(() => expect(status().state).toBe('connected'));
  expect(await waiting).toMatchObject({ status: 'error', error: expect.stringContaining('disconnected') });
  await expect(send(listing)).rejects.toThrow('not connected');
  const read = { capability: 'clipboard', action: 'readText' };
  const sent = second.page(`POST /bridge/devices/${bridge.deviceId}/commands`, read);
  expect(await sent).toMatchObject({ data: { text: 'copied' } });
  allow(2);
  const last = () => (ask('bridge:getActivityLog', 1) as object[])[0];
  await vi.waitFor(() => expect(last()).toMatchObject({ method: 'runCommand', result: 'denied' }));
  // Nor does what the first one has allowed for ever count for the second one's agents.
  vi.mocked(showBox).mockResolvedValue(0);
  for (const command of [naming, listing]) {
    const asked = second.page(`POST /bridge/devices/${bridge.deviceId}/commands`, command);
    expect(await asked).toMatchObject({ error: 'User denied the request' });
  }
  expect(endWorkOfOwner).toHaveBeenCalledOnce();
  // Who has signed out has left agents at work, too.
  await ask('bridge:logout');
  expect(await ask('bridge:login', user, project, accessToken)).toEqual({ success: true });
  expect(endWorkOfOwner).toHaveBeenCalledTimes(2);

  cleanupBridgeIPC();
  expect(answered.size).toBe(0);
});
