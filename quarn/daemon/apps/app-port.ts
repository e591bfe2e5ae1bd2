import { readFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { isRecord } from '@/common/daemon/json.pure';
import { fnv1a } from '@/common/text/hash.pure';
import { brimletFile } from '@/system/home-paths';
import { writeJsonFile } from '@/system/json-file';
import { freePort, portOpen } from '@/system/loopback';
import { serialQueue } from '@/system/serial-queue';
import { isOthersServer } from './port-listeners';

/**
 * Each app has one local port for good. A page shows an address on this computer as the app only when it has that port: so
 * no stranger's server is taken for it, and what the browser keeps for the address stays the app's own.
 */

/** Clear of what development servers use by themselves, and of what the system hands out. */
const APP_PORT_BASE = 5800;
const APP_PORT_SPAN = 100;

export const preferredAppPort = (webAppId: string): number =>
  APP_PORT_BASE + (fnv1a(webAppId) % APP_PORT_SPAN);

let ports: Map<string, number> | undefined;
// Two apps that ask at one moment would both find the same port free.
const queue = serialQueue();

/** The port the app was given, if it ever needed one. */
export const givenAppPort = (webAppId: string): number | undefined => assigned().get(webAppId);

/** The port the app was given, else the one it would get first. */
export const expectedAppPort = (webAppId: string): number =>
  givenAppPort(webAppId) ?? unpromisedPorts(webAppId)[0] ?? preferredAppPort(webAppId);

/**
 * The port to start the app's server on. Once given, it may be busy with the app's own server; where it is somebody else's by
 * now, the app gets another.
 */
export async function resolveAppPort(webAppId: string): Promise<number> {
  const given = givenAppPort(webAppId);
  if (given !== undefined && !(await isOthersServer(given))) return given;
  return queue('assign', () => assign(webAppId, given));
}

async function assign(webAppId: string, lost?: number): Promise<number> {
  const known = givenAppPort(webAppId);
  if (known !== undefined && known !== lost) return known;
  for (const port of unpromisedPorts(webAppId)) {
    // A Mac and Windows let all addresses be taken together while somebody's server has one of them.
    if ((await portOpen(port)) || !(await canBind(port))) continue;
    assigned().set(webAppId, port);
    // A list that can't be kept is worked out again.
    await writeJsonFile(brimletFile('ports.json'), Object.fromEntries(assigned()), {
      trailingNewline: true,
    }).catch(() => {});
    return port;
  }
  // Not remembered: the system may give it to anybody next time.
  return freePort();
}

/** Those that no other app was given, the likeliest first. */
function unpromisedPorts(webAppId: string): number[] {
  const promised = new Set(assigned().values());
  const preferred = preferredAppPort(webAppId) - APP_PORT_BASE;
  return Array.from(
    { length: APP_PORT_SPAN },
    (_, i) => APP_PORT_BASE + ((preferred + i) % APP_PORT_SPAN),
  ).filter((port) => !promised.has(port));
}

function assigned(): Map<string, number> {
  ports ??= new Map(
    Object.entries(readPorts()).filter((entry): entry is [string, number] => isOurs(entry[1])),
  );
  return ports;
}

function readPorts(): Record<string, unknown> {
  try {
    const kept: unknown = JSON.parse(readFileSync(brimletFile('ports.json'), 'utf8'));
    return isRecord(kept) ? kept : {};
  } catch {
    return {};
  }
}

const isOurs = (port: unknown) =>
  Number.isInteger(port) && Number(port) >= APP_PORT_BASE && Number(port) < APP_PORT_BASE + APP_PORT_SPAN;

/**
 * On every address, as servers that phones reach need it. Where these are taken one by one, that tells no more than this computer's
 * own, and the firewall would ask whether Brimlet may be reached from the network.
 */
const canBind = (port: number) =>
  new Promise<boolean>((done) => {
    const server = createServer();
    const host = process.platform === 'linux' ? '0.0.0.0' : '127.0.0.1';
    server.once('error', () => done(false));
    server.listen({ port, host, exclusive: true }, () => server.close(() => done(true)));
  });
