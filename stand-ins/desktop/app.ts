import { EventEmitter } from 'node:events';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import type { App } from 'electron';
import { Browser } from './browser';
import { knownFolders } from './folders';
import { InstanceLock } from './instance-lock';
import { interceptRequests } from './interception';
import { NativeImage } from './native-image';
import { preventable, runtime } from './runtime';
import { BrowserWindow, watchPages } from './windows';

type Members =
  | 'quit'
  | 'exit'
  | 'isReady'
  | 'whenReady'
  | 'focus'
  | 'getAppPath'
  | 'setName'
  | 'getName'
  | 'getVersion'
  | 'getLocale'
  | 'requestSingleInstanceLock'
  | 'hasSingleInstanceLock'
  | 'releaseSingleInstanceLock'
  | 'accessibilitySupportEnabled'
  | 'isPackaged';

/** Switches for the page engine, given before it starts. */
class CommandLine {
  readonly #switches = new Map<string, string>();
  appendSwitch(name: string, value = ''): void {
    this.#switches.set(name, value);
  }
  appendArgument(): void {}
  removeSwitch(name: string): void {
    this.#switches.delete(name);
  }
  hasSwitch = (name: string) => this.#switches.has(name);
  getSwitchValue = (name: string) => this.#switches.get(name) ?? '';
  all = () => [...this.#switches].map(([name, value]) => (value ? `--${name}=${value}` : `--${name}`));
}

/** The application's life: ready once the page engine starts, and an orderly end. */
class Application extends EventEmitter implements Pick<App, Members> {
  readonly isPackaged = false;
  /** As on a system that nobody listens to. */
  readonly accessibilitySupportEnabled = false;
  readonly commandLine = new CommandLine();
  readonly #paths = new Map<string, string>();
  readonly #root = process.cwd();
  readonly #manifest: { name?: string; productName?: string; version?: string };
  #name: string;
  #ready = false;
  #quitting = false;
  /** All windows have closed, and nobody objected. */
  #leaving = false;
  #browser: Browser | undefined;
  #lock: InstanceLock | undefined;
  #announced: Promise<void> | undefined;

  constructor() {
    super();
    this.setMaxListeners(0);
    this.#manifest = JSON.parse(readFileSync(join(this.#root, 'package.json'), 'utf8'));
    this.#name = this.#manifest.productName ?? this.#manifest.name ?? 'App';
    BrowserWindow.onAllClosed = () => {
      if (this.#leaving) return;
      if (this.#quitting) this.#leave();
      else if (this.listenerCount('window-all-closed') === 0) this.quit();
      else this.emit('window-all-closed');
    };
    BrowserWindow.onCloseRefused = () => {
      this.#quitting = false;
    };
    process.once('exit', () => this.#lock?.release());
  }

  /** Begins the application's life. The program's own first statements come before it is told that all is ready. */
  launch(): void {
    setImmediate(() => this.#begin());
  }

  /**
   * The browser takes its time to start. A program that names its data folder first has it started while the rest of
   * it still loads, with the switches of the last run.
   */
  #startAhead(): void {
    const folder = this.getPath('userData');
    const switches = lastSwitches(folder);
    if (switches && !this.#obstacle(folder)) this.#browser = this.#startBrowser(folder, switches);
  }

  /** What keeps the application from starting, as a sentence that names the next step. */
  #obstacle(folder: string): string | undefined {
    try {
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      this.#lock ??= new InstanceLock(folder);
      if (!this.#lock.take()) {
        return `${this.#name} is already running with the data folder ${folder}. Close it first.`;
      }
    } catch (error) {
      const reason = (error as Error).message;
      return `${this.#name} can't write its data folder ${folder}. Make it writable for your user. (${reason})`;
    }
    if (!process.env.DESKTOP_BROWSER) {
      return 'No browser was named to show the windows. Start the app with "npm start", which finds one.';
    }
    return undefined;
  }

  #begin(): void {
    if (this.#quitting) return;
    const folder = this.getPath('userData');
    const obstacle = this.#obstacle(folder);
    if (obstacle) {
      this.#giveUp(obstacle);
      return;
    }
    const switches = this.commandLine.all();
    let started = this.#browser;
    if (!started?.startedWith(folder, switches)) {
      started?.kill();
      started = this.#startBrowser(folder, switches);
      this.#browser = started;
      writeFileSync(join(folder, SWITCHES), JSON.stringify(switches), { mode: 0o600 });
    }
    interceptRequests(started);
    runtime.browserStarted(started);
    void watchPages();
    this.#takeSignals();
    this.#ready = true;
    runtime.ready = true;
    this.emit('ready', {}, {});
  }

  #startBrowser(folder: string, switches: string[]): Browser {
    const program = process.env.DESKTOP_BROWSER ?? '';
    return new Browser({
      program,
      folder,
      switches,
      headless: runtime.headless,
      onLost: (reason) => {
        const last = reason.trim().split('\n').at(-1);
        const why = last ? ` (${last})` : '';
        this.#giveUp(`The browser that shows the windows, ${program}, has ended. Start the app again.${why}`);
      },
    });
  }

  #giveUp(sentence: string): void {
    console.error(sentence);
    this.#browser = undefined;
    process.exitCode = 1;
    // Services that came up meanwhile go down in their own order.
    if (this.#ready) this.quit();
    else process.exit(1);
  }

  isReady = () => this.#ready;
  whenReady = () =>
    this.#ready ? Promise.resolve() : new Promise<void>((done) => this.once('ready', () => done()));

  /**
   * The first signal of a kind is an ordinary quit, the second ends the process at once. What the program registered
   * for them while it loaded is replaced.
   */
  #takeSignals(): void {
    if (process.platform === 'win32') return;
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
      process.removeAllListeners(signal);
      process.once(signal, () => this.quit());
    }
  }

