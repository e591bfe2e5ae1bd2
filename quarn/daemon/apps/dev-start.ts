import { existsSync } from 'node:fs';
import { isAbsolute, join, normalize, sep } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { DevServer } from '@/common/apps/dev-server';
import { MADE_IN_APPS } from '@/common/files/made-folders.pure';
import { commandWords } from '@/common/steps/shell-words.pure';
import { djb2 } from '@/common/text/hash.pure';
import { stripControlSequences } from '@/common/text/terminal-text.pure';
import { askLoginShell, ensureLoginShellPath } from '@/quarn/cli/agent-path';
import { isOfAgent } from '@/system/leftovers';
import { notDownloaded } from '@/system/npx';
import { serialQueue } from '@/system/serial-queue';
import { givenAppPort, resolveAppPort } from './app-port';
import { hasAppSource } from './app-source';
import {
  ensureDependencies,
  lackedNetwork,
  missingProgram,
  type Runtime,
  scriptBinary,
} from './dev-installs';
import { type DevProcess, lanAddress, spawnDevProcess } from './dev-process';
import { type DevServerPlan, planFor, refreshesPages } from './dev-server-plan';
import { remember } from './dev-server-registry';
import {
  type DevServerEntry,
  devServersAt,
  dropDead,
  endedSince,
  endStarting,
  evictForNewServer,
  getBegunDevServer,
  getLiveDevServer,
  isRegistered,
  isStarting,
  lastWords,
  listDevServers,
  noteBack,
  noteChangedSinceEnd,
  noteEnd,
  noteStarting,
  register,
  registeredEntry,
  serverAnswers,
  stopDevServer,
  stopped,
} from './dev-server-table';
import { readAppEnv } from './env-file';
import { liveNextDevServer, serverRunningElsewhere } from './next-dev-lock';
import { isOthersServer, listenerPids } from './port-listeners';
import { appRuntimeEnv, commandExists, packageManager, scriptsIn } from './project-runtime';
import { RestartingProcess } from './restarting-process';

export interface DevStartOptions {
  webAppId: string;
  /** The app's type. */
  kind: string;
  /** The app's folder. */
  cwd: string;
  /** Expo only: reachable from outside the network. */
  tunnel?: boolean;
  /** Nobody waits for the answer, so why it fails is kept. */
  unasked?: boolean;
}

export type DevServerStartResult =
  | { ok: true; server: DevServer /** It ran already. */; reused: boolean }
  | {
      ok: false;
      error: string;
      missingRuntime?: Runtime;
      /** What of it is missing, where the rest is there. */
      missingTool?: string;
    };

/** A first build can take this long. */
const READY_TIMEOUT_MS = 120_000;
const POLL_INTERVAL_MS = 250;
/** A server reports every request for hours. */
const MAX_OUTPUT = 4_000;
const SHOWN_LINES = 20;

const queue = serialQueue();

/**
 * Gives an app a running server. One that runs already, here or in somebody's terminal, is taken as it is; so any number of
 * starts make one server.
 */
export const startDevServer = (options: DevStartOptions): Promise<DevServerStartResult> =>
  queue(options.webAppId, () => start(options)).catch((error: Error) => ({
    ok: false,
    error: `This app could not be started: ${error.message}`,
  }));

async function start(options: DevStartOptions): Promise<DevServerStartResult> {
  const { webAppId, kind, cwd, tunnel = false } = options;
  const live = await getLiveDevServer(webAppId);
  const lacksTunnel = tunnel && live?.flavor === 'expo' && !live.tunnel && !live.adopted;
  if (live && !lacksTunnel) return { ok: true, server: live, reused: true };
  if (registeredEntry(webAppId)) await stopDevServer(webAppId);
  await stopped(webAppId);

  const port = await resolveAppPort(webAppId);
  const plan = planFor(cwd, kind, port, { tunnel });
  const adopt = (at: { port: number; url: string }): DevServerStartResult => ({
    ok: true,
    server: takeUp(options, plan, at),
    reused: true,
  });
  if (await ownServerAnswers(port)) return adopt({ port, url: localUrl(port) });
  const next = await liveNextDevServer(cwd);
  if (next) return adopt(next);

  const entry = entryFor(options, plan, port);
  if (!plan) {
    noteEnd(entry, true);
    const error = hasAppSource(cwd)
      ? 'Nothing in this app’s code says how it is started. Ask your agent to add a start script to it.'
      : "There is nothing to run in this app's folder yet. Ask your agent to build the app first.";
    return { ok: false, error };
  }
  noteStarting(entry);
  try {
    const result = await launch(entry, plan);
    // Its agent may have changed meanwhile how the app is run.
    if (result !== STOPPED && isOutdated(entry)) {
      await stopDevServer(webAppId);
      return await start(options);
    }
    const elsewhere = result.ok ? null : await serverRunningElsewhere(cwd, entry.output);
    if (elsewhere) return adopt(elsewhere);
    if (!result.ok && result !== STOPPED) noteEnd(entry, !options.unasked);
    return result;
  } finally {
    endStarting(entry);
  }
}

