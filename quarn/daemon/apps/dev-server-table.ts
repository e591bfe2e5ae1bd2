import { join, sep } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type { DevServer, DevServerEnd } from '@/common/apps/dev-server';
import { stripControlSequences } from '@/common/text/terminal-text.pure';
import { refreshConsoleFeed } from '@/quarn/daemon/server/local-work';
import { announceChange } from '@/system/changes';
import { processAlive } from '@/system/child-registry';
import { portOpen as answers } from '@/system/loopback';
import { isInside } from '@/system/safe-path';
import type { DevProcess } from './dev-process';
import { forget, reapOrphans } from './dev-server-registry';
import { listenerPids } from './port-listeners';

/**
 * The apps that run on this computer. Each server holds much memory, so none is forgotten: one that nobody looks at ends,
 * and only a few run at a time.
 */

export interface DevServerEntry extends Omit<DevServer, 'adopted' | 'tunnel'> {
  tunnel: boolean;
  adopted: boolean;
  /** It is told its port by PORT alone: it ends when it gets an option that it doesn't know. */
  refusesPort?: boolean;
  /** An agent has started it, and not the owner in a terminal. */
  isOfAgent?: boolean;
  /** The command that it was started with. */
  runs?: string;
  /** What tells the settings apart that it was started with. */
  settings?: number;
  /** When somebody last looked at it. */
  lastUsedAt: number;
  /** Absent for a server that was not started here, or that outlived what started it. */
  proc?: DevProcess;
  /** The end of what it printed. */
  output: string;
}

/** A shop, its service, its phone app, and one more. */
const MAX_DEV_SERVERS = 4;
/** Long enough for a meal: a preview that is gone when its owner comes back is the worse mistake. */
const IDLE_STOP_MS = 30 * 60_000;
const IDLE_SWEEP_MS = 60_000;
const PROBE_TIMEOUT_MS = 1_000;
const PROBE_INTERVAL_MS = 200;
/** Many servers begin anew by themselves when their settings change, and are silent for that long. */
const RESTART_MS = 5_000;
const PORT_FREE_MS = 3_000;

const servers = new Map<string, DevServerEntry>();
/** Those that aren't up yet: nobody is told of them, but they can be read and stopped. */
const starting = new Map<string, DevServerEntry>();
const ending = new Map<string, Promise<unknown>>();
/** How servers ended that nobody stopped. One that is among `servers`, too, waits for its code to be put right. */
const ends = new Map<string, End>();

interface End {
  entry: DevServerEntry;
  at: number;
  /** It never came up, and whoever started it knows why. */
  isTold: boolean;
  changed?: true;
}

export const serverAnswers = (port: number) => answers(port, PROBE_TIMEOUT_MS);

// Reading

function publicOf(entry: DevServerEntry): DevServer {
  const {
    tunnel,
    tunnelUrl,
    adopted,
    lanUrl,
    runs: _runs,
    settings: _settings,
    isOfAgent: _isOfAgent,
    refusesPort: _refusesPort,
    lastUsedAt: _used,
    proc: _proc,
    output: _output,
    ...server
  } = entry;
  return {
    ...server,
    ...(lanUrl && { lanUrl }),
    ...(tunnel && { tunnel }),
    ...(tunnelUrl && { tunnelUrl }),
    ...(adopted && { adopted }),
  };
}

/** The app's server if it really answers. Asking keeps it from being stopped as idle. */
export async function getLiveDevServer(webAppId: string): Promise<DevServer | null> {
  const entry = servers.get(webAppId);
  if (!entry) return null;
  entry.lastUsedAt = Date.now();
  if (await stillAnswers(entry)) {
    noteBack(entry);
    return publicOf(entry);
  }
  if (!isRegistered(entry)) return null;
  if (!entry.proc?.isDown?.()) dropDead(entry);
  else if (!ends.has(webAppId)) {
    noteEnd(entry);
    tellOf(entry);
  }
  return null;
}

/** A server that had ended with a change of its code runs again. */
export function noteBack(entry: DevServerEntry): void {
  if (isRegistered(entry) && ends.delete(entry.webAppId)) tellOf(entry);
}

