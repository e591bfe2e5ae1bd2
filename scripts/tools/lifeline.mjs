import { randomUUID } from 'node:crypto';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * A connection that the app holds to whoever started it, and quits in order when it ends: cut here, or because this
 * process has gone. Signals can't ask for that on Windows.
 */
export async function openLifeline() {
  const name = `brimlet-${randomUUID()}`;
  const address = process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : join(tmpdir(), `${name}.sock`);
  const held = new Set();
  const server = createServer((socket) => held.add(socket.on('error', () => {})));
  await new Promise((done, fail) => server.once('error', fail).listen(address, done));
  server.unref();
  const cut = () => {
    server.close();
    for (const socket of held) socket.destroy();
  };
  return { address, cut };
}
