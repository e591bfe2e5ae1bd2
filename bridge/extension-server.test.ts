import { execFile } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { request, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { redact } from '@/quarn/daemon/server/redact.pure';
import { freePort } from '@/system/loopback';
import { ExtensionBrowserProxy } from './extension-browser-proxy';
import { ExtensionBridgeServer } from './extension-server';
import { createTokenEndpoint } from './extension-token-origin';

const ORIGIN = 'chrome-extension://abcdefghijklmnop';
const home = mkdtempSync(join(tmpdir(), 'extension-'));
const allowed = new Set<string>();
let port: number;
let server: ExtensionBridgeServer;
let endpoint: Server;
let tokenPort: number;

beforeEach(async () => {
  vi.stubEnv('HOME', home);
  allowed.clear();
  allowed.add('abcdefghijklmnop');
  port = await freePort();
  server = new ExtensionBridgeServer(port, (id) => allowed.has(id));
  await server.start();
  endpoint = createTokenEndpoint(() => server.getAuthToken());
  await new Promise<void>((done) => endpoint.listen(0, '127.0.0.1', done));
  tokenPort = (endpoint.address() as AddressInfo).port;
});
afterEach(() => {
  server.stop();
  endpoint.close();
  vi.unstubAllEnvs();
  vi.useRealTimers();
  rmSync(home, { recursive: true, force: true });
});

/** Plays the extension's side. */
class Extension {
  readonly socket: WebSocket;
  // biome-ignore lint/suspicious/noExplicitAny: messages of every shape.
  readonly got: any[] = [];
  closed?: [code: number, reason: string];
  refused?: number;

  constructor(origin: string | undefined = ORIGIN) {
    this.socket = new WebSocket(`ws://127.0.0.1:${port}`, { origin });
    this.socket.on('message', (data) => this.got.push(JSON.parse(String(data))));
    this.socket.on('close', (code, reason) => {
      this.closed = [code, String(reason)];
    });
    this.socket.on('unexpected-response', (_, response) => {
      this.refused = response.statusCode;
      response.resume();
    });
    this.socket.on('error', () => {});
  }

  async say(message: object | string): Promise<this> {
    await vi.waitUntil(() => this.socket.readyState === WebSocket.OPEN);
    this.socket.send(typeof message === 'string' ? message : JSON.stringify(message));
    return this;
  }

  hello = (token = server.getAuthToken()) => this.say({ type: 'hello', token, extensionVersion: '1' });

  async connect(): Promise<this> {
    await this.hello();
    await vi.waitUntil(() => this.got.length > 0);
    expect(this.got.shift()).toEqual({ type: 'hello-ack' });
    return this;
  }

  async command() {
    await vi.waitUntil(() => this.got.length > 0);
    return this.got.shift();
  }
}

test('gives nothing to pages, programs without the token and other users', async () => {
  const ask = (path: string, origin?: string, method = 'GET') =>
    new Promise<[number | undefined, string, unknown]>((done) =>
      request({ host: '127.0.0.1', port: tokenPort, path, method, headers: { ...(origin && { origin }) } })
        .on('response', async (response) => {
          const text = (await response.toArray()).join('');
          done([response.statusCode, text, response.headers['access-control-allow-origin']]);
        })
        .end(),
    );
  const token = server.getAuthToken();
  expect(redact(`cat extension-token: ${token}`)).not.toContain(token);
  expect(await ask('/token', ORIGIN)).toEqual([200, token, ORIGIN]);
  expect(await ask('/token', ORIGIN, 'OPTIONS')).toEqual([204, '', ORIGIN]);
  expect(await ask('/token?x=1', ORIGIN)).toEqual([404, 'Not found', undefined]);
  for (const stranger of [undefined, 'null', 'https://example.com', 'http://localhost:3000']) {
    expect(await ask('/token', stranger)).toEqual([403, 'Forbidden', undefined]);
    const page = new Extension(stranger ?? '');
    await vi.waitFor(() => expect(page.refused).toBe(403));
  }
  if (process.getuid?.() === 0) {
    const script = `fetch('http://127.0.0.1:${tokenPort}/token', { headers: { origin: '${ORIGIN}' } }).then((r) => console.log(r.status))`;
    const seen = await new Promise((done) =>
      execFile(process.execPath, ['-e', script], { uid: 65534, cwd: '/' }, (_, stdout) =>
        done(stdout.trim()),
      ),
    );
    expect(seen).toBe('403');
  }

  const file = join(home, '.brimlet/extension-token');
  expect(readFileSync(file, 'utf8')).toBe(token);
  expect(statSync(file).mode & 0o777).toBe(0o600);
  const friend = await new Extension().connect();
  const guess = await new Extension().hello('0'.repeat(36));
  await vi.waitFor(() => expect(guess.closed).toEqual([4001, 'Invalid auth token']));
  const silent = await new Extension().say({ id: 'cmd_1', status: 'ok' });
  await vi.waitFor(() => expect(silent.closed).toEqual([4001, 'Not authenticated']));
  // Neither has cost the one that is there its place.
  expect(friend.closed).toBeUndefined();
  expect(server.isConnected()).toBe(true);
});

test('an extension that its owner hasn’t let in gets no commands', async () => {
  const other = await new Extension('chrome-extension://other').hello();
  await vi.waitFor(() => expect(server.getStatus().waiting).toEqual({ id: 'other', version: '1' }));
  await expect(server.sendCommand('listTabs')).rejects.toThrow('Chrome extension is not connected');
  server.letIn();
  expect(server.isConnected()).toBe(false);
  allowed.add('other');
  server.letIn();
  await vi.waitFor(() => expect(other.got).toEqual([{ type: 'hello-ack' }]));
  const lost = server.sendCommand('listTabs');
  server.disconnect();
  await expect(lost).rejects.toThrow('Extension disconnected');
  await vi.waitFor(() => expect(other.closed).toBeDefined());
});

test('matches answers to commands, also after the extension was reloaded', async () => {
  const first = await new Extension().connect();
  const [tabs, click] = [server.sendCommand('listTabs'), server.sendCommand('click', { ref: 'e1' })];
  click.catch(() => {});
  expect(await first.command()).toEqual({ id: 'cmd_1', action: 'listTabs', params: {} });
  expect(await first.command()).toEqual({ id: 'cmd_2', action: 'click', params: { ref: 'e1' } });
  await first.say('{ no json');
  await first.say({ id: 'cmd_2', status: 'error', data: {} });
  await first.say({ id: 'cmd_1', status: 'ok', data: [1] });
  expect(await tabs).toEqual([1]);
  await expect(click).rejects.toThrow('Extension command failed');

  const lost = server.sendCommand('press');
  lost.catch(() => {});
  const second = await new Extension().connect();
  await expect(lost).rejects.toThrow('Extension reconnected');
  await vi.waitFor(() => expect(first.closed).toEqual([4002, 'Replaced by new connection']));
  const next = server.sendCommand('press');
  expect(await second.command()).toMatchObject({ id: 'cmd_4' });
  server.stop();
  await expect(next).rejects.toThrow('Server stopped');
});

test('sends no more than 120 commands a minute, and waits 30 seconds for each', async () => {
  const extension = await new Extension().connect();
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  const all = Array.from({ length: 120 }, () => server.sendCommand('press').catch(String));
  await expect(server.sendCommand('press')).rejects.toThrow('Rate limit exceeded');
  vi.advanceTimersByTime(30_000);
  expect(new Set(await Promise.all(all))).toEqual(
    new Set(['Error: Command "press" timed out after 30000ms']),
  );
  vi.advanceTimersByTime(30_000);
  server.sendCommand('press').catch(() => {});
  vi.useRealTimers();
  await vi.waitFor(() => expect(extension.got.at(-1)).toMatchObject({ id: 'cmd_121' }));
});

test('chooses a tab by its place, address or title', async () => {
  const tabs = ['Home', 'Mail', 'News'].map((title, id) => ({
    id: id + 7,
    title,
    url: `https://${title}.test`,
  }));
  const sent: [string, unknown][] = [];
  const proxy = new ExtensionBrowserProxy({
    sendCommand: async (action: string, params: unknown) => {
      sent.push([action, params]);
      return { tabs };
    },
  } as unknown as ExtensionBridgeServer);
  await proxy.switchTab({ index: 0, url: 'news' });
  await proxy.switchTab({ index: '', url: 'NEWS' });
  await proxy.closeTab({ title: 'mail' });
  await proxy.switchTab({ tabId: 42 });
  expect(sent.filter(([action]) => action !== 'listTabs')).toEqual([
    ['switchTab', { tabId: 7 }],
    ['switchTab', { tabId: 9 }],
    ['closeTab', { tabId: 8 }],
    ['switchTab', { tabId: 42 }],
  ]);
  sent.length = 0;
  await expect(proxy.switchTab({ index: 5 })).rejects.toThrow('Tab index 5 out of range (0-2)');
  await expect(proxy.switchTab({ url: 'x' })).rejects.toThrow('No tab found matching URL "x"');
  await expect(proxy.switchTab({})).rejects.toThrow('Provide one of: tabId, index, url, or title');
  await expect(proxy.closeTab({ index: 5 })).rejects.toThrow('Tab not found');
  expect(sent).toHaveLength(4);
});
