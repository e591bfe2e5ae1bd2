import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { createServerClient } from '@supabase/ssr';
import { type Browser, chromium, type Page } from 'playwright-core';
import { SESSION_COOKIE } from '@/common/session-cookie';
import { root } from '@/scripts/tools/run.mjs';
import { type RunningCloud, startCloud } from '@/stand-ins/cloud';
import { signUpComputer, type TestAccount } from '@/stand-ins/cloud/test-account';
import type { DesktopControl } from '@/stand-ins/desktop/control';
import { PATIENCE_MS } from './patience';
import { processesOf } from './processes';

export interface LaunchOptions {
  /** More environment for the app. */
  env?: Record<string, string>;
  /** Folders that come first on its PATH, such as `test/fake-agents`. */
  path?: string[];
  /** The home folder of an app that ran before, to start again with all it kept. */
  home?: string;
  /** This is another computer on the cloud of that app, which outlives it. */
  beside?: DrivenApp;
}

type Remote<T> = {
  [K in keyof T]: T[K] extends (...args: infer A) => infer R ? (...args: A) => Promise<Awaited<R>> : never;
};

/** What was started by npm finds the tools of this project as well; no app of the owner may run with them. */
const ownersPath = () =>
  (process.env.PATH ?? '')
    .split(delimiter)
    .filter((folder) => !folder.endsWith(join('node_modules', '.bin')));

/**
 * Starts the app in a home folder of its own, as `scripts/tools/app-build` built it. Whoever starts it ends it with
 * `quit` or `stop`.
 */
export async function startApp(options: LaunchOptions = {}, isSecondTry = false): Promise<DrivenApp> {
  const home = options.home ?? mkdtempSync(join(tmpdir(), 'brimlet-test-'));
  // Apps install their packages without the environment of this one.
  const npmrc = join(home, '.npmrc');
  if (!existsSync(npmrc)) writeFileSync(npmrc, 'registry=http://127.0.0.1:9\nfetch-retries=0\n');
  const cloud =
    options.beside?.cloud ?? (await startCloud({ port: 0, dataFolder: join(home, 'cloud'), testing: true }));
  const { HOME, XDG_CONFIG_HOME, XDG_DATA_HOME, ...inherited } = process.env;
  const startedAt = Date.now();
  const child = spawn(process.execPath, ['dist/main/in-browser.js'], {
    cwd: root,
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    env: {
      ...inherited,
      HOME: home,
      USERPROFILE: home,
      PATH: [...(options.path ?? []), ...ownersPath()].join(delimiter),
      NODE_ENV: 'production',
      BRIMLET_ENV: 'local',
      BRIMLET_CORE_API_SERVICE_BASE_URL: cloud.url,
      BRIMLET_WORKFLOW_SERVICE_BASE_URL: cloud.url,
      SUPABASE_URL: '',
      DESKTOP_HEADLESS: '1',
      DESKTOP_DEBUG: '1',
      // What it would fetch in the background takes the time of the journey, and comes only where there is a network.
      npm_config_registry: 'http://127.0.0.1:9',
      npm_config_fetch_retries: '0',
      ...options.env,
    },
  });
  const app = new DrivenApp(child, home, cloud, startedAt, options);
  try {
    await app.start();
  } catch (error) {
    await app.stop();
    // Chromium itself crashes as it starts, about once in a thousand times. The app says what to do then.
    if (!isSecondTry && /has ended\. Start the app again/.test(app.log)) return startApp(options, true);
    throw error;
  }
  return app;
}

export class DrivenApp {
  readonly home: string;
  /** When its process was started, in milliseconds since the epoch. */
  readonly startedAt: number;
  /** The account's backend: its requests, and faults to put in their place. */
  readonly cloud: RunningCloud;
  /** Everything around the pages: windows, menus, tray, boxes, displays, clipboard. */
  readonly desktop: Remote<DesktopControl>;
  /** The main window. */
  page!: Page;
  readonly #process: ChildProcess;
  readonly #ended: Promise<number | null>;
  /** It has ended, and all that it printed has been read. */
  readonly #closed: Promise<unknown>;
  #browser: Browser | undefined;
  #log = '';
  #lastCall = 0;
  readonly #ownHome: boolean;
  readonly #ownCloud: boolean;
  #stopped = false;

