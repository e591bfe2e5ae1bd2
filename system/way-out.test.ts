import { once } from 'node:events';
import { createServer } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import WebSocket, { WebSocketServer } from 'ws';
import { connectionsOut, socketOut, takeSystemsWayOut } from './way-out';

/** Plays the cloud, which only the proxy can find. */
const cloud = createServer((_request, response) => response.end('cloud'));
const sockets = new WebSocketServer({ server: cloud });
/** What the proxy was asked for. */
const asked: string[] = [];
const proxy = createServer((_request, response) => response.writeHead(400).end());
proxy.on('connect', (request, client) => {
  asked.push(String(request.url));
  const target = connect(portOf(cloud), '127.0.0.1', () => {
    client.write('HTTP/1.1 200 OK\r\n\r\n');
    client.pipe(target).pipe(client);
  });
  target.on('error', () => client.destroy());
  client.on('error', () => target.destroy());
});
const portOf = (server: typeof cloud) => (server.address() as AddressInfo).port;
const rules: Record<string, string> = {};

beforeAll(async () => {
  for (const server of [cloud, proxy]) await once(server.listen(0, '127.0.0.1'), 'listening');
  rules['http://cloud.invalid'] = `SOCKS 10.0.0.1:1; PROXY 127.0.0.1:${portOf(proxy)}; DIRECT`;
  takeSystemsWayOut(async (url) => rules[url] ?? `PROXY 127.0.0.1:${portOf(proxy)}`);
});
beforeEach(() => {
  asked.length = 0;
});
afterAll(() => {
  sockets.close();
  for (const server of [cloud, proxy]) {
    server.close();
    server.closeAllConnections();
  }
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

test.each(ways)('%s takes the proxy that the system names, and none to this computer', async (_way, ask) => {
  expect(await ask('cloud.invalid')).toBe('cloud');
  expect(asked).toEqual([expect.stringMatching(/^cloud\.invalid(:80)?$/)]);
  for (const host of ['127.0.0.1', 'localhost']) expect(await ask(`${host}:${portOf(cloud)}`)).toBe('cloud');
  expect(asked).toHaveLength(1);

  rules['http://nowhere.invalid'] = 'DIRECT';
  await expect(ask('nowhere.invalid')).rejects.toThrow();
  expect(asked).toHaveLength(1);
});
