import { once } from 'node:events';
import { createServer } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import {
  type AddressInfo,
  connect,
  createServer as createSocksServer,
  type LookupFunction,
  type Server,
} from 'node:net';
import type { Duplex } from 'node:stream';
import type { TLSSocket } from 'node:tls';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import WebSocket, { WebSocketServer } from 'ws';
import { connectionsOut, socketOut, takeSystemsWayOut, withWayOut } from './way-out';

/** Plays the cloud, which only a proxy can find. */
const cloud = createServer((_request, response) => response.end('cloud'));
const sockets = new WebSocketServer({ server: cloud });
/** The same for what is encrypted; answers the name that it was called by. */
const secureCloud = createSecureServer(identity(), ({ socket }, response) =>
  response.end((socket as TLSSocket).servername),
);
/** What the proxies were asked for. */
const asked: string[] = [];

const proxy = createServer((_request, response) => response.writeHead(400).end());
proxy.on('connect', (request, client) => {
  const password = request.headers['proxy-authorization'];
  asked.push([request.url, password].filter(Boolean).join(' '));
  if (request.url?.startsWith('locked.') && password !== `Basic ${btoa('ada:p@ss')}`) {
    client.end('HTTP/1.1 407 Who are you?\r\n\r\n');
    return;
  }
  client.write('HTTP/1.1 200 OK\r\n\r\n');
  handThrough(client, request.url?.endsWith(':443') ? secureCloud : cloud);
});

const socksProxy = createSocksServer((client) => {
  client.once('data', () => {
    client.write(Uint8Array.of(5, 0));
    client.once('data', (wish) => {
      asked.push(`${wish.subarray(5, -2)}:${wish.readUInt16BE(wish.length - 2)}`);
      client.write(Uint8Array.of(5, 0, 0, 1, 0, 0, 0, 0, 0, 0));
      handThrough(client, cloud);
    });
  });
});

function handThrough(client: Duplex, server: Server): void {
  const target = connect(portOf(server), '127.0.0.1');
  client.pipe(target).pipe(client);
  target.on('error', () => client.destroy());
  client.on('error', () => target.destroy());
}

const portOf = (server: Server) => (server.address() as AddressInfo).port;
const passwordWanted = vi.fn();
/** What the system says for a host. */
const rules: Record<string, string> = {};
const servers = [cloud, secureCloud, proxy, socksProxy];

beforeAll(async () => {
  for (const server of servers) await once(server.listen(0, '127.0.0.1'), 'listening');
  const [http, socks] = [proxy, socksProxy].map((server) => `127.0.0.1:${portOf(server)}`);
  Object.assign(rules, {
    'cloud.invalid': `PROXY ${http}`,
    'by-socks.invalid': `SOCKS5 ${socks}`,
    // Where the company's can't be reached, what comes after it counts.
    'from-home.invalid': `QUIC ${http}; PROXY 127.0.0.1:9; PROXY ${http}; DIRECT`,
    'locked.invalid': `PROXY ${http}`,
    'nowhere.invalid': 'DIRECT',
  });
  takeSystemsWayOut({
    findProxy: async (url) => rules[new URL(url).hostname] ?? `PROXY ${http}`,
    passwordWanted,
  });
});
beforeEach(() => {
  asked.length = 0;
});
afterAll(() => {
  sockets.close();
  for (const server of servers) server.close();
  for (const server of [cloud, secureCloud, proxy]) server.closeAllConnections();
});

async function helloOf(url: string): Promise<string> {
  const socket = new WebSocket(url, { createConnection: socketOut(url) });
  await once(socket, 'open');
  socket.terminate();
  return 'cloud';
}

const ways: [string, (host: string) => Promise<string>][] = [
  ['the built-in fetch', async (host) => (await fetch(`http://${host}/a`)).text()],
  [
    'connections with settings of their own',
    async (host) => {
      const connections = connectionsOut({ headersTimeout: 0 });
      const { body } = await connections.request({ origin: `http://${host}`, path: '/a', method: 'GET' });
      return body.text();
    },
  ],
  ['a WebSocket', (host) => helloOf(`ws://${host}/ws`)],
];

describe.each(ways)('%s', (_way, ask) => {
  test('takes the proxy that the system names, and none to this computer', async () => {
    for (const host of ['cloud.invalid', 'by-socks.invalid', 'from-home.invalid']) {
      expect(await ask(host)).toBe('cloud');
      expect(asked.splice(0)).toEqual([expect.stringMatching(new RegExp(`^${host}(:80)?$`))]);
    }
    for (const host of ['127.0.0.1', 'localhost', 'shop.localhost'])
      expect(await ask(`${host}:${portOf(cloud)}`)).toBe('cloud');
    await expect(ask('nowhere.invalid')).rejects.toThrow();
    expect(asked).toEqual([]);
  });
});

