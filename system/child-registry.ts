import type { ChildProcess } from 'node:child_process';
import { spawn } from 'node:child_process';
import { setTimeout as sleep } from 'node:timers/promises';

/**
 * Every process the app starts stands here from its start until its whole group has ended,
 * so that quitting leaves nothing behind.
 */
const children = new Set<ChildProcess>();

/** How a child is asked to end: an interactive shell ignores SIGTERM and would go on with its next command. */
export type EndSignal = 'SIGTERM' | 'SIGHUP';
const endSignals = new WeakMap<ChildProcess, EndSignal>();

/** Registers a child. `system/run-process` does it for all it starts. */
export function trackChild<C extends ChildProcess>(child: C, endSignal: EndSignal = 'SIGTERM'): C {
  if (child.pid === undefined) return child;
  children.add(child);
  endSignals.set(child, endSignal);
  child.once('close', () => {
    if (!groupAlive(child)) children.delete(child);
  });
  return child;
}

/** Whether a process of this user has that number: one that was used again for somebody else's doesn't count. */
export function processAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

/** Whether the child or anything it started (in its own process group) still runs. */
export function groupAlive(child: ChildProcess): boolean {
  if (child.pid === undefined) return false;
  if (process.platform === 'win32') return child.exitCode === null && child.signalCode === null;
  try {
    process.kill(-child.pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

/**
 * Ends a child with all it started: asked first, forced after `graceMs`.
 * Resolves once nothing of it is left.
 */
export async function killTree(child: ChildProcess, graceMs = 3_000): Promise<void> {
  if (child.pid === undefined) return;
  signalTree(child, endSignals.get(child) ?? 'SIGTERM');
  const until = Date.now() + graceMs;
  while (groupAlive(child) && Date.now() < until) await sleep(25);
  if (groupAlive(child)) {
    signalTree(child, 'SIGKILL');
    for (let i = 0; groupAlive(child) && i < 80; i++) await sleep(25);
  }
  children.delete(child);
}

/** Signals the whole tree without waiting. */
function signalTree(child: ChildProcess, signal: EndSignal | 'SIGKILL'): void {
  if (child.pid === undefined) return;
  if (process.platform === 'win32') {
    // Of one that has ended, another program may have the number by now.
    if (!groupAlive(child)) return;
    // Windows has no gentle signal for console programs; the tree is ended at once.
    spawn('taskkill', ['/pid', String(child.pid), '/T', '/F'], { windowsHide: true, stdio: 'ignore' }).on(
      'error',
      () => child.kill(),
    );
    return;
  }
  try {
    process.kill(-child.pid, signal);
  } catch {
    child.kill(signal);
  }
}

let stopping = false;
/** The app is being quit: what ends now didn't fail. */
export const isStoppingAll = (): boolean => stopping;

export async function stopAllChildren(graceMs = 3_000): Promise<void> {
  stopping = true;
  await Promise.all([...children].map((child) => killTree(child, graceMs)));
}