async function stillAnswers({ webAppId, port, proc }: DevServerEntry): Promise<boolean> {
  const until = Date.now() + (proc && !ends.has(webAppId) ? RESTART_MS : 0);
  // What answers once the app's own server has ended is another program that took the port.
  while (!proc?.ended()) {
    if (await serverAnswers(port)) return true;
    if (Date.now() >= until && !proc?.beginsAnew?.()) return false;
    await sleep(PROBE_INTERVAL_MS);
  }
  return false;
}

const runningEntry = (webAppId: string) => (ends.has(webAppId) ? undefined : servers.get(webAppId));

/** What was started, without a look at whether it still answers. */
export function getDevServer(webAppId: string): DevServer | null {
  const entry = runningEntry(webAppId);
  return entry ? publicOf(entry) : null;
}

/** Also one that isn't up yet: it may have begun with settings that have changed since. */
export function getBegunDevServer(webAppId: string): DevServer | null {
  const entry = servers.get(webAppId) ?? starting.get(webAppId);
  return entry ? publicOf(entry) : null;
}

/** Also one that waits for its code to be put right. */
export const registeredEntry = (webAppId: string): DevServerEntry | undefined => servers.get(webAppId);

/** Those that run from a folder around this path. */
export const devServersAt = (path: string): DevServerEntry[] =>
  [...servers.values()].filter(({ cwd }) => isInside(cwd, path));

export const listDevServers = (): DevServer[] =>
  [...servers.keys()].flatMap((webAppId) => getDevServer(webAppId) ?? []);

export const devServerOutput = (webAppId: string): string =>
  (runningEntry(webAppId) ?? starting.get(webAppId))?.output ?? '';

/**
 * What a server said in the end, for whoever reads why it did. Where Node itself was by then doesn't say that, it tells twice
 * which files led to a missing one, and whoever reads it knows the app's folder.
 */
export function lastWords({ output, cwd }: Pick<DevServerEntry, 'output' | 'cwd'>): string {
  const folder = join(cwd, sep);
  return stripControlSequences(output)
    .replace(/^ +at .*\bnode:.*\n?/gm, '')
    .replace(/^ +requireStack: \[[^\]]*\],?\r?\n/gm, '')
    .replaceAll(pathToFileURL(folder).href, '')
    .replaceAll(folder, '')
    .trim();
}

/**
 * How the app's last server ended, if it did so by itself. Its last words can arrive after that. A start that failed is only
 * told of once it is worth another try.
 */
export function lastEnd(webAppId: string): DevServerEnd | null {
  const end = ends.get(webAppId);
  if (!end || (end.isTold && !end.changed)) return null;
  const { entry, isTold: _isTold, ...rest } = end;
  return { ...rest, exitCode: entry.proc?.exitCode() ?? null, said: lastWords(entry) };
}

/** A server that has ended by itself since some moment. */
export function endedSince(webAppId: string, since: number): DevServerEntry | undefined {
  const end = ends.get(webAppId);
  return end && !end.isTold && end.at >= since ? end.entry : undefined;
}

/** Whether an address that somebody printed still answers. Only this computer is asked. */
export async function urlLive(url: string): Promise<boolean> {
  if (!URL.canParse(url)) return false;
  const { protocol, hostname, port } = new URL(url);
  if (protocol !== 'http:' && protocol !== 'https:') return false;
  if (!['localhost', '127.0.0.1', '[::1]'].includes(hostname)) return true;
  return serverAnswers(Number(port) || (protocol === 'https:' ? 443 : 80));
}

// Changing

/** A late answer about a server must not touch the one that took its place. */
export const isRegistered = (entry: DevServerEntry) => servers.get(entry.webAppId) === entry;

export function noteStarting(entry: DevServerEntry): void {
  ends.delete(entry.webAppId);
  starting.set(entry.webAppId, entry);
}

/** False once somebody has stopped it. */
export const isStarting = (entry: DevServerEntry) => starting.get(entry.webAppId) === entry;

/** However the start has ended. */
export function endStarting(entry: DevServerEntry): void {
  if (isStarting(entry)) starting.delete(entry.webAppId);
}

export function register(entry: DevServerEntry): DevServer {
  starting.delete(entry.webAppId);
  ends.delete(entry.webAppId);
  entry.lastUsedAt = Date.now();
  servers.set(entry.webAppId, entry);
  tellOf(entry);
  return publicOf(entry);
}

