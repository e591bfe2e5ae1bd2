import { type ChildProcess, spawn } from 'node:child_process';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import type { Protocol } from 'devtools-protocol';
import { CdpConnection, type CdpSession } from './cdp';
import { prepareProfile } from './profile';
import { expectWindow, type SystemWindow } from './system-window';

/** A page target with the conversation that drives it. It waits, not yet loading, until `run`. */
export interface PageTarget {
  info: Protocol.Target.TargetInfo;
  session: CdpSession;
  /** What the desktop has of it, where that can be told. */
  systemWindow?: Promise<SystemWindow | undefined>;
}

export interface BrowserOptions {
  program: string;
  /** The application's data folder. */
  folder: string;
  headless: boolean;
  switches: readonly string[];
  /** Called once when the browser has ended without being asked to. */
  onLost(reason: string): void;
}

const FLAGS = [
  '--remote-debugging-pipe',
  '--no-startup-window',
  // The app decides whether it goes on without a window.
  '--keep-alive-for-test',
  '--no-first-run',
  '--no-default-browser-check',
  '--no-service-autorun',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-domain-reliability',
  '--disable-extensions',
  '--disable-field-trial-config',
  // The process decides which windows a page may open.
  '--disable-popup-blocking',
  '--disable-prompt-on-repost',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
  '--disable-search-engine-choice-screen',
  '--disable-sync',
  '--hide-crash-restore-bubble',
  '--metrics-recording-only',
  '--password-store=basic',
  '--use-mock-keychain',
];

/** The app's pages are plain HTTP that only the process answers, and a window starts painted. */
const WITHOUT = [
  'HttpsUpgrades',
  'HttpsFirstBalancedModeAutoEnable',
  // Electron switches off this one and leaves the one for WebSockets to the app.
  'LocalNetworkAccessChecks',
  'MediaRouter',
  'OptimizationHints',
  'PreloadTopChromeWebUI',
  'Translate',
  // Lists below an address bar, which no window has: pages of their own that load with each window.
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxPopup',
];
const DISABLE = '--disable-features=';

/** Chromium takes only the last list of features to switch off, so the app's joins the one here. */
function withFeatures(switches: readonly string[]): string[] {
  const isList = (text: string) => text.startsWith(DISABLE);
  const given = switches.filter(isList).map((text) => text.slice(DISABLE.length));
  return [...switches.filter((text) => !isList(text)), DISABLE + [...WITHOUT, ...given].join(',')];
}

/** Chromium's own sandbox refuses to run for root, the usual user of a container. */
const AS_ROOT = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : [];

/** Without a display there is nothing to draw on, so drawing needs no process of its own. */
const HEADLESS = [
  '--headless',
  '--mute-audio',
  '--disable-gpu',
  '--in-process-gpu',
  '--force-prefers-reduced-motion',
  // It finds no mouse there, and pages would keep back what they show under one.
  '--blink-settings=primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4',
];

/** Tests look into the pages, and talk through a microphone that plays a tone. */
const UNDER_TEST = [
  '--remote-debugging-port=0',
  '--use-fake-device-for-media-stream',
  '--use-fake-ui-for-media-stream',
];

const OWN_GROUP = process.platform !== 'win32';

/** What a new window shows until it is told its first page. */
export const APP_WINDOW = 'data:text/html;charset=utf-8;window=';

/** The Chromium that shows all windows of the app. */
export class Browser {
  readonly cdp: CdpSession;
  readonly #options: BrowserOptions;
  readonly #process: ChildProcess;
  readonly #connection: CdpConnection;
  readonly #ended: Promise<void>;
  readonly #created = new Map<string, (target: PageTarget) => void>();
  readonly #arrived = new Map<string, PageTarget>();
  #lastWindow = 0;
  #creating = 0;
  #closing = false;

  /** A page opened by another page. */
  onPopup: (target: PageTarget) => void = (target) => this.refuse(target);
  onTargetGone: (targetId: string) => void = () => {};