  quit(): void {
    if (this.#quitting) return;
    const before = preventable({});
    this.emit('before-quit', before);
    if (before.defaultPrevented) return;
    this.#quitting = true;
    const open = BrowserWindow.getAllWindows();
    if (open.length === 0) this.#leave();
    for (const window of open) window.close();
  }

  #leave(): void {
    const will = preventable({});
    this.emit('will-quit', will);
    this.#quitting = !will.defaultPrevented;
    this.#leaving = this.#quitting;
    if (this.#leaving) void this.#end(Number(process.exitCode ?? 0));
  }

  exit(code = 0): void {
    this.#quitting = true;
    this.#leaving = true;
    for (const window of BrowserWindow.getAllWindows()) window.destroy();
    void this.#end(code);
  }

  async #end(code: number): Promise<void> {
    this.emit('quit', {}, code);
    await this.#announced;
    await this.#browser?.close();
    process.exit(code);
  }

  requestSingleInstanceLock(): boolean {
    this.#lock ??= new InstanceLock(this.getPath('userData'));
    if (this.#lock.take()) {
      this.#lock.listen(({ argv, cwd }) => this.emit('second-instance', {}, argv, cwd));
      return true;
    }
    this.#announced = this.#lock.announce();
    return false;
  }
  hasSingleInstanceLock = () => this.#lock?.held ?? false;
  releaseSingleInstanceLock = () => this.#lock?.release();

  getPath(name: string): string {
    const path = this.#paths.get(name) ?? knownFolders(this.#name, this.#paths.get('userData'))[name];
    if (!path) throw new Error(`Failed to get '${name}' path`);
    return path;
  }
  setPath(name: string, path: string): void {
    this.getPath(name); // Only what is known can be replaced.
    if (!isAbsolute(path) || !existsSync(path)) throw new Error(`Failed to set path: ${path}`);
    this.#paths.set(name, path);
    if (name === 'userData' && !this.#ready && !this.#browser) this.#startAhead();
  }

  getAppPath = () => this.#root;
  getName = () => this.#name;
  setName(name: string): void {
    this.#name = name;
  }
  getVersion = () => this.#manifest.version ?? '0.0.0';
  getLocale = () => Intl.DateTimeFormat().resolvedOptions().locale;
  focus = () => BrowserWindow.getAllWindows()[0]?.focus();
  setAppUserModelId(): void {}
  /** Only an installed app is ever started a second time, or stands in the wrong place. */
  relaunch(): void {}
  isInApplicationsFolder = () => true;
  moveToApplicationsFolder = () => false;
  /** The browser knows no icons of the system's files; an empty one makes pages draw their own. */
  getFileIcon = async () => NativeImage.createEmpty();
}

/** Which switches the last run gave the browser. */
const SWITCHES = 'browser-switches.json';

function lastSwitches(folder: string): string[] | undefined {
  try {
    return JSON.parse(readFileSync(join(folder, SWITCHES), 'utf8'));
  } catch {
    return undefined;
  }
}

export const app = new Application();