test('what is encrypted stays so on its way through a proxy', async () => {
  await expect(fetch('https://cloud.invalid/')).rejects.toThrow();
  vi.stubEnv('NODE_TLS_REJECT_UNAUTHORIZED', '0');
  expect(await (await fetch('https://cloud.invalid/')).text()).toBe('cloud.invalid');
  expect(new Set(asked)).toEqual(new Set(['cloud.invalid:443']));
});

test('a proxy gets the password that other programs have for it, and a wrong one only once', async () => {
  const address = `127.0.0.1:${portOf(proxy)}`;
  const [, ask] = ways[0]!;
  vi.stubEnv('HTTPS_PROXY', `http://ada:p%40ss@${address}`);
  expect(await ask('locked.invalid')).toBe('cloud');
  expect(passwordWanted).not.toHaveBeenCalled();

  vi.stubEnv('HTTPS_PROXY', `http://ada:old@${address}`);
  asked.length = 0;
  for (const path of ['locked.invalid:81', 'locked.invalid:82']) await expect(ask(path)).rejects.toThrow();
  expect(passwordWanted).toHaveBeenCalledWith(address);
  expect(asked).toEqual([`locked.invalid:81 Basic ${btoa('ada:old')}`, 'locked.invalid:82']);
});

test('a program that asks no system is told the proxy, unless its owner has', async () => {
  const HTTPS_PROXY = `http://127.0.0.1:${portOf(proxy)}`;
  expect(await withWayOut({ A: '1' })).toMatchObject({
    A: '1',
    HTTPS_PROXY,
    NO_PROXY: expect.stringContaining('localhost'),
  });
  // One that couldn't be reached a moment ago comes last.
  rules['example.com'] = `PROXY 127.0.0.1:9; PROXY 127.0.0.1:${portOf(proxy)}`;
  expect(await withWayOut({})).toMatchObject({ HTTPS_PROXY });
  rules['example.com'] = 'DIRECT; PROXY proxy.invalid:1';
  expect(await withWayOut({})).not.toHaveProperty('HTTPS_PROXY');
  const own = await withWayOut({ all_proxy: 'http://own:1', no_proxy: 'intranet,localhost' });
  expect(own).toMatchObject({ all_proxy: 'http://own:1', NO_PROXY: 'intranet,localhost,127.0.0.1,::1' });
  expect(own).not.toHaveProperty('HTTPS_PROXY');
});

test('what may not be reached is refused by way of a proxy, too', async () => {
  const checked: LookupFunction = (name, _options, done) =>
    name === 'cloud.invalid' ? done(null, '203.0.113.7', 4) : done(new Error('private'), '');
  const connections = connectionsOut({ checked });
  const ask = (host: string) => connections.request({ origin: `http://${host}`, path: '/', method: 'GET' });
  await (await ask('cloud.invalid')).body.dump();
  await expect(ask('intranet.invalid')).rejects.toThrow('private');
  expect(asked).toEqual(['203.0.113.7:80']);
});

/** Nobody vouches for it. */
function identity(): { key: string; cert: string } {
  const key = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQg2bgx+w2vO8JFBoXi
g2n0sd25DBNRESTikcWQzIMvM8uhRANCAAQtEDysS8xDfB6KJ8p7UvRfla3dDmXg
4ShJqJzQgh47TIHeUf8H/1GW2XBY8GpICTysh60wVOlFh7lPARE1LSId
-----END PRIVATE KEY-----`;
  const cert = `-----BEGIN CERTIFICATE-----
MIIBhzCCAS2gAwIBAgIUAQXR4DRFoQirRmALsfgYtkWdCScwCgYIKoZIzj0EAwIw
GDEWMBQGA1UEAwwNY2xvdWQuaW52YWxpZDAgFw0yNzAxMDEwMTQ0NTFaGA8yMTI2
MTIwODAxNDQ1MVowGDEWMBQGA1UEAwwNY2xvdWQuaW52YWxpZDBZMBMGByqGSM49
AgEGCCqGSM49AwEHA0IABC0QPKxLzEN8HoonyntS9F+Vrd0OZeDhKEmonNCCHjtM
gd5R/wf/UZbZcFjwakgJPKyHrTBU6UWHuU8BETUtIh2jUzBRMB0GA1UdDgQWBBTv
qtofUaScccAfq179mXa9+99mWTAfBgNVHSMEGDAWgBTvqtofUaScccAfq179mXa9
+99mWTAPBgNVHRMBAf8EBTADAQH/MAoGCCqGSM49BAMCA0gAMEUCIQD1ZEmtIef0
C6ugTRL90yzCzLpgZZaaVr7B8QeN4AdsjgIgSygV2Pbpa0UqYNkxGOd+UxdmzagJ
QhVnMlFs8Lwvgb4=
-----END CERTIFICATE-----`;
  return { key, cert };
}
