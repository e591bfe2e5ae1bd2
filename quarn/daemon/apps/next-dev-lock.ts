import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '@/common/daemon/json.pure';
import { addressIn } from '@/common/text/web-address.pure';

/**
 * Next serves a folder only once, whatever the port, and says in a lock file where. A second server would start, say that it
 * is ready and end; so the one that runs is looked for first. The file is Next's own: it is only read.
 */
export interface NextDevLock {
  /** 0 when nobody said. */
  pid: number;
  port: number;
  url: string;
}

const nextDevLockPath = (cwd: string) => join(cwd, '.next', 'dev', 'lock');

/** The server that holds the folder right now. */
export function liveNextDevServer(cwd: string): NextDevLock | null {
  try {
    const lock = parseNextDevLock(readFileSync(nextDevLockPath(cwd), 'utf8'));
    return lock && pidAlive(lock.pid) ? lock : null;
  } catch {
    return null;
  }
}

export function parseNextDevLock(raw: string): NextDevLock | null {
  let lock: unknown;
  try {
    lock = JSON.parse(raw);
  } catch {
    return null;
  }
  if (!isRecord(lock)) return null;
  const { pid, port, appUrl } = lock;
  if (typeof pid !== 'number' || !Number.isFinite(pid) || !isPort(port)) return null;
  const isAddress = typeof appUrl === 'string' && /^https?:\/\//.test(appUrl);
  return { pid, port, url: isAddress ? appUrl : `http://localhost:${port}` };
}

const isPort = (port: unknown): port is number => typeof port === 'number' && port > 0 && port < 65_536;

/** Also one of another user, such as a server that the owner started with other rights. */
function pidAlive(pid: number): boolean {
  if (!(pid > 0)) return false;
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

/**
 * The server that Next names when it refuses to start a second one. What it printed before the refusal is about the server
 * that didn't come up.
 */
export function runningElsewhereFrom(output: string): NextDevLock | null {
  const refusal = /another .*dev server is already running[\s\S]*/i.exec(output)?.[0] ?? '';
  const url = addressIn(refusal);
  const port = Number(/:(\d{2,5})(?=\/|$)/.exec(url ?? '')?.[1]);
  if (!url || !isPort(port)) return null;
  return { pid: Number(/PID:\s*(\d+)/i.exec(refusal)?.[1] ?? 0), port, url };
}