/** A server that somebody else started becomes the app's. */
function takeUp(options: DevStartOptions, plan: DevServerPlan | null, at: { port: number; url: string }) {
  const entry = { ...entryFor(options, plan, at.port), url: at.url, tunnel: false, adopted: true };
  void listenerPids(at.port)
    .then(isOfAgent)
    .then((found) => {
      entry.isOfAgent = found;
      // An owner looks after their own, and one that an agent runs in its own way would stay down.
      if (found && plan) noteSettings(entry);
    });
  return register(entry);
}

/**
 * Finds a server that an agent started by itself. Agents are told the port of the app that they work on, and no other app
 * is ever given it. `describe` says what the app is, once there is something to take up.
 */
export async function findAgentServer(
  webAppId: string,
  describe: () => Promise<DevStartOptions | undefined>,
): Promise<DevServer | null> {
  const port = givenAppPort(webAppId);
  if (port === undefined || getBegunDevServer(webAppId) || !(await ownServerAnswers(port))) return null;
  const options = await describe();
  if (!options) return null;
  return queue(webAppId, async () => {
    // One that is being stopped still answers for a moment.
    await stopped(webAppId);
    if (getBegunDevServer(webAppId)) return getLiveDevServer(webAppId);
    if (!(await ownServerAnswers(port))) return null;
    return takeUp(options, planFor(options.cwd, options.kind, port), { port, url: localUrl(port) });
  });
}

/**
 * Has whoever looks at an app see it as it is after a change: its pages are loaded again, and its server begins anew where it doesn't
 * notice changes, or is run in another way by now. So does any that may have open what was replaced, such as its database. Pages that
 * refresh themselves do so for code; a picture that changed under its old name they keep.
 */
export function noteChangedCode(path: string, { withPictures = false, withData = false } = {}): void {
  noteChangedSinceEnd(path);
  for (const entry of devServersAt(path)) {
    const { webAppId, kind, cwd, port, tunnel, proc, adopted, isOfAgent } = entry;
    const plan = planFor(cwd, kind, port);
    const isOld = isOutdated(entry);
    const isHeld = withData && !adopted;
    if (proc instanceof RestartingProcess) proc.noteChange();
    if (proc instanceof RestartingProcess && !isOld && !proc.noticesChanges())
      updating(webAppId, proc.restart());
    else if (isOld || isHeld || (isOfAgent && (withData || (plan && !keepsUp(plan)))))
      updating(webAppId, startAnew({ webAppId, kind, cwd, tunnel }));
    else if (plan?.noticesChanges && !refreshesPages(plan)) updating(webAppId, showOnceNoticed(entry));
    else if (withPictures || !plan || !refreshesPages(plan)) entry.codeAt = Date.now();
  }
}

/** Ends the servers that may have an app's data open, and gives what starts them again. */
export async function letGoOfData(path: string): Promise<() => void> {
  const held = devServersAt(path).filter(({ adopted, isOfAgent }) => !adopted || isOfAgent);
  await Promise.all(held.map(({ webAppId }) => stopDevServer(webAppId)));
  return () => {
    for (const { webAppId, kind, cwd, tunnel } of held)
      updating(webAppId, startAnew({ webAppId, kind, cwd, tunnel }));
  };
}

/** On Linux, Node's own watcher loses sight of a file that is replaced as a whole, as most are. */
const keepsUp = ({ noticesChanges, nodeWatches }: DevServerPlan) =>
  noticesChanges && !(nodeWatches && process.platform === 'linux');

/** Until then a server that begins anew by itself may still answer with its old code. */
const NOTICED_MS = 1_000;

async function showOnceNoticed(entry: DevServerEntry): Promise<void> {
  await sleep(NOTICED_MS);
  entry.codeAt = Date.now();
}

