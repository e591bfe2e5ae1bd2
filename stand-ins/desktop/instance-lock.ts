import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { uptime } from 'node:os';
import { join } from 'node:path';

interface Launch {
  argv: string[];
  cwd: string;
}

/** Lets one process at a time use a data folder, and tells it when another tried. */
export class InstanceLock {
  readonly #file: string;
  readonly #address: string;
  #held = false;

  constructor(folder: string) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    this.#file = join(folder, 'instance.lock');
    this.#address =
      process.platform === 'win32'
        ? `\\\\.\\pipe\\${folder.replace(/\W/g, '-')}`
        : join(folder, 'instance.sock');
  }

  get held(): boolean {
    return this.#held;
  }

  take(): boolean {
    if (this.#held) return true;
    for (let attempt = 0; attempt < 2 && !this.#held; attempt++) {
      try {
        writeFileSync(this.#file, String(process.pid), { flag: 'wx', mode: 0o600 });
        this.#held = true;
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
        // After a restart of the computer, its owner's number belongs to somebody else.
        const startedAt = Date.now() - uptime() * 1_000;
        const isOurs = statSync(this.#file).mtimeMs > startedAt;
        if (isOurs && alive(Number(readFileSync(this.#file, 'utf8')))) return false;
        rmSync(this.#file, { force: true }); // Its owner crashed.
      }
    }
    return this.#held;
  }

  release(): void {
    if (!this.#held) return;
    this.#held = false;
    rmSync(this.#file, { force: true });
    if (process.platform !== 'win32') rmSync(this.#address, { force: true });
  }

  listen(onLaunch: (launch: Launch) => void): void {
    if (process.platform !== 'win32') rmSync(this.#address, { force: true });
    const server = createServer((socket) => {
      let text = '';
      socket.setEncoding('utf8').on('data', (part: string) => {
        text += part;
      });
      socket.on('end', () => onLaunch(JSON.parse(text)));
      socket.on('error', () => {});
    });
    server.on('error', () => {}).listen(this.#address);
    server.unref();
  }

  /** Tells the holder that it was launched again. */
  async announce(): Promise<void> {
    const launch: Launch = { argv: process.argv, cwd: process.cwd() };
    await new Promise<void>((done) => {
      const socket = connect(this.#address, () => socket.end(JSON.stringify(launch)));
      socket.on('close', () => done()).on('error', () => done());
    });
  }
}

function alive(pid: number): boolean {
  if (!Number.isInteger(pid) || pid <= 0 || pid === process.pid) return false;
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
