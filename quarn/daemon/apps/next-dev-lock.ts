import { existsSync, readFileSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '@/common/daemon/json.pure';
import { addressIn, isLoopbackHost, portOfUrl } from '@/common/text/web-address.pure';
import { isInside } from '@/system/safe-path';
import { folderOfProcess, listenerPids } from './port-listeners';

/**
 * Next serves a folder only once, whatever the port, and says in a lock file where. A second server would start, say that it
 * is ready and end; so the one that runs is looked for first. The file is Next's own: it is only read.
 */
export interface NextDevServer {
  pid: number;
  port: number;
  url: string;
}

/** The server that holds the folder right now. */
export async function liveNextDevServer(cwd: string): Promise<NextDevServer | null> {
  try {
    return await ifRunning(cwd, parseNextDevLock(readFileSync(join(cwd, '.next', 'dev', 'lock'), 'utf8')));
  } catch {
    return null;
  }
}

/** The server that Next names when it refuses to start a second one in a folder. */
export const serverRunningElsewhere = (cwd: string, output: string) =>
  ifRunning(cwd, runningElsewhereFrom(output));

/**
 * A lock outlives its server, is copied along with its folder, and anybody can write one: at its port there may be a program
 * that isn't the app's.
 */
async function ifRunning(cwd: string, server: NextDevServer | null): Promise<NextDevServer | null> {
  if (!server || !(await listenerPids(server.port)).includes(server.pid)) return null;
  const folder = await folderOfProcess(server.pid);
  return !folder || isStartedFor(realpathSync(cwd), folder) ? server : null;
}

/** Next is started in the app's folder, or in that of a project around it. */
const isStartedFor = (app: string, folder: string) =>
  isInside(app, folder) || (isInside(folder, app) && existsSync(join(folder, 'package.json')));

export function parseNextDevLock(raw: string): NextDevServer | null {
  let lock: unknown;
  try {
    lock = JSON.parse(raw);
  } catch {
    return null;
  }
  if (!isRecord(lock)) return null;
  const { pid, port, appUrl } = lock;
  if (typeof pid !== 'number' || typeof port !== 'number' || !(port > 0 && port < 65_536)) return null;
  const url = typeof appUrl === 'string' && portHere(appUrl) === port ? appUrl : `http://localhost:${port}`;
  return { pid, port, url };
}

/** What Next printed before the refusal is about the server that didn't come up. */
export function runningElsewhereFrom(output: string): NextDevServer | null {
  const refusal = /another .*dev server is already running[\s\S]*/i.exec(output)?.[0] ?? '';
  const url = addressIn(refusal);
  const port = url && portHere(url);
  const pid = Number(/PID:\s*(\d+)/i.exec(refusal)?.[1]);
  return url && port && pid ? { pid, port, url } : null;
}

/** The port that an address names, if it is one of this computer. */
function portHere(address: string): number | null {
  if (!URL.canParse(address)) return null;
  const url = new URL(address);
  return /^https?:$/.test(url.protocol) && isLoopbackHost(url.hostname) ? portOfUrl(url) : null;
}