/** Has an app begin anew whose settings have changed: a server has those that there were when it started. */
export function noteChangedSettings(path: string): void {
  noteChangedSinceEnd(path, hasOtherSettings);
  for (const { webAppId, kind, cwd, tunnel } of devServersAt(path).filter(hasOtherSettings)) {
    updating(webAppId, startAnew({ webAppId, kind, cwd, tunnel }));
  }
}

const hasOtherSettings = ({ cwd, settings }: DevServerEntry) =>
  settings !== undefined && settings !== settingsIn(cwd);

const settingsIn = (cwd: string) => djb2(JSON.stringify(readAppEnv(cwd)));

/** As it begins, and again once it is up: what it has written there meanwhile is no change. */
function noteSettings(entry: DevServerEntry): void {
  entry.settings = settingsIn(entry.cwd);
}

/** Says whether it is up again. */
export async function startAnew(options: DevStartOptions): Promise<boolean> {
  await stopDevServer(options.webAppId);
  const { ok } = await startDevServer({ ...options, unasked: true });
  // Whoever has its page open may not have seen it go.
  const entry = registeredEntry(options.webAppId);
  if (entry) entry.codeAt = Date.now();
  return ok;
}

/** The servers that begin anew because of a change. */
const updates = new Map<string, Promise<unknown>>();

function updating(webAppId: string, work: Promise<unknown>): void {
  updates.set(webAppId, work);
  void work.finally(() => {
    if (updates.get(webAppId) === work) updates.delete(webAppId);
  });
}

/**
 * The app's server once it runs with the code of now, for whoever judges a change. One that has ended by itself since some moment
 * is given another try: it may have been half written then.
 */
export async function serverAfterChange(
  webAppId: string,
  since: number,
): Promise<{ server?: DevServer; error?: string }> {
  await updates.get(webAppId);
  const entry = registeredEntry(webAppId);
  if (entry?.proc instanceof RestartingProcess) {
    // The checks of the change may have built something, maybe where nobody watches.
    await (builtFolder(entry) ? entry.proc.restart() : entry.proc.caughtUp());
    if (!entry.proc.isUp) return { error: notStarted(entry) };
  }
  const server = await getLiveDevServer(webAppId);
  if (server) return { server };
  const ended = endedSince(webAppId, since);
  if (!ended) return {};
  const { kind, cwd, tunnel } = ended;
  const again = await startDevServer({ webAppId, kind, cwd, tunnel, unasked: true });
  return again.ok ? { server: again.server } : { error: again.error };
}

/** Waits for a server that begins anew with changed code, whose old one may still answer. */
export async function whenBegunAnew(port: number): Promise<void> {
  const server = listDevServers().find((one) => one.port === port);
  const proc = server && registeredEntry(server.webAppId)?.proc;
  if (proc instanceof RestartingProcess && proc.beginsAnew()) await proc.caughtUp();
}

/** Whether the app would be started with another command by now. */
function isOutdated({ cwd, kind, port, adopted, runs }: DevServerEntry): boolean {
  const plan = planFor(cwd, kind, port);
  return plan !== null && !adopted && plan.runs !== runs;
}

const STOPPED: DevServerStartResult = {
  ok: false,
  error: 'This app was stopped before it had started.',
};