  constructor(options: BrowserOptions) {
    this.#options = options;
    prepareProfile(this.#profile);
    const args = [...FLAGS, `--user-data-dir=${this.#profile}`, ...withFeatures(options.switches)];
    if (options.headless) args.push(...HEADLESS);
    if (process.env.DESKTOP_DEBUG) args.push(...UNDER_TEST);
    args.push(...AS_ROOT);

    this.#process = spawn(options.program, args, {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      detached: OWN_GROUP,
    });
    let complaint = '';
    this.#process.stderr?.setEncoding('utf8').on('data', (text: string) => {
      complaint = (complaint + text).slice(-4_000);
    });
    this.#ended = new Promise((done) => {
      this.#process.once('error', (error) => {
        complaint = error.message;
        done();
      });
      this.#process.once('exit', () => done());
    });
    void this.#ended.then(() => {
      if (!this.#closing) options.onLost(complaint);
    });

    const [, , , to, from] = this.#process.stdio;
    this.#connection = new CdpConnection(to as Writable, from as Readable);
    this.cdp = this.#connection.browser;
    this.cdp.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      this.#attached({ info: targetInfo, session: this.#connection.session(sessionId) });
    });
    this.cdp.on('Target.targetDestroyed', ({ targetId }) => this.onTargetGone(targetId));
    const pages = [{ type: 'page' }, { exclude: true }];
    this.cdp
      .send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: pages,
      })
      .catch(() => {});
    const known = [{ type: 'iframe' }, ...pages];
    this.cdp.send('Target.setDiscoverTargets', { discover: true, filter: known }).catch(() => {});
  }

  get #profile(): string {
    return join(this.#options.folder, 'windows');
  }

  startedWith(folder: string, switches: readonly string[]): boolean {
    const { folder: ours, switches: given } = this.#options;
    return ours === folder && given.join('\n') === switches.join('\n');
  }

  async createTarget(params: Protocol.Target.CreateTargetRequest): Promise<PageTarget> {
    this.#creating++;
    try {
      const { targetId } = await this.cdp.send('Target.createTarget', params);
      const arrived = this.#arrived.get(targetId);
      this.#arrived.delete(targetId);
      return arrived ?? (await new Promise((done) => this.#created.set(targetId, done)));
    } finally {
      this.#creating--;
      // What came meanwhile and was nobody's order is a popup.
      if (this.#creating === 0) {
        const popups = [...this.#arrived.values()];
        this.#arrived.clear();
        popups.forEach((target) => void this.onPopup(target));
      }
    }
  }

  /**
   * Opens a window without the browser's own bars around the page. Only the program itself can do
   * that: started again, it hands the order to the browser that runs.
   */
  async openAppWindow(): Promise<PageTarget> {
    // One that starts before the browser holds the profile takes it, and the browser ends in its place.
    await this.cdp.send('Browser.getVersion');
    const number = ++this.#lastWindow;
    // The browser names the window's class after its address.
    const url = `${APP_WINDOW}${number},%20`;
    const find = await expectWindow(this.#process.pid, `window=${number},`);
    const { program } = this.#options;
    const args = [`--user-data-dir=${this.#profile}`, `--app=${url}`, ...AS_ROOT];
    const order = spawn(program, args, { stdio: 'ignore', detached: OWN_GROUP }).once('error', () => {});
    // With nobody left to take the order, it would become a browser of its own.
    void this.#ended.then(() => endGroup(order));
    const target = await new Promise<PageTarget>((done) => this.#created.set(url, done));
    return { ...target, systemWindow: find() };
  }

  #attached(target: PageTarget): void {
    const { targetId, openerId, url } = target.info;
    const order = this.#created.has(url) ? url : targetId;
    const waiting = this.#created.get(order);
    this.#created.delete(order);
    if (waiting) waiting(target);
    else if (openerId || this.#creating === 0) this.onPopup(target);
    else this.#arrived.set(targetId, target);
  }

  /** Closes a page that a page opened without leave. */
  refuse({ info, session }: PageTarget): void {
    // Its opener stands still until the new page has run, if only to its end.
    session.send('Runtime.runIfWaitingForDebugger').catch(() => {});
    void this.closeTarget(info.targetId);
  }

  async closeTarget(targetId: string): Promise<void> {
    await this.cdp.send('Target.closeTarget', { targetId }).catch(() => {});
  }

  /** Ends the browser the orderly way, so that cookies and page storage are on disk. */
  async close(): Promise<void> {
    this.#closing = true;
    this.cdp.send('Browser.close').catch(() => {});
    const late = setTimeout(() => this.kill(), 3_000);
    await this.#ended;
    clearTimeout(late);
  }

  kill(): void {
    this.#closing = true;
    endGroup(this.#process);
  }
}

/** The program may be a script that starts another one. */
function endGroup({ pid, exitCode, signalCode }: ChildProcess): void {
  if (pid === undefined || exitCode !== null || signalCode !== null) return;
  try {
    process.kill(OWN_GROUP ? -pid : pid, 'SIGKILL');
  } catch {
    // Already gone.
  }
}
