import { createHash } from 'node:crypto';
import { closeSync, constants, openSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Windows and macOS lock a file as they open it, for which Node.js has no name. */
const EXCLUSIVELY = process.platform === 'win32' ? 0x10000000 : 0x20;

/**
 * Takes what only one process at a time may have; answers nothing while another has it. The system itself takes it back
 * when the process ends, whatever ended it. A child that is given `fd` has it as well, for as long as it runs.
 */
export function takeLock(name) {
  const id = `brimlet-${createHash('sha256').update(name).digest('hex').slice(0, 32)}`;
  if (process.platform === 'linux') {
    // An address that begins like this is no file, which could stay behind. It is taken before `listen` returns.
    const server = createServer()
      .on('error', () => {})
      .listen(`\0${id}`);
    if (!server.listening) return undefined;
    server.unref();
    return { fd: server._handle.fd, release: () => void server.close() };
  }
  try {
    const { O_CREAT, O_RDWR, O_NONBLOCK = 0 } = constants;
    const fd = openSync(join(tmpdir(), `${id}.lock`), O_CREAT | O_RDWR | O_NONBLOCK | EXCLUSIVELY, 0o600);
    return { fd, release: () => closeSync(fd) };
  } catch (error) {
    if (error.code === 'EAGAIN' || error.code === 'EBUSY') return undefined;
    throw error;
  }
}
