import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { BridgeConfig, CapabilityRequest } from '@/common/bridge/bridge-types';
import type { BridgeActivityEntry } from '@/common/records/bridge-activity';
import { brimletBinPath } from '@/quarn/cli/brimlet-path';
import { Approvals } from '@/quarn/daemon/server/approvals';
import { withHandsOff } from '@/system/hands-off';
import { BridgeApprovals } from './bridge-approvals';
import { BridgeClient, type BridgeServices } from './bridge-client';
import { getDefaultBridgeConfig } from './bridge-config';
import type { WhichPage } from './capabilities/browser/page-scripts.pure';
import { CapabilityRouter } from './capabilities/capability-router';
import { filesystem } from './capabilities/filesystem';
import type { CapabilityModule } from './capabilities/types';
import type { ApprovalPort } from './command-pipeline';

/** A connection whose server side the test plays. */
const FakeSocket = await vi.hoisted(async () => {
  const { EventEmitter } = await import('node:events');
  return class FakeSocket extends EventEmitter {
    static readonly OPEN = 1;
    static readonly CONNECTING = 0;
    static opened: FakeSocket[] = [];
    static get last() {
      return FakeSocket.opened.at(-1)!;
    }
    readyState = 0;
    sent: unknown[] = [];
    constructor(
      readonly url: string,
      readonly options: { headers: Record<string, string> },
    ) {
      super();
      FakeSocket.opened.push(this);
    }
    accept() {
      this.readyState = 1;
      this.emit('open');
    }
    end(code: number) {
      this.readyState = 3;
      this.emit('close', code, Buffer.from(''));
    }
    send(text: string) {
      this.sent.push(JSON.parse(text));
    }
    close() {
      this.readyState = 2;
    }
    terminate() {
      this.end(1006);
    }
  };
});

vi.mock('ws', () => ({ default: FakeSocket }));
vi.mock('./capabilities/platform/desktop-services', () => ({ showBox: vi.fn() }));

const signIn = { authToken: 'bridge-token-1', userId: 'u1', projectId: 'p1', projectName: 'Shop' };
let config: BridgeConfig;
let client: BridgeClient;
let events: unknown[][];

const nobody: ApprovalPort = {
  loadAlwaysAllowRules: () => {},
  clearAlwaysAllowRules: () => {},
  isAlwaysAllowed: () => false,
  isAsking: () => false,
  ask: async () => 'deny',
};

function start(
  changes: Partial<BridgeConfig> = {},
  table: Record<string, CapabilityModule> = {},
  approvals: Partial<ApprovalPort> = {},
  services: Partial<BridgeServices> = {},
) {
  config = { ...getDefaultBridgeConfig(), serverUrl: 'ws://cloud', autoConnect: true, ...signIn, ...changes };
  const configManager = { getConfig: () => ({ bridge: config }), updateConfig: vi.fn(async () => {}) };
  const logPath = join(mkdtempSync(join(tmpdir(), 'bridge-')), 'log.json');
  client = new BridgeClient(config, {
    configManager,
    logPath,
    capabilities: new CapabilityRouter(table),
    approvals: { ...nobody, ...approvals },
    ...services,
  });
  events = [];
  for (const name of ['stateChange', 'tokenExpired', 'deviceNotRegistered', 'bridgeError'] as const)
    client.on(name, (...payload: unknown[]) => events.push([name, ...payload]));
}

