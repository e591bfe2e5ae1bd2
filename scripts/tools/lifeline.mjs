import { randomUUID } from 'node:crypto';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * A connection that a program holds to whoever started it, and ends in order when it is cut: here, or because this
 * process has gone. Signals can't ask for that on Windows. On Linux the address is none of a file, which could stay
 * behind; its "@" stands for the zero that no variable can hold.
 */
export async function openLifeline() {
  const name = `brimlet-${randomUUID()}`;
  const address =
    { linux: `@${name}`, win32: `\\\\.\\pipe\\${name}` }[process.platform] ?? join(tmpdir(), `${name}.sock`);
  const held = new Set();
  const server = createServer((socket) => held.add(socket.on('error', () => {}).unref()));
  await new Promise((done, fail) => server.once('error', fail).listen(address.replace(/^@/, '\0'), done));
  server.unref();
  const cut = () => {
    server.close();
    for (const socket of held) socket.destroy();
  };
  return { address, cut };
}
