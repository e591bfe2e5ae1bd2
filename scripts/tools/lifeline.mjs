import { randomUUID } from 'node:crypto';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * A connection that a program holds to whoever started it, and ends in order when it is cut: here, or because this
 * process has gone. Signals can't ask for that on Windows.
 */
export async function openLifeline() {
  const name = `brimlet-${randomUUID()}`;
  const address = process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : join(tmpdir(), `${name}.sock`);
  let held;
  const server = createServer((socket) => {
    held = socket.on('error', () => {}).unref();
    // Nobody else comes, and the address leaves no file behind, even if this process is killed.
    server.close();
  });
  await new Promise((done, fail) => server.once('error', fail).listen(address, done));
  server.unref();
  const cut = () => {
    server.close();
    held?.destroy();
  };
  return { address, cut };
}
