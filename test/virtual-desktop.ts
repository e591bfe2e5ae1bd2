import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import type { Readable } from 'node:stream';
import { killTree } from '@/system/child-registry';

const SERVER = '/usr/bin/Xvfb';

/** Added to the name of a test that needs a desktop and can't have one. */
export const desktopMissing = existsSync(SERVER) ? undefined : `skipped: needs ${SERVER} (package xvfb)`;

/**
 * Starts a desktop that nobody sees, so that a test can move a pointer that is nobody's. A program is on it when it
 * gets `env`.
 */
export async function startVirtualDesktop(width: number, height: number) {
  const size = `${width}x${height}x24`;
  const server = spawn(SERVER, ['-displayfd', '3', '-noreset', '-nolisten', 'tcp', '-screen', '0', size], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    detached: true,
  });
  const display = await new Promise<string>((done, fail) => {
    server.once('exit', () => fail(new Error(`${SERVER} ended before it had a display.`)));
    (server.stdio[3] as Readable).once('data', (number) => done(`:${String(number).trim()}`));
  });
  return { env: { DISPLAY: display, XDG_SESSION_TYPE: 'x11' }, stop: () => killTree(server) };
}
