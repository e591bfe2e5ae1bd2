import { once } from 'node:events';
import { chmodSync, existsSync, mkdirSync, rmSync } from 'node:fs';
import { createServer, type RequestListener, type Server } from 'node:http';
import { connect } from 'node:net';
import { dirname } from 'node:path';
import { devOnlyEnv } from '@/system/dev-only-env';
import { brimletFile } from '@/system/home-paths';

export const LOOPBACK = '127.0.0.1';
const PROBE_TIMEOUT_MS = 1_000;
/** Connections that may wait to be accepted: a full start-up burst of pages and agents fits. */
const BACKLOG = 4_096;

const isPipe = process.platform === 'win32';

/** Where this process listens: a socket of the user, on Windows a pipe of the process. */
export function socketPathFor(): string {
  const chosen = devOnlyEnv('BRIMLET_QUARN_SOCKET');
  if (chosen) return chosen;
  return isPipe ? `\\\\.\\pipe\\brimlet-quarn-${process.pid}` : brimletFile('quarn.sock');
}

/** Listens on the socket or pipe; nothing when it can't be had, which is logged and never fatal. */
export async function listenOnSocket(path: string, answer: RequestListener): Promise<Server | undefined> {
  if (!isPipe && !(await prepareSocketPath(path))) return undefined;
  const server = createServer(answer);
  try {
    server.listen({ path, backlog: BACKLOG });
    await once(server, 'listening');
  } catch (error) {
    console.error('[Brimlet Code] Socket listener unavailable:', error);
    return undefined;
  }
  if (!isPipe) {
    try {
      chmodSync(path, 0o600);
    } catch (error) {
      console.error('[Brimlet Code] Could not chmod socket:', error);
    }
  }
  console.log(`[Brimlet Code] Daemon listening on ${path}`);
  return server;
}

/** The fallback where no socket can be had: this computer only, and every request needs the token. */
export async function listenOnLoopback(answer: RequestListener): Promise<{ server: Server; port: number }> {
  const server = createServer(answer);
  server.on('error', (error) => console.error('[Brimlet Code] Daemon server error:', error));
  server.listen({ port: 0, host: LOOPBACK, backlog: BACKLOG });
  await once(server, 'listening');
  const address = server.address();
  const port = typeof address === 'object' && address ? address.port : 0;
  console.log(`[Brimlet Code] Daemon listening on http://${LOOPBACK}:${port}`);
  return { server, port };
}

/** Makes room for the socket: a crashed run leaves its file behind, a running one keeps it. */
async function prepareSocketPath(path: string): Promise<boolean> {
  try {
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    if (!existsSync(path)) return true;
    if (await socketAlive(path)) {
      console.warn(
        `[Brimlet Code] Another Brimlet is already serving ${path}. ` +
          'Leaving it alone and using the TCP transport for this instance.',
      );
      return false;
    }
    rmSync(path);
    return true;
  } catch (error) {
    console.error('[Brimlet Code] Could not prepare socket path:', error);
    return false;
  }
}

/** Whether a daemon answers at this socket. */
export function socketAlive(path: string): Promise<boolean> {
  return new Promise((done) => {
    const probe = connect(path);
    const finish = (alive: boolean) => {
      probe.destroy();
      done(alive);
    };
    probe.setTimeout(PROBE_TIMEOUT_MS, () => finish(false));
    probe.once('connect', () => finish(true));
    probe.once('error', () => finish(false));
  });
}
