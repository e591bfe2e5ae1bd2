import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { runCli } from '@/bridge/capabilities/platform/cli-runner';
import { processAlive } from '@/system/child-registry';
import { freePort, portOpen } from '@/system/loopback';
import { askBrowserOwner } from './ask-owner';
import { autoInjectBorder } from './border';
import { discoverRunningBrowser, listProcesses } from './discovery';
import { startForOwner } from './open-in-chromium';
import { bundleOf, leftoversOf, type RunningBrowser } from './process-list.pure';
import { inferDefaultUserDataDir } from './profiles';
import { describeTabs, type TabFacts } from './read';
import { joinBrowser } from './session';
import { getAllPages, openPage } from './state';

/**
 * Work in the owner's own browser, with their tabs and sign-ins. For that it has to listen on a port of this computer;
 * one that doesn't is started again, and only when its owner agrees.
 */

const DEBUG_PORT = 9222;
const OUTSIDE_TIMEOUT = 5_000;

export interface JoinResult {
  success: boolean;
  browser: string;
  port: number | null;
  /** Why it failed. */
  reason?: string;
  tabs: TabFacts[];
  tabCount: number;
  /** Nothing when the browser wasn't running before. */
  tabsRestored: boolean | null;
}

export const notJoined = (browser: string, port: number | null, reason: string): JoinResult => ({
  success: false,
  browser,
  port,
  reason,
  tabs: [],
  tabCount: 0,
  tabsRestored: null,
});

/** The browser that can't run a second time beside the owner's: it always opens the same profile. */
const SINGLE_INSTANCE = { name: 'ChatGPT Atlas', paths: ['chatgpt atlas', 'com.openai.atlas'] };

export const isSingleInstanceBrowser = (executablePath: string): boolean =>
  SINGLE_INSTANCE.paths.some((part) => executablePath.toLowerCase().includes(part));

export async function launchSingleInstanceBrowserViaCDP(
  executablePath: string,
  reason?: string,
): Promise<JoinResult> {
  const { name } = SINGLE_INSTANCE;
  const running = await discoverRunningBrowser(name);
  if (running) return joinRunningBrowser(running, reason);
  const port = await choosePort();
  launchAppWithArgs(executablePath, [`--remote-debugging-port=${port}`]);
  return joinAt(name, port, {
    patienceMs: 20_000,
    wasRunning: false,
    otherwise: 'Debug port not available after launch',
  });
}

/** The tabs stay, be it that the browser is joined as it runs or that it starts again. */
export async function joinRunningBrowser(running: RunningBrowser, reason?: string): Promise<JoinResult> {
  const { name, debugPort, executablePath, pid } = running;
  const wasRunning = true;
  const otherwise = 'CDP connect failed to running browser';
  if (debugPort) {
    console.log(`[browser] ${name} already has debug port ${debugPort}`);
    return joinAt(name, debugPort, { patienceMs: 10_000, wasRunning, otherwise });
  }
  const opened = await openedByOwner(running);
  if (opened) return joinAt(name, opened.port, { endpoint: opened.endpoint, wasRunning, otherwise });
  if (name.startsWith('Google Chrome') && !running.userDataDir) {
    // With its usual profile it ignores the port that it is started with: its owner would lose time for nothing.
    return notJoined(
      name,
      null,
      `${name} lets agents in only when its owner allows it there: open chrome://inspect/#remote-debugging, allow remote debugging, then try again.`,
    );
  }

  const consent = await requestBrowserRestartConsent(name, reason);
  if (consent === 'cancel') return notJoined(name, null, 'User cancelled browser restart');
  if (consent === 'timeout') return notJoined(name, null, 'Consent dialog timed out');
  console.log(`[browser] Quitting ${name} (PID ${pid}) for relaunch`);
  await quitBrowser(running);
  if (processAlive(pid)) return notJoined(name, null, 'Browser quit failed — process did not exit');
  await waitForBrowserFullyExited(name);
  await sleep(1_500); // For the locks on its profile.
  const port = await choosePort();
  const args = [`--remote-debugging-port=${port}`, '--restore-last-session'];
  if (running.userDataDir) args.push(`--user-data-dir=${running.userDataDir}`);
  launchAppWithArgs(executablePath, args, { direct: true });
  return joinAt(name, port, {
    patienceMs: 25_000,
    wasRunning,
    otherwise: 'Debug port not available after relaunch',
  });
}

/** Another program on the usual port would be taken for the browser. */
const choosePort = async () => ((await portOpen(DEBUG_PORT)) ? freePort() : DEBUG_PORT);

/** Where the browser listens because its owner has switched that on in its settings. The address fits no other one. */
async function openedByOwner({ name, userDataDir = inferDefaultUserDataDir(name) }: RunningBrowser) {
  const file =
    userDataDir && (await readFile(join(userDataDir, 'DevToolsActivePort'), 'utf8').catch(() => ''));
  const [port, path] = file ? file.trim().split('\n') : [];
  if (!path || !(await portOpen(Number(port)))) return undefined;
  return { port: Number(port), endpoint: `ws://127.0.0.1:${port}${path}` };
}