/** Forgets a server that has ended by itself, and ends what is left of it. Whoever has its port now is left alone. */
export function dropDead(entry: DevServerEntry): void {
  takeOff(entry);
  noteEnd(entry);
  track(entry.webAppId, Promise.all([forget(entry.webAppId), entry.proc?.kill()]));
}

/** Keeps its last words until the next start. */
export function noteEnd(entry: DevServerEntry, isTold = false): void {
  ends.set(entry.webAppId, { entry, at: Date.now(), isTold });
}

/** An app that ended by itself is worth another try once it has changed. One that waits for that tries it itself. */
export function noteChangedSinceEnd(path: string, isChanged = (_entry: DevServerEntry) => true): void {
  for (const end of ends.values()) {
    if (isRegistered(end.entry) || !isInside(end.entry.cwd, path) || !isChanged(end.entry)) continue;
    end.changed = true;
    tellOf(end.entry);
  }
}

/** Ends the app's server, whoever started it. Resolves once its port is free again. */
export async function stopDevServer(webAppId: string): Promise<void> {
  ends.delete(webAppId);
  const entry = servers.get(webAppId) ?? starting.get(webAppId);
  if (entry) {
    takeOff(entry);
    track(webAppId, end(entry));
  }
  await stopped(webAppId);
}

/** Waits for a server that is about to end, or its last moments would be taken for a server that runs. */
export const stopped = async (webAppId: string): Promise<void> => void (await ending.get(webAppId));

/** For quitting. What others started goes on. */
export async function stopAllDevServers(): Promise<void> {
  const all = [...servers.values(), ...starting.values()];
  await Promise.all(all.filter(({ adopted }) => !adopted).map(({ webAppId }) => stopDevServer(webAppId)));
}

/** Makes room for one more: those that were not looked at for longest go. */
export function evictForNewServer(exceptAppId: string): string[] {
  const others = [...starting.keys()].filter((id) => id !== exceptAppId && !servers.has(id));
  const excess = servers.size + others.length + 1 - MAX_DEV_SERVERS;
  if (excess <= 0) return [];
  const candidates = [...servers.values()]
    .filter(({ adopted, webAppId }) => !adopted && webAppId !== exceptAppId)
    .sort((a, b) => a.lastUsedAt - b.lastUsedAt)
    .slice(0, excess);
  return candidates.map(({ webAppId }) => {
    void stopDevServer(webAppId);
    return webAppId;
  });
}

let sweep: NodeJS.Timeout | undefined;

/** Ends servers that nobody has looked at for long. What others started isn't ours to end. */
export function startIdleSweep(clock = Date.now): void {
  if (sweep) return;
  sweep = setInterval(() => {
    for (const { webAppId, adopted, lastUsedAt } of [...servers.values()]) {
      if (!adopted && clock() - lastUsedAt >= IDLE_STOP_MS) void stopDevServer(webAppId);
    }
  }, IDLE_SWEEP_MS).unref();
}

/** Ends what an app that died left running. Before anything is started. */
export const reapOrphanDevServers = () => reapOrphans({ listeners: listenerPids });

function takeOff(entry: DevServerEntry): void {
  if (isRegistered(entry)) servers.delete(entry.webAppId);
  endStarting(entry);
  tellOf(entry);
}

function tellOf({ webAppId }: DevServerEntry): void {
  refreshConsoleFeed();
  announceChange({ kind: 'dev-servers', of: { appId: webAppId } });
}

function track(webAppId: string, work: Promise<unknown>): void {
  const done = work.catch((error) => console.warn('[Brimlet Code] A dev server did not end well:', error));
  ending.set(webAppId, done);
  void done.then(() => {
    if (ending.get(webAppId) === done) ending.delete(webAppId);
  });
}

async function end({ webAppId, port, proc }: DevServerEntry): Promise<void> {
  await forget(webAppId);
  // Asked while it still holds the port: what started a server can be gone long before it.
  const listeners = await listenerPids(port);
  await proc?.kill();
  for (const pid of listeners.filter((pid) => pid !== proc?.pid && processAlive(pid))) {
    try {
      process.kill(pid, 'SIGTERM');
    } catch {
      // Gone meanwhile, or another user's.
    }
  }
  const until = Date.now() + PORT_FREE_MS;
  while (Date.now() < until && (await serverAnswers(port))) await sleep(50);
}
