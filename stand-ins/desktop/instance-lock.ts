/*
 * Gives one process the hold on a data folder and carries the arguments of later launches to it.
 * `take` tells whether this process is the holder; `listen` is the holder's side and `announce`
 * the side of a process that was refused. They meet at an address derived from the folder, where a
 * launch travels as JSON.
 */
import { accessSync, constants, mkdirSync, realpathSync, rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { takeLock } from '@/stand-ins/process-lock.mjs';

interface Launch {
  argv: string[];
  cwd: string;
}

/** Lets one process at a time use a data folder, and tells it when another tried. */
export class InstanceLock {
  readonly #folder: string;
  readonly #address: string;
  #lock: ReturnType<typeof takeLock>;

  constructor(folder: string) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    accessSync(folder, constants.W_OK);
    // The real path, so that two routes to one folder through links name the same lock.
    this.#folder = realpathSync(folder);
    this.#address =
      process.platform === 'win32'
        ? `\\\\.\\pipe\\${folder.replace(/\W/g, '-')}`
        : join(folder, 'instance.sock');
  }

  get held(): boolean {
    return this.#lock !== undefined;
  }

  take(): boolean {
    this.#lock ??= takeLock(`the data folder ${this.#folder}`);
    return this.held;
  }

  release(): void {
    if (!this.#lock) return;
    // Goes before the lock does: afterwards the file could already be the next holder's.
    if (process.platform !== 'win32') rmSync(this.#address, { force: true });
    this.#lock.release();
    this.#lock = undefined;
  }

  listen(onLaunch: (launch: Launch) => void): void {
    // A socket file left behind by a crash would keep the server from binding.
    if (process.platform !== 'win32') rmSync(this.#address, { force: true });
    const server = createServer((socket) => {
      let text = '';
      socket.setEncoding('utf8').on('data', (part: string) => {
        text += part;
      });
      // One connection carries one launch, which is complete only when its sender ends.
      socket.on('end', () => onLaunch(JSON.parse(text)));
      socket.on('error', () => {});
    });
    server.on('error', () => {}).listen(this.#address);
    // Listening alone must not keep the process alive.
    server.unref();
  }

  /** Tells the holder that it was launched again. */
  async announce(): Promise<void> {
    const launch: Launch = { argv: process.argv, cwd: process.cwd() };
    // Settles on an error too, so a holder that can't be reached doesn't make this reject.
    await new Promise<void>((done) => {
      const socket = connect(this.#address, () => socket.end(JSON.stringify(launch)));
      socket.on('close', () => done()).on('error', () => done());
    });
  }
}
