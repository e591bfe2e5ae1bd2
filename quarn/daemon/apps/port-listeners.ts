import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { setImmediate } from 'node:timers/promises';
import { portOpen } from '@/system/loopback';
import { runProcess } from '@/system/run-process';
import { isInside } from '@/system/safe-path';

const PROBE_TIMEOUT_MS = 5_000;

/**
 * The processes that hold a port of this computer, never this one. None also when nobody could tell: whoever asks takes that
 * for "not found", not for "free".
 */
export async function listenerPids(port: number): Promise<number[]> {
  const read = { win32: fromNetstat, linux: fromProc }[process.platform as string] ?? fromLsof;
  const pids = await read(port);
  return [...new Set(pids)].filter((pid) => Number.isInteger(pid) && pid > 0 && pid !== process.pid);
}

async function fromLsof(port: number): Promise<number[]> {
  const args = ['-ti', `tcp:${port}`, '-sTCP:LISTEN'];
  const { stdout } = await runProcess('lsof', args, { timeoutMs: PROBE_TIMEOUT_MS });
  return stdout.split(/\s+/).map(Number);
}

const fromNetstat = async (port: number) =>
  listenersIn((await runProcess('netstat', ['-ano'], { timeoutMs: PROBE_TIMEOUT_MS })).stdout, port);

/** Who listens is connected to nobody, whose port is 0. The word for it is one of the system's language. */
export const listenersIn = (netstat: string, port: number): number[] =>
  [...netstat.matchAll(/^\s*TCP\s+\S+:(\d+)\s+\S+:0\s.*?(\d+)\s*$/gm)]
    .filter(([, local]) => Number(local) === port)
    .map(([, , pid]) => Number(pid));

/** Linux says it in its own tables. There `lsof` is often missing, and passes over programs named like Next's server. */
async function fromProc(port: number): Promise<number[]> {
  const sockets = new Set(listeningAt(port).map(({ inode }) => `socket:[${inode}]`));
  const found: number[] = [];
  if (sockets.size === 0) return found;
  const holds = (fd: string) => sockets.has(attempt(() => readlinkSync(fd), ''));
  for (const pid of readdirSync('/proc').filter((name) => /^\d+$/.test(name))) {
    const files = `/proc/${pid}/fd`;
    if (attempt(() => readdirSync(files), []).some((fd) => holds(`${files}/${fd}`))) found.push(Number(pid));
    // There can be thousands, and nobody else waits for them.
    await setImmediate();
  }
  return found;
}

function listeningAt(port: number): { user: number; inode?: string }[] {
  const LISTENING = '0A';
  const local = `:${port.toString(16).toUpperCase().padStart(4, '0')}`;
  return ['/proc/net/tcp', '/proc/net/tcp6']
    .flatMap((table) => attempt(() => readFileSync(table, 'utf8').split('\n'), []))
    .map((line) => line.trim().split(/\s+/))
    .filter(([, address, , state]) => address?.endsWith(local) && state === LISTENING)
    .map((fields) => ({ user: Number(fields[7]), inode: fields[9] }));
}

/**
 * Whether somebody else's server has the port: another user's of this computer, or one that runs with another home folder. All
 * of them share the ports, and each Brimlet gives them out for itself. Windows doesn't say.
 */
export async function isOthersServer(port: number): Promise<boolean> {
  if (process.platform === 'linux') {
    const own = process.getuid?.();
    // The system holds ports for containers, whoever started them.
    if (listeningAt(port).some(({ user }) => user !== own && user !== 0)) return true;
    return (await listenerPids(port)).some(isOfAnotherHome);
  }
  if (process.platform !== 'darwin') return false;
  // There it names the programs of its own user alone.
  const args = ['-nP', '-t', `-iTCP:${port}`, '-sTCP:LISTEN'];
  const { stdout, error, timedOut } = await runProcess('lsof', args, { timeoutMs: PROBE_TIMEOUT_MS });
  return !error && !timedOut && stdout.trim() === '' && (await portOpen(port));
}

/** An agent may well give the server that it starts a home folder of its own. It still works in this one. */
const isOfAnotherHome = (pid: number): boolean =>
  (homeOf(pid) ?? homedir()) !== homedir() &&
  !isInside(
    homedir(),
    attempt(() => readlinkSync(`/proc/${pid}/cwd`), '/'),
  );

const homeOf = (pid: number): string | undefined =>
  /(?:^|\0)HOME=([^\0]+)/.exec(attempt(() => readFileSync(`/proc/${pid}/environ`, 'utf8'), ''))?.[1];

/** The folder that a process works in. Windows doesn't tell. */
export async function folderOfProcess(pid: number): Promise<string | undefined> {
  if (process.platform === 'win32') return undefined;
  if (process.platform === 'linux') return attempt(() => readlinkSync(`/proc/${pid}/cwd`), undefined);
  const args = ['-a', '-p', String(pid), '-d', 'cwd', '-Fn'];
  const { stdout } = await runProcess('lsof', args, { timeoutMs: PROBE_TIMEOUT_MS });
  return /^n(.+)/m.exec(stdout)?.[1];
}

function attempt<T>(read: () => T, otherwise: T): T {
  try {
    return read();
  } catch {
    return otherwise;
  }
}
