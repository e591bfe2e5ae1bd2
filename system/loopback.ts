import { type LookupAddress, type LookupOptions, lookup } from 'node:dns';
import { connect, createServer, isIP } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';

const FAMILIES = ['127.0.0.1', '::1'];

type Found = (error: null, address: string | LookupAddress[], family?: number) => void;

/**
 * Browsers find "localhost" and every name under it on this computer, on whichever family the server took. The system may
 * ask the network for them, and often knows one family alone.
 */
export const lookupHere: typeof lookup = ((host: string, options: LookupOptions, done: Found) => {
  if (!/(^|\.)localhost$/i.test(host)) return lookup(host, options, done as never);
  const found = FAMILIES.map((address) => ({ address, family: isIP(address) })).filter(
    ({ family }) => !options.family || options.family === family,
  );
  if (options.all) done(null, found);
  else done(null, found[0]!.address, found[0]!.family);
}) as never;

function accepts(host: string, port: number, timeoutMs: number): Promise<boolean> {
  return new Promise((done) => {
    const socket = connect({ host, port });
    const finish = (open: boolean) => {
      socket.destroy();
      done(open);
    };
    socket.setTimeout(timeoutMs, () => finish(false));
    socket.once('connect', () => finish(true));
    socket.once('error', () => finish(false));
  });
}

/** Whether something on this computer answers at the port, on either loopback family. */
export async function portOpen(port: number, timeoutMs = 500): Promise<boolean> {
  const answers = await Promise.all(FAMILIES.map((host) => accepts(host, port, timeoutMs)));
  return answers.includes(true);
}

/** Waits until the port answers; false when it didn't in time or the wait was given up. */
export async function waitForPort(port: number, timeoutMs: number, signal?: AbortSignal): Promise<boolean> {
  const until = Date.now() + timeoutMs;
  while (!signal?.aborted) {
    if (await portOpen(port)) return true;
    if (Date.now() >= until) return false;
    await sleep(100);
  }
  return false;
}

/** A port nobody uses right now. */
export function freePort(): Promise<number> {
  return new Promise((done, fail) => {
    const server = createServer();
    server.once('error', fail);
    server.listen(0, '127.0.0.1', () => {
      const address = server.address();
      server.close(() => done(typeof address === 'object' && address ? address.port : 0));
    });
  });
}