  constructor(
    child: ChildProcess,
    home: string,
    cloud: RunningCloud,
    startedAt: number,
    options: LaunchOptions,
  ) {
    this.#ownHome = !options.home;
    this.#ownCloud = !options.beside;
    this.startedAt = startedAt;
    this.home = home;
    this.cloud = cloud;
    this.#process = child;
    this.#ended = new Promise((done) => child.once('exit', done));
    this.#closed = new Promise((done) => child.once('close', done));
    child.on('error', () => {}); // Told by its end.
    for (const stream of [child.stdout, child.stderr]) {
      stream?.setEncoding('utf8').on('data', (text) => {
        this.#log += text;
      });
    }
    this.desktop = new Proxy({} as Remote<DesktopControl>, {
      get: (_, method: string) =>
        method === 'then' ? undefined : (...args: unknown[]) => this.#call(method, args),
    });
  }

  /** What the app printed so far. */
  get log(): string {
    return this.#log;
  }

  get pid(): number {
    return this.#process.pid as number;
  }

  #call(method: string, args: unknown[]): Promise<unknown> {
    const id = ++this.#lastCall;
    return new Promise((done, fail) => {
      const onAnswer = (answer: { id: number; value?: unknown; error?: string }) => {
        if (answer.id !== id) return;
        this.#process.off('message', onAnswer);
        if (answer.error === undefined) done(answer.value);
        else fail(new Error(answer.error));
      };
      this.#process.on('message', onAnswer);
      // What can't be sent any more is told only once it is known why: the app has ended.
      this.#process.send({ id, method, args }, (error) => error && this.#closed.then(() => fail(error)));
    });
  }

  async start(): Promise<void> {
    const ended = this.#closed.then(() => true);
    if (!(await Promise.race([ended, this.#connect()]))) return;
    const code = this.#process.exitCode;
    throw new Error(`The app ended with code ${code} before it showed a window. It printed:\n${this.#log}`);
  }

  async #connect(): Promise<void> {
    const until = Date.now() + PATIENCE_MS;
    while (!(await this.desktop.windows()).some(({ visible }) => visible)) {
      if (Date.now() > until) throw new Error(`The app showed no window. It printed:\n${this.#log}`);
      await sleep(25);
    }
    this.#browser = await chromium.connectOverCDP(await this.desktop.debugger());
    for (const context of this.#browser.contexts()) context.setDefaultTimeout(PATIENCE_MS);
    this.page = await this.window('/');
    // It shows before shortcuts, tray and daemon are there.
    await this.page.waitForFunction(() => window.versions?.ping());
  }

  /** The window whose address begins with `path`, as soon as there is one. */
  async window(path: string): Promise<Page> {
    while (!this.#stopped) {
      const pages = this.#browser?.contexts().flatMap((context) => context.pages()) ?? [];
      const page = pages.find((candidate) => {
        const url = candidate.url();
        return url.startsWith('http') && url.slice(new URL(url).origin.length).startsWith(path);
      });
      if (page) return page;
      await sleep(25);
    }
    throw new Error(`No window showed ${path}.`);
  }

  /** Makes an account with a first project and signs the main window in to it. */
  async signUp(email = 'ada@example.com'): Promise<TestAccount> {
    const account = await signUpComputer(this.cloud.url, email);
    await this.signIn(email);
    return account;
  }

  /** Signs the main window in to an account that `signUp` made. */
  async signIn(email: string, password = 'secret-1'): Promise<void> {
    const context = this.page.context();
    const { origin } = new URL(this.page.url());
    const kept: { name: string; value: string }[] = [];
    const auth = createServerClient(this.cloud.url, 'test', {
      cookieOptions: { name: SESSION_COOKIE },
      cookies: {
        getAll: () => [],
        setAll: (cookies) => {
          kept.push(...cookies.filter(({ value }) => value).map(({ name, value }) => ({ name, value })));
        },
      },
    }).auth;
    const { error } = await auth.signInWithPassword({ email, password });
    if (error) throw error;
    const expires = Date.now() / 1000 + 30 * 24 * 3600;
    await context.addCookies(kept.map((cookie) => ({ ...cookie, url: origin, expires })));
    await this.page.goto(origin);
  }

  /** Leads back in the main window. The page is asked, because the browser hears a moment later where a page has gone. */
  back(): Promise<void> {
    return this.page.evaluate(() => history.back());
  }

  /** Chooses an item of the application menu. */
  menu(...labels: string[]): Promise<void> {
    return this.desktop.chooseMenu(labels);
  }

  /** Presses the tray icon, or an item of its menu. */
  tray(...labels: string[]): Promise<void> {
    return this.desktop.pressTray(labels);
  }

  /** Presses a system-wide shortcut, written as the app registers it. */
  shortcut(accelerator: string): Promise<void> {
    return this.desktop.pressShortcut(accelerator);
  }

  /** Gives the main window a size. */
  async resize(width: number, height: number): Promise<void> {
    const [main] = await this.desktop.windows();
    if (main) await this.desktop.setBounds(main.id, { width, height });
    await this.page.waitForFunction((wanted) => innerWidth === wanted, width);
  }

  /** Saves what a window shows in dist/screenshots, and answers the file. */
  async screenshot(name: string, page = this.page): Promise<string> {
    const folder = join(root, 'dist/screenshots');
    mkdirSync(folder, { recursive: true });
    const path = join(folder, `${name}.png`);
    await page.screenshot({ path });
    return path;
  }

  /** What every window shows, in words, and the end of what the app printed. The pictures are saved under `name`. */
  async describe(name: string): Promise<string> {
    const pages = this.#browser?.contexts().flatMap((context) => context.pages()) ?? [];
    const windows = pages.map(async (page, index) => {
      const file = name.replace(/[^a-z0-9]+/gi, '-').slice(0, 60);
      await this.screenshot(`${file}-${index + 1}`, page).catch(() => {});
      const shown = await page.locator('body').ariaSnapshot({ timeout: 5_000 }).catch(String);
      const focus = await page.evaluate(() => document.activeElement?.outerHTML.slice(0, 200)).catch(String);
      return `${page.url()}\nfocus: ${focus}\n${shown.slice(0, 6_000)}`;
    });
    return [...(await Promise.all(windows)), this.#log.slice(-3_000)].join('\n\n');
  }

  /**
   * Quits as a person would, or when it gets `signal`, and makes sure that nothing of the app still runs. Its home
   * folder stays until `stop`, for an app that starts there again.
   */
  async quit(signal?: NodeJS.Signals): Promise<void> {
    if (signal) this.#process.kill(signal);
    else await this.desktop.quit();
    const late = sleep(PATIENCE_MS, 'late' as const, { ref: false });
    const code = await Promise.race([this.#ended, late]);
    if (code !== 0) {
      const box = code === 'late' ? (await this.desktop.dialogs()).at(-1)?.message : undefined;
      const asked = box ? ` Its last box said: "${box}"` : '';
      throw new Error(`The app didn't quit cleanly (${code}).${asked} It printed:\n${this.#log}`);
    }
    const left = await this.#left();
    if (left.length > 0) throw new Error(`These processes outlived the app:\n${left.join('\n')}`);
    await this.#end();
  }

  /** Kills the app in the middle of whatever it does. Its home folder stays until `stop`. */
  async crash(): Promise<void> {
    this.#process.kill('SIGKILL');
    await this.#end();
  }

  /** What still runs after a moment: the browser ends a little after the app, and writes until then. */
  async #left(): Promise<string[]> {
    for (let i = 0; i < 300 && processesOf(this.home).length > 0; i++) await sleep(50);
    return processesOf(this.home);
  }

  /** Ends whatever still runs, without questions, and removes the home folder if it was made for it. */
  async stop(): Promise<void> {
    await this.#end();
    if (this.#ownHome) rmSync(this.home, { recursive: true, force: true, maxRetries: 10 });
  }

  async #end(): Promise<void> {
    if (this.#stopped) return;
    this.#stopped = true;
    await this.#browser?.close().catch(() => {});
    if (this.#process.exitCode === null) this.#process.kill('SIGTERM');
    const hung = setTimeout(() => this.#process.kill('SIGKILL'), 5_000);
    await this.#ended;
    clearTimeout(hung);
    await this.#left();
    if (this.#ownCloud) await this.cloud.close();
  }
}