async function launch(
  entry: DevServerEntry,
  plan: DevServerPlan,
  isBuilt = false,
): Promise<DevServerStartResult> {
  const { webAppId, cwd, port } = entry;
  // An app opened from the desktop only finds the package manager on the PATH of the user's shell.
  await ensureLoginShellPath();
  const command = scriptsIn(cwd)[plan.script];
  const installed = await ensureDependencies(cwd, {
    requireBin: command && scriptBinary(command),
    onOutput: (text) => addOutput(entry, text),
  });
  // Planned anew: a Python app only has its own interpreter since the install.
  const begun = planFor(cwd, entry.kind, port, entry) ?? plan;
  const missingRuntime = installed.missingRuntime ?? (await missingFor(begun));
  if (missingRuntime) {
    const { name, tool } = missingProgram(missingRuntime, packageManager(cwd));
    const error = `This app needs ${name}, which isn't installed on this computer.`;
    return { ok: false, error, missingRuntime, ...(tool && { missingTool: tool }) };
  }

  if (!isStarting(entry)) return STOPPED;

  // An install that failed says best why the server doesn't come up.
  if (installed.ok) entry.output = '';
  evictForNewServer(webAppId);
  const { command: program, args, env, runs } = begun;
  entry.runs = runs;
  const spawn = () => {
    noteSettings(entry);
    return spawnDevProcess(program, args, { cwd, env: { ...appRuntimeEnv(cwd), ...env } });
  };
  const proc = keepsUp(begun)
    ? await spawn()
    : await RestartingProcess.start(restartsOf(entry, begun, spawn));
  if (!isStarting(entry)) {
    await proc.kill();
    return STOPPED;
  }
  entry.proc = proc;
  proc.onOutput((text) => addOutput(entry, text));
  await note(entry, proc.pid);
  if (await waitForPort(entry, begun, proc)) {
    // Stopped in the moment in which it came up.
    if (!isStarting(entry)) return STOPPED;
    noteSettings(entry);
    const server = register(entry);
    proc.onExit(() => void launcherEnded(entry, proc));
    if (proc instanceof RestartingProcess) proc.watch();
    void noteListener(entry);
    return { ok: true, server, reused: false };
  }

  if (!isStarting(entry)) return STOPPED;
  if (!entry.refusesPort && isOver(proc) && NAMES_OPTION.test(entry.output)) {
    entry.refusesPort = true;
    await proc.kill();
    return launch(entry, plan, isBuilt);
  }
  // It starts what has to be built first, and nobody has done so yet.
  const made = builtFolder(entry);
  if (!isBuilt && installed.ok && isOver(proc) && made && !existsSync(join(cwd, made))) {
    await proc.kill();
    if (await build(entry, begun)) return launch(entry, plan, true);
    if (!isStarting(entry)) return STOPPED;
    await stopDevServer(webAppId);
    return { ok: false, error: notStarted(entry, 'This app could not be built.') };
  }
  // Many have a port of their own written in their code, and say that they are up.
  const elsewhere = isOver(proc)
    ? undefined
    : `This app was started, but didn’t answer at port ${port}, which it was given as PORT.`;
  await stopDevServer(webAppId);
  const problem = lackedNetwork(installed) ? notDownloaded('The packages of this app') : elsewhere;
  return { ok: false, error: notStarted(entry, problem) };
}

/** Where a build puts what its start script runs, such as "dist" for "node dist/server.js". */
function builtFolder({ cwd, script }: DevServerEntry): string | undefined {
  const { build, start = '' } = scriptsIn(cwd);
  if (script !== 'start' || !build) return undefined;
  const folders = commandWords(start).map((word) => normalize(word).split(sep)[0]!);
  return folders.find((folder) => MADE_IN_APPS.has(folder));
}

/** As long as the checks of a turn give it. */
const BUILD_TIMEOUT_MS = 8 * 60_000;

async function build(entry: DevServerEntry, { command }: DevServerPlan): Promise<boolean> {
  const { cwd } = entry;
  const proc = await spawnDevProcess(command, ['run', 'build'], { cwd, env: appRuntimeEnv(cwd) });
  const ended = new Promise<void>((done) => proc.onExit(done));
  // Whoever stops the app ends this as well.
  if (isStarting(entry)) {
    entry.proc = proc;
    entry.output = '';
    proc.onOutput((text) => addOutput(entry, text));
    await Promise.race([ended, sleep(BUILD_TIMEOUT_MS, undefined, { ref: false })]);
  }
  const isDone = proc.exitCode() === 0;
  await proc.kill();
  return isDone && isStarting(entry);
}

/** A complaint about the option. Package managers and Node's watcher name it as well: they repeat the command. */
const NAMES_OPTION = /^(?![>$] |npm |\w+ running '|Restarting ').*--port\b/m;

function notStarted(entry: DevServerEntry, problem = 'This app did not start.'): string {
  const said = lastWords(entry).split(/\r?\n/).slice(-SHOWN_LINES).join('\n');
  return `${problem}${said && ` It said:\n${said}`}`;
}

const restartsOf = (entry: DevServerEntry, plan: DevServerPlan, spawn: () => Promise<DevProcess>) => ({
  cwd: entry.cwd,
  hasWatcher: plan.noticesChanges,
  spawn() {
    // What the last one said is of no use any more.
    if (entry.proc) entry.output = '';
    return spawn();
  },
  comesUp: (proc: DevProcess) => waitForPort(entry, plan, proc),
  onRestart() {
    entry.codeAt = Date.now();
    noteSettings(entry);
    noteBack(entry);
    void noteListener(entry);
  },
});

