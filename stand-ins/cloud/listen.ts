import { once } from 'node:events';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';

export async function listenOn(server: Server, host: string, port: number): Promise<number> {
  server.listen({ host, port });
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code;

/**
 * Listens on both loopback addresses of one port, because callers write both `localhost` and `127.0.0.1`.
 * Port 0 takes a free one. A computer without IPv6 is served on the first address alone.
 */
export async function listenLocally(
  make: () => Server,
  port: number,
): Promise<{ port: number; servers: Server[] }> {
  const first = make();
  let taken: number;
  try {
    taken = await listenOn(first, '127.0.0.1', port);
  } catch (error) {
    throw codeOf(error) === 'EADDRINUSE' ? portTaken(port) : error;
  }
  const second = make();
  try {
    await listenOn(second, '::1', taken);
    return { port: taken, servers: [first, second] };
  } catch (error) {
    if (codeOf(error) !== 'EADDRINUSE') return { port: taken, servers: [first] };
    await new Promise((done) => first.close(done));
    if (port === 0) return listenLocally(make, 0);
    throw portTaken(port);
  }
}

const portTaken = (port: number) =>
  new Error(`Port ${port} is already in use. Stop the program that uses it, or choose another port.`);
