import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Where the browser writes down, inside its folder, how a debugger finds it. */
export const DEBUGGER_PORT = 'DevToolsActivePort';

/** What a browser leaves in its profile for as long as it runs. The lock names the computer and the process. */
const LOCK = 'SingletonLock';
const HELD_BY = [LOCK, 'SingletonSocket', 'SingletonCookie'];

/** An orderly end puts cookies and page storage on the disk. */
const PATIENCE_MS = 2_000;

/**
 * Makes the profile ready for a browser of its own: one that finds another one in it hands over to that and ends. Only
 * for whoever holds the lock of the application's data folder.
 */
export function prepareProfile(folder: string): void {
  endHolder(folder);
  // Left by the last run, whose port is closed.
  rmSync(join(folder, DEBUGGER_PORT), { force: true });
  const notes = join(folder, 'Default');
  mkdirSync(notes, { recursive: true, mode: 0o700 });
  const preferences = join(notes, 'Preferences');
  if (existsSync(preferences)) return;
  // An app's window offers to keep no passwords and to fill no forms. The browser adds to the file what else it notes.
  const autofill = { profile_enabled: false, credit_card_enabled: false };
  writeFileSync(preferences, JSON.stringify({ credentials_enable_service: false, autofill }), {
    mode: 0o600,
  });
}

/** Ends the browser that an earlier run has left in the profile, and takes away the traces of one that crashed. */
function endHolder(folder: string): void {
  const holder = holderOf(folder);
  if (holder) {
    signal(holder, 'SIGTERM');
    const until = Date.now() + PATIENCE_MS;
    // Nothing could go on before: the browser is the first that the app starts.
    while (holderOf(folder) === holder && Date.now() < until) Atomics.wait(PAUSE, 0, 0, 20);
    if (holderOf(folder) === holder) signal(holder, 'SIGKILL');
  }
  for (const name of HELD_BY) rmSync(join(folder, name), { force: true });
}

const PAUSE = new Int32Array(new SharedArrayBuffer(4));

function signal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(pid, name);
  } catch {
    // It has ended meanwhile.
  }
}

/** The process number in the lock of a browser that crashed can belong to any other program by now. */
function holderOf(folder: string): number | undefined {
  try {
    const holder = Number(readlinkSync(join(folder, LOCK)).split('-').at(-1));
    return holder > 0 && commandOf(holder).includes(`--user-data-dir=${folder} `) ? holder : undefined;
  } catch {
    return undefined;
  }
}

function commandOf(pid: number): string {
  if (process.platform === 'linux') return readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ');
  return `${execFileSync('ps', ['-wwo', 'command=', '-p', String(pid)], { encoding: 'utf8' }).trim()} `;
}