/** The folder may have come here with all it needs but what runs it. */
async function missingFor({ command }: DevServerPlan): Promise<Runtime | undefined> {
  if (isAbsolute(command) || commandExists(command)) return undefined;
  await askLoginShell();
  if (commandExists(command)) return undefined;
  return command.startsWith('py') ? 'python' : 'node';
}

const ownServerAnswers = async (port: number) => (await serverAnswers(port)) && !(await isOthersServer(port));

const localUrl = (port: number) => `http://localhost:${port}`;

function entryFor(options: DevStartOptions, plan: DevServerPlan | null, port: number): DevServerEntry {
  const { webAppId, kind, cwd, tunnel } = options;
  const flavor = plan?.flavor ?? 'web';
  // A plan that names this computer alone answers nobody else.
  const address = plan?.args.includes('127.0.0.1') ? undefined : lanAddress();
  return {
    webAppId,
    kind,
    cwd,
    flavor,
    port,
    script: plan?.script ?? '',
    url: localUrl(port),
    lanUrl: address && `${flavor === 'expo' ? 'exp' : 'http'}://${address}:${port}`,
    tunnel: Boolean(tunnel) && flavor === 'expo',
    startedAt: Date.now(),
    lastUsedAt: Date.now(),
    adopted: false,
    runs: plan?.runs,
    output: '',
  };
}

/** The port is asked first: what starts a server may end as soon as it has handed over. */
async function waitForPort(
  entry: DevServerEntry,
  { nodeWatches }: DevServerPlan,
  proc: DevProcess,
): Promise<boolean> {
  const begun = Date.now();
  while (Date.now() < begun + READY_TIMEOUT_MS) {
    if (await serverAnswers(entry.port)) return true;
    if (isOver(proc)) return false;
    const isDecided = nodeWatches === 'all' || (nodeWatches === 'some' && Date.now() > begun + OTHERS_MS);
    if (isDecided && serverEnded(entry)) await proc.kill();
    await sleep(POLL_INTERVAL_MS);
  }
  return false;
}

/** Node's watcher stays when what it runs has ended, and has nothing to wait for but a change. */
function serverEnded({ cwd, output }: DevServerEntry): boolean {
  const file = SERVER_ENDED.exec(stripControlSequences(output))?.[1];
  // The app itself may speak in such words of something else.
  const words = Object.values(scriptsIn(cwd))
    .join(' ')
    .split(/[\s"']+/);
  return file !== undefined && words.includes(file);
}
const SERVER_ENDED = /^(?:\[[^\]]+\] )?(?:Failed|Completed) running '([^' ]+)(?![\s\S]*\bRestarting ')/m;

/** What runs beside it may still come up. */
const OTHERS_MS = 10_000;

const isOver = (proc: DevProcess) => proc.ended() || Boolean(proc.exitCode());

function addOutput(entry: DevServerEntry, text: string): void {
  entry.output = (entry.output + text).slice(-MAX_OUTPUT);
  // It comes long after the port, and a new one ends the last.
  if (entry.tunnel) entry.tunnelUrl = tunnelUrlFrom(entry.output) ?? entry.tunnelUrl;
}

const TUNNEL = /\bexp:\/\/[\w.-]*\.exp\.direct(?::\d+)?(?![\w.-])/g;

/** The last address that Expo's tunnel service gave, and no host that only looks like one. */
export const tunnelUrlFrom = (output: string | undefined): string | undefined =>
  output?.match(TUNNEL)?.at(-1);

const note = ({ webAppId, port, cwd, startedAt }: DevServerEntry, pid: number) =>
  remember({ webAppId, pid, port, cwd, startedAt });

/** What holds the port is what a later start of the app can recognise. */
async function noteListener(entry: DevServerEntry): Promise<void> {
  const [pid] = await listenerPids(entry.port);
  if (pid && isRegistered(entry)) await note(entry, pid);
}

async function launcherEnded(entry: DevServerEntry, proc: DevProcess): Promise<void> {
  if (!isRegistered(entry)) return;
  if (process.platform !== 'win32') {
    // The server itself may run on without what started it.
    if (proc.ended()) dropDead(entry);
    return;
  }
  // There nobody can say what a program left running; only the port can.
  if (await serverAnswers(entry.port)) entry.proc = undefined;
  else if (isRegistered(entry)) dropDead(entry);
}