interface JoinOptions {
  /** How long the port may take to answer. */
  patienceMs?: number;
  endpoint?: string;
  wasRunning: boolean;
  otherwise: string;
}

async function joinAt(
  name: string,
  port: number,
  { patienceMs, endpoint = `http://localhost:${port}`, wasRunning, otherwise }: JoinOptions,
): Promise<JoinResult> {
  try {
    if (patienceMs) await waitForDebugPort(port, patienceMs);
    await joinBrowser(endpoint, 'Single-instance browser disconnected');
  } catch (error) {
    console.warn(`[browser] ${name} could not be joined:`, error);
    return notJoined(name, port, otherwise);
  }
  const tabs = await describeTabs(getAllPages());
  const isNew = tabs.length === 0 || (tabs.length === 1 && EMPTY_TAB.test(tabs[0]!.url));
  const page = openPage();
  if (page) await autoInjectBorder(page);
  return {
    success: true,
    browser: name,
    port,
    tabs,
    tabCount: tabs.length,
    tabsRestored: wasRunning ? !isNew : null,
  };
}

const EMPTY_TAB = /^(chrome:\/\/newtab|about:blank|edge:\/\/newtab)/;

async function waitForDebugPort(port: number, timeoutMs: number): Promise<void> {
  const until = Date.now() + timeoutMs;
  while (Date.now() < until) {
    const signal = AbortSignal.timeout(1_000);
    const answer = await fetch(`http://localhost:${port}/json/version`, { signal }).catch(() => undefined);
    if (answer?.ok) return;
    await sleep(300);
  }
  throw new Error(`Browser debug port ${port} did not become ready within ${timeoutMs}ms`);
}

let browserRestartAlwaysAllow = false;

/** For another owner, who is asked again. */
export function forgetRestartConsent(): void {
  browserRestartAlwaysAllow = false;
}

async function requestBrowserRestartConsent(browserName: string, reason?: string) {
  if (browserRestartAlwaysAllow) return 'always';
  // An agent wrote the reason: it must stay recognisable as one line of the question.
  const why = reason?.replace(/\s+/g, ' ').slice(0, 300);
  const answer = await askBrowserOwner({
    title: 'Restart Browser for Automation',
    message: [
      ...(why ? ['Brimlet AI Agent wants to control your browser.', `Reason: "${why}"`, ''] : []),
      `This will restart ${browserName} with remote debugging enabled.`,
      'Your open tabs will be restored automatically by the browser.',
    ].join('\n'),
    buttons: ['Cancel', 'Restart Once', "Don't Ask Again"],
    defaultId: 1,
  });
  if (answer === undefined) {
    console.log('[browser] Consent dialog timed out after 60s, auto-cancelling');
    return 'timeout';
  }
  browserRestartAlwaysAllow = answer === 2;
  return (['cancel', 'once', 'always'] as const)[answer] ?? 'cancel';
}

/** Asked first, so that it can save its state, then forced. */
async function quitBrowser(browser: RunningBrowser): Promise<void> {
  const { name, pid } = browser;
  if (process.platform === 'win32') {
    await runCli('taskkill', { args: ['/PID', String(pid), '/T', '/F'], timeout: OUTSIDE_TIMEOUT }).catch(
      () => {},
    );
    await waitForProcessExitQuiet(pid, 5_000);
    return;
  }
  const quit = ['-e', `tell application "${name}" to quit`];
  const ways: [string, () => unknown][] = [
    [
      `Trying osascript quit for "${name}"`,
      () => runCli('osascript', { args: quit, timeout: OUTSIDE_TIMEOUT }),
    ],
    [`osascript quit didn't work, sending SIGTERM to PID ${pid}`, () => process.kill(pid, 'SIGTERM')],
    [`SIGTERM didn't work, sending SIGKILL to PID ${pid}`, () => process.kill(pid, 'SIGKILL')],
  ];
  for (const [told, ask] of ways) {
    if (!processAlive(pid)) break;
    console.log(`[browser] ${told}`);
    try {
      await ask();
    } catch {
      // Whether it is gone is what counts.
    }
    await waitForProcessExitQuiet(pid, 3_000);
  }
  for (const left of leftoversOf(await listProcesses(), browser)) {
    if (processAlive(left)) process.kill(left, 'SIGKILL');
  }
}

async function waitForProcessExitQuiet(pid: number, timeoutMs: number): Promise<void> {
  const until = Date.now() + timeoutMs;
  while (processAlive(pid) && Date.now() < until) await sleep(100);
}

async function waitForBrowserFullyExited(browserName: string): Promise<void> {
  const until = Date.now() + 5_000;
  while (await discoverRunningBrowser(browserName)) {
    if (Date.now() >= until) {
      console.log(`[browser] WARNING: ${browserName} still discoverable after 5000ms`);
      return;
    }
    await sleep(300);
  }
  console.log(`[browser] ${browserName} fully exited`);
}

function launchAppWithArgs(executablePath: string, args: string[], { direct = false } = {}): void {
  const [program, all] =
    process.platform === 'darwin' && !direct
      ? ['open', ['-a', bundleOf(executablePath), '--args', ...args]]
      : [executablePath, args];
  console.log(`[browser] ${program} ${all.join(' ')}`);
  startForOwner(program, all);
}