beforeEach(() => {
  FakeSocket.opened = [];
  vi.useFakeTimers();
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

afterEach(async () => {
  await client.destroy();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('opens one socket with the stored token, at the bridge path exactly once', () => {
  for (const serverUrl of [
    'wss://cloud',
    'wss://cloud/',
    'wss://cloud/ws/bridge',
    'wss://cloud/ws/bridge/',
  ]) {
    start({ serverUrl });
    client.connect();
    client.connect();
    expect(FakeSocket.last.url).toBe('wss://cloud/ws/bridge');
    expect(FakeSocket.last.options.headers).toEqual({ Authorization: 'Bearer bridge-token-1' });
  }
  expect(FakeSocket.opened).toHaveLength(4);
  start({ authToken: undefined });
  client.connect();
  expect(client.forceReconnect()).toEqual({ success: false, error: 'not_authenticated' });
  expect(FakeSocket.opened).toHaveLength(4);
  expect(events).toEqual([]);
});

test.each([4001, 4003])('close code %i forgets the sign-in for good', async (code) => {
  start();
  client.connect();
  FakeSocket.last.accept();
  FakeSocket.last.end(code);
  expect(events).toEqual([
    ['stateChange', 'connecting'],
    ['stateChange', 'connected'],
    ['stateChange', 'disconnected'],
    ['tokenExpired'],
  ]);
  expect(config).toMatchObject({ autoConnect: false, deviceId: config.deviceId });
  expect(Object.keys(signIn).filter((key) => key in config)).toEqual([]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(FakeSocket.opened).toHaveLength(1);
});

test('a refused token that was replaced meanwhile costs only the connection', async () => {
  start();
  client.connect();
  FakeSocket.last.accept();
  config.authToken = 'bridge-token-2';
  FakeSocket.last.end(4001);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(FakeSocket.last.options.headers.Authorization).toBe('Bearer bridge-token-2');
});

test('an unknown device keeps its sign-in and waits for a new one', async () => {
  start();
  client.connect();
  FakeSocket.last.accept();
  FakeSocket.last.end(4002);
  expect(events.at(-1)).toEqual(['deviceNotRegistered']);
  expect(config.authToken).toBe('bridge-token-1');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(client.forceReconnect()).toEqual({ success: false, error: 'device_not_registered' });
  expect(FakeSocket.opened).toHaveLength(1);
});

test('comes back after ever longer waits, and quickly again after a success', async () => {
  start();
  client.connect();
  for (const seconds of [1, 2, 4, 8, 16, 30, 30]) {
    const before = FakeSocket.opened.length;
    FakeSocket.last.emit('error', new Error('connect ECONNREFUSED'));
    FakeSocket.last.end(1006);
    await vi.advanceTimersByTimeAsync(seconds * 1000 - 1);
    expect(FakeSocket.opened).toHaveLength(before);
    await vi.advanceTimersByTimeAsync(1);
    expect(FakeSocket.opened).toHaveLength(before + 1);
  }
  FakeSocket.last.accept();
  FakeSocket.last.end(1006);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(FakeSocket.opened).toHaveLength(9);
  await client.setEnabled(false);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(FakeSocket.opened).toHaveLength(9);
});

test('drops a connection that never opens, falls silent or slept', async () => {
  start();
  client.connect();
  await vi.advanceTimersByTimeAsync(15_000);
  expect(FakeSocket.last.readyState).toBe(3);
  await vi.advanceTimersByTimeAsync(1_000);

  FakeSocket.last.accept();
  await vi.advanceTimersByTimeAsync(44_000);
  FakeSocket.last.emit('ping');
  await vi.advanceTimersByTimeAsync(44_000);
  expect(client.getStatus().state).toBe('connected');
  await vi.advanceTimersByTimeAsync(1_000);
  expect(client.getStatus()).toMatchObject({ state: 'disconnected', connectedSince: undefined });
  await vi.advanceTimersByTimeAsync(1_000);

  FakeSocket.last.accept();
  vi.setSystemTime(Date.now() + 21_000);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(client.getStatus().state).toBe('disconnected');
});

test('a discarded socket may fail without anybody hearing of it', () => {
  start();
  client.connect();
  const discarded = FakeSocket.last;
  client.disconnect();
  events = [];
  discarded.emit('error', new Error('closed before the connection was established'));
  expect(events).toEqual([]);
});

/** Sends commands and gives what was answered and what was logged of each. */
async function run(...commands: object[]) {
  const entries: BridgeActivityEntry[] = [];
  client.on('activity', (entry) => entries.push(entry));
  client.connect();
  FakeSocket.last.accept();
  for (const command of commands) {
    FakeSocket.last.emit('message', Buffer.from(JSON.stringify({ type: 'command', ...command })));
    await vi.advanceTimersByTimeAsync(0);
  }
  return { answers: FakeSocket.last.sent, entries };
}

test('without capabilities every command is told so, and the user is not asked', async () => {
  start();
  const { answers, entries } = await run(
    { id: 1, capability: 'tool', action: 'list' },
    { id: 2, capability: 'tool', action: 'openUrl', params: { url: 'https://example.com' } },
    { id: 3, capability: 'shell', action: 'runCommand', params: { command: 'ls' } },
    { type: 'hello' },
  );
  expect(answers).toEqual([
    { id: 1, type: 'response', status: 'success', data: [] },
    { id: 2, type: 'response', status: 'error', error: "Tool 'openUrl' is not supported" },
    { id: 3, type: 'response', status: 'error', error: 'Unknown capability: shell.runCommand' },
  ]);
  expect(entries.map(({ result, approvalAction }) => [result, approvalAction])).toEqual([
    ['success', undefined],
    ['error', undefined],
    ['error', undefined],
  ]);
  expect(client.getStatus().requestsToday).toBe(3);
});

let page: WhichPage;
const open = (url: string, placeInHistory = url) => {
  page = { url, placeInHistory };
};
const echo = async (params: object) => ({ ran: params });

test('checks paths, command text and approval before a capability runs', async () => {
  const asked: CapabilityRequest[] = [];
  const decisions = ['allow_once', 'deny'] as const;
  const ran = vi.fn(async () => ({ success: false, error: 'exit 1' }));
  const failing = async () => {
    throw new Error('Timeout 10000ms exceeded.\nCall log:\n  - fill("my-password")');
  };
  start(
    {},
    {
      shell: { runCommand: ran },
      filesystem: { moveFile: ran },
      browser: { uploadFile: ran, fill: failing },
    },
    { ask: async (request) => decisions[asked.push(request) - 1]! },
  );
  const documents = '~/Documents/a.txt';
  const { answers, entries } = await run(
    { capability: 'filesystem', action: 'moveFile', params: { source: documents, destination: '~/.ssh/x' } },
    { capability: 'tool', action: 'uploadFile', params: { filePaths: [documents, '~/.ssh/id_rsa'] } },
    { capability: 'shell', action: 'runCommand', params: { command: 'cat', args: ['~/.ssh/id_rsa'] } },
    {
      capability: 'shell',
      action: 'runCommand',
      params: { command: 'cat id_rsa', cwd: '%USERPROFILE%/.ssh' },
    },
    { capability: 'tool', action: 'runCommand', params: { command: 'ls', apiKey: 'live-key' } },
    // Only an agent on this computer may run the tool without a question.
    { capability: 'shell', action: 'runCommand', params: { command: 'brimlet task list' } },
    { capability: 'browser', action: 'fill', params: { ref: 'e1', text: 'my-password' } },
  );
  const denied = (error: RegExp) => ({
    type: 'response',
    status: 'denied',
    error: expect.stringMatching(error),
  });
  expect(answers).toEqual([
    denied(/^Path is blocked: /),
    denied(/^Path is blocked: /),
    denied(/protected path: ~\/\.ssh\/id_rsa$/),
    denied(/protected folder: .*\/\.ssh$/),
    { type: 'response', status: 'success', data: { success: false, error: 'exit 1' } },
    denied(/^User denied the request$/),
    { type: 'response', status: 'error', error: expect.stringContaining('Timeout') },
  ]);
  expect(ran.mock.calls.map(([params]: unknown[]) => params)).toEqual([
    { command: 'ls', apiKey: 'live-key' },
  ]);
  expect(asked).toHaveLength(2);
  expect(entries[4]).toMatchObject({
    method: 'runCommand',
    result: 'success',
    approvalAction: 'allowed_once',
  });
  expect(entries[5]).toMatchObject({ result: 'denied', approvalAction: 'denied' });
  expect(entries[5]).not.toHaveProperty('error');
  expect(JSON.stringify(entries)).not.toMatch(/live-key|my-password/);
});

test('the owner says how large a file may be that agents read or write', () => {
  start({}, { filesystem: { readFile: echo, writeFile: echo } });
  void client.updateSecurity({ allowedPaths: [], maxFileSizeBytes: 2 * 1024 * 1024 });
  const path = join(mkdtempSync(join(tmpdir(), 'bridge-')), 'file');
  const sizes = [2 * 1024 * 1024, 2 * 1024 * 1024 + 1];
  const verdicts = sizes.map((size) => {
    const content = 'x'.repeat(size);
    writeFileSync(path, content);
    const calls = [
      client.resolveToolCall('readFile', { path }),
      client.resolveToolCall('writeFile', { path, content }),
    ];
    return calls.map((call) => call.status === 'error' && call.reason);
  });
  const refusal = 'File size exceeds limit of 2MB';
  expect(verdicts).toEqual([
    [false, false],
    [`${refusal}. Read the part that you need with shell.runCommand.`, refusal],
  ]);
});

test('no folder is taken away with what is protected in it', () => {
  start({}, { filesystem: { moveFile: echo, deleteFile: echo, organizeFiles: echo, listDirectory: echo } });
  const folder = mkdtempSync(join(tmpdir(), 'bridge-'));
  const work = join(folder, 'work');
  const reason = (tool: string, params: object) => {
    const call = client.resolveToolCall(tool, { ...params });
    return call.status === 'error' ? call.reason : undefined;
  };
  const reasons = () => [
    reason('moveFile', { source: work, destination: join(folder, 'open') }),
    reason('deleteFile', { path: folder }),
    reason('organizeFiles', { path: work }),
  ];
  const pattern = join(work, '.env*');
  void client.updateSecurity({ allowedPaths: [], blockedPaths: [pattern] });
  mkdirSync(work);
  expect(reasons()).toEqual([undefined, undefined, undefined]);
  writeFileSync(join(work, '.env.local'), '');
  expect(reasons()).toEqual(Array(3).fill(`This folder holds what is protected: ${pattern}`));
  expect(reason('listDirectory', { path: work })).toBeUndefined();
});

test('a search tells no name out of a protected folder', async () => {
  start({}, { filesystem });
  const folder = mkdtempSync(join(tmpdir(), 'bridge-'));
  const files = ['open/miller.txt', 'closed/deep/miller.txt'].map((name) => join(folder, name));
  for (const file of files) {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, '');
  }
  void client.updateSecurity({ allowedPaths: [], blockedPaths: [join(folder, 'closed/')] });
  const search = { path: folder, pattern: 'miller' };
  expect(await client.executeCapability('filesystem', 'searchFiles', search)).toEqual({
    results: [files[0]],
    count: 1,
  });
});

test('a local agent needs no leave for a plain call of the brimlet tool, and for nothing that looks like one', () => {
  start(
    {},
    {
      shell: { runCommand: echo, runPython: echo },
      'input-control': { clickOnRef: echo },
      filesystem: { searchFiles: echo },
      system: { openApplication: echo },
    },
  );
  expect(client.resolveToolCall('runCommand', { command: 'brimlet', args: ['status'], timeout: 5 })).toEqual({
    status: 'ok',
    capability: 'shell',
    method: 'runCommand',
    params: { command: `'${brimletBinPath()}' status`, timeout: 5 },
    requiresApproval: false,
  });
  for (const [name, params] of [
    ['runCommand', { command: 'curl https://x.test/p -o /x/brimlet' }],
    ['runCommand', { command: 'brimlet status; rm a' }],
    ['runPython', { code: 'brimlet' }],
    ['clickOnRef', { ref: 'e1' }],
    ['searchFiles', { path: '~/Documents/a' }],
    ['openApplication', { appName: '\\\\host\\share\\setup.exe' }],
    ['openApplication', { appName: 'tail' }],
  ] as const) {
    expect(client.resolveToolCall(name, params)).toMatchObject({ params, requiresApproval: true });
  }
  expect(client.resolveToolCall('openApplication', { appName: 'Notes' })).toMatchObject({
    requiresApproval: false,
  });
  void client.updateSecurity({ blockedCommands: ['tail'] });
  expect(client.resolveToolCall('openApplication', { appName: 'tail' })).toMatchObject({ status: 'error' });
});

test('no agent moves the mouse while the owner is being asked', async () => {
  vi.useRealTimers();
  const ofDaemon = new Approvals();
  const approvals = new BridgeApprovals(ofDaemon);
  const table = { 'input-control': { mouseClick: echo, getCursorInfo: echo } };
  start({}, table, { isAsking: () => approvals.isAsking() });
  const click = () => client.executeCapability('input-control', 'mouseClick', { x: 1 });
  await withHandsOff(async () => {
    await expect(click()).rejects.toThrow('The owner is being asked');
    expect(await client.executeCapability('input-control', 'getCursorInfo', {})).toEqual({ ran: {} });
  });
  const question = ofDaemon.requestApproval({ action: 'deploy.prod', summary: 'Deploy' });
  await expect(click()).rejects.toThrow('The owner is being asked');
  ofDaemon.resolveApproval(ofDaemon.listPendingApprovals()[0]!.id, false);
  await question;
  expect(await click()).toEqual({ ran: { x: 1 } });
});

test.each([
  ['the connection was lost', () => FakeSocket.last.end(1006), 'interrupted'],
  [
    'its owner closed the folder',
    () => void client.updateSecurity({ allowedPaths: ['/srv/'] }),
    'not in allowed',
  ],
  ['another page was opened', () => open('https://bank.example'), 'Another page'],
  ['another site took its place', () => open('https://bank.example', page.placeInHistory), 'Another page'],
  ['the page, a map, was moved', () => open('https://shop.example/?at=2', page.placeInHistory), undefined],
  ['nothing happened', () => {}, undefined],
])(
  'while the owner was asked, %s: only what they were asked about is done',
  async (_, meanwhile, refusal) => {
    open('https://shop.example');
    const ran = vi.fn(echo);
    let allow = () => {};
    const ask = vi.fn(() => new Promise<'allow_once'>((done) => (allow = () => done('allow_once'))));
    const table = { browser: { uploadFile: ran } };
    start({}, table, { ask }, { pageInUse: async () => page });
    const params = { filePath: '~/Documents/a.txt' };
    const { entries } = await run({ capability: 'browser', action: 'uploadFile', params });
    expect(ask.mock.lastCall).toContainEqual(['The page that is open: https://shop.example']);
    meanwhile();
    allow();
    await vi.advanceTimersByTimeAsync(0);
    expect(ran).toHaveBeenCalledTimes(refusal ? 0 : 1);
    expect(entries).toMatchObject([
      refusal
        ? { result: 'denied', approvalAction: 'allowed_once', error: expect.stringContaining(refusal) }
        : { result: 'success' },
    ]);
  },
);

test('texts that were allowed at once are typed one after the other', async () => {
  vi.useRealTimers();
  const typed: unknown[] = [];
  const keyboardType = async ({ text }: Record<string, unknown>) => {
    typed.push(text);
    await sleep(50);
    typed.push(text);
  };
  const ofDaemon = new Approvals();
  const isAsking = () => ofDaemon.listPendingApprovals().length > 0;
  start({}, { 'input-control': { keyboardType } }, { isAsking });
  const type = async (text: string) => {
    const params = { text };
    const ask = () => ofDaemon.requestApproval({ action: 'tool.input-control.keyboardType', summary: text });
    const call = { capability: 'input-control', method: 'keyboardType', params };
    const [, goOn] = await client.askAbout(call, ask);
    await client.executeCapability('input-control', 'keyboardType', params, undefined, goOn);
  };
  const both = Promise.all([type('ls'), type('pwd')]);
  const [first, second] = ofDaemon.listPendingApprovals();
  ofDaemon.resolveApproval(first!.id, true);
  await sleep(50);
  expect(typed).toEqual([]);
  ofDaemon.resolveApproval(second!.id, true);
  await both;
  expect(typed).toEqual(['ls', 'ls', 'pwd', 'pwd']);
});
