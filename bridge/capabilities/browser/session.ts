import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import type { Browser, BrowserContext, BrowserType, LaunchOptions, Page } from 'playwright-core';
import { autoInjectBorder, cleanupBorderListener, removeAgentBorder } from './border';
import { detectDefaultBrowser, NoBrowserForAutomationError, resolveChromiumTarget } from './discovery';
import { inTime } from './in-time';
import { listenToPages } from './page-events';
import { COPIED_PROFILE, cleanupTempProfileDirs, cloneProfileToTemp, makeTempProfile } from './profiles';
import {
  beginSession,
  belongsToOwner,
  browserSession,
  type Engine,
  forgetBrowser,
  makeCurrent,
  openPage,
  pagesOf,
  type StandardBrowser,
} from './state';

const VIEWPORT = { width: 1280, height: 900 };

/** Loaded with the first call: most starts of the app never need it. */
const engines = async (): Promise<Readonly<Record<string, BrowserType>>> => {
  const { chromium, firefox, webkit } = await import('playwright-core');
  return { chromium, firefox, webkit };
};

/** Whoever calls while the work is under way shares its outcome. */
function shared<T>(work: () => Promise<T>) {
  let running: Promise<T> | undefined;
  return {
    run(): Promise<T> {
      running ??= work().finally(() => {
        running = undefined;
      });
      return running;
    },
    /** Resolves when nothing is under way, however that ended. */
    idle: async () => void (await running?.catch(() => {})),
  };
}

const launch = shared(doLaunchBrowser);
const newContext = shared(async () => {
  const browser = await ensureBrowser();
  if (!browserSession.browserContext) {
    browserSession.browserContext = await browser.newContext({ viewport: VIEWPORT });
    listenToPages(browserSession.browserContext);
  }
  return browserSession.browserContext;
});
const nextPage = shared(async () => {
  const context = await ensureContext();
  const [page] = pagesOf(context);
  return page ? goOnIn(page) : openTab(context);
});

async function goOnIn(page: Page): Promise<Page> {
  makeCurrent(page);
  if (browserSession.borderActive) await autoInjectBorder(page);
  return page;
}

async function openTab(context: BrowserContext): Promise<Page> {
  const page = await context.newPage();
  browserSession.agentTabs.add(page);
  return goOnIn(page);
}

/** The session's browser; one that isn't there is started. */
export const ensureBrowser = async (): Promise<Browser> =>
  browserSession.browserInstance?.isConnected() ? browserSession.browserInstance : launch.run();

export const ensureContext = async (): Promise<BrowserContext> =>
  browserSession.browserContext ?? newContext.run();

/** The current page. A missing browser, context or page is no reason to fail: each is made. */
export const getPage = async (): Promise<Page> => openPage() ?? nextPage.run();

/** The page on which an address may open: what the owner has in their own tabs stays there. */
export async function getPageToNavigate(): Promise<Page> {
  const page = await getPage();
  return belongsToOwner(page) ? openTab(await ensureContext()) : page;
}

async function doLaunchBrowser(): Promise<Browser> {
  forgetBrowser();
  const { executablePath, userDataDir, profileDirectory, headless, lastingProfile } = wishes();
  const { engine, browserId } = await chooseEngine();
  browserSession.currentEngine = engine;
  const launcher = (await engines())[engine]!;
  const target = !executablePath && engine === 'chromium' ? resolveChromiumTarget(browserId) : undefined;
  const options: LaunchOptions = {
    executablePath: executablePath ?? target?.executablePath,
    headless: headless ?? !hasDisplay(),
    // It opens pages of strangers. Only the superuser's browser can't shut them in.
    chromiumSandbox: process.getuid?.() !== 0,
    // The app itself decides what a signal ends; the browser goes with it either way.
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
  };
  const facts = [
    `engine: ${engine}`,
    target && `browser: ${target.name}`,
    options.executablePath && `path: ${options.executablePath}`,
    options.headless && 'headless',
  ];
  console.log(`[browser] Launching browser (${facts.filter(Boolean).join(', ')})`);

  const farewell = 'Browser disconnected';
  if (!userDataDir && !executablePath && !lastingProfile) {
    const browser = await launcher.launch(options);
    beginSession({ browser, farewell });
    return browser;
  }
  // Never the profile that the owner's own browser may have open.
  try {
    let folder: string;
    if (userDataDir) {
      folder = await cloneProfileToTemp(userDataDir, engine, profileDirectory);
      console.log(`[browser] Using cloned profile: ${folder} (source: ${userDataDir})`);
      // Copied sign-ins open only with the key of the owner's keychain.
      options.ignoreDefaultArgs = ['--use-mock-keychain', '--password-store=basic'];
      // What is copied along still names the profile that the owner used last, which the copy doesn't have.
      if (engine === 'chromium') options.args = [`--profile-directory=${COPIED_PROFILE}`];
    } else if (lastingProfile) {
      folder = lastingProfile;
      await mkdir(folder, { recursive: true, mode: 0o700 });
      console.log(`[browser] Using the project's own profile: ${folder}`);
    } else {
      folder = await makeTempProfile();
      console.log(`[browser] Using fresh temp profile (no source to clone): ${folder}`);
    }
    const context = await launcher.launchPersistentContext(folder, { ...options, viewport: VIEWPORT });
    listenToPages(context);
    const browser = context.browser()!;
    const page = context.pages()[0] ?? (await context.newPage());
    beginSession({ browser, context, page, farewell, onEnd: () => void cleanupTempProfileDirs() });
    await autoInjectBorder(page);
    return browser;
  } catch (error) {
    await cleanupTempProfileDirs();
    throw error;
  }
}

/** An agent that names a browser or a profile gets that one; for anything else the owner's choice stands. */
function wishes(): StandardBrowser {
  const { launchOverrides: asked, standard } = browserSession;
  const headless = asked.headless ?? standard.headless;
  return asked.engine || asked.executablePath || asked.userDataDir
    ? { ...asked, headless }
    : { ...standard, headless };
}

async function chooseEngine(): Promise<{ engine: Engine; browserId?: string }> {
  const { engine: wanted, executablePath } = wishes();
  const standard = await detectDefaultBrowser();
  const engine = wanted ?? (executablePath ? 'chromium' : standard.engine);
  const all = await engines();
  if (!Object.hasOwn(all, engine)) {
    throw new Error(`Unknown browser engine "${engine}". Valid engines: ${Object.keys(all).join(', ')}`);
  }
  if (engine === 'chromium' || engineBuildInstalled(all[engine]!)) {
    return { ...standard, engine: engine as Engine };
  }
  if (wanted) {
    throw new NoBrowserForAutomationError(
      `The "${engine}" engine was requested, but Brimlet only ships automation for Chrome-based browsers. The automation library's own ${engine} build is not on this machine, and the app does not download one. Use Chrome, Edge, Brave, Arc, Vivaldi or Opera instead.`,
    );
  }
  console.log(
    `[browser] Default browser uses the ${engine} engine, which cannot be driven — falling back to an installed Chrome-based browser.`,
  );
  return { engine: 'chromium' };
}

function engineBuildInstalled(launcher: BrowserType): boolean {
  try {
    return existsSync(launcher.executablePath());
  } catch {
    return false;
  }
}

/** Without one no window can open. */
const hasDisplay = () =>
  process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/** Joins a browser that somebody else has started. */
export async function joinBrowser(endpoint: string, farewell: string): Promise<Browser> {
  const { chromium } = await engines();
  // Its owner goes on using it, so nothing about its pages or downloads may change.
  const browser = await chromium!.connectOverCDP(endpoint, { noDefaults: true });
  const [context] = browser.contexts();
  // Questions that pages ask are the owner's to answer; unheard ones would be dismissed.
  context?.on('dialog', () => {});
  beginSession({ browser, context, page: context?.pages()[0], isOwners: true, farewell });
  return browser;
}

/** Ends the session: a browser that was started for it is closed, one that was joined goes on. Never fails. */
export async function closeBrowser(): Promise<void> {
  // One that is still starting would stay behind.
  await launch.idle();
  browserSession.borderActive = false;
  cleanupBorderListener();
  const page = openPage();
  const { browserInstance, isOwners } = browserSession;
  if (page && isOwners) await inTime(1_000, removeAgentBorder(page)).catch(() => {});
  forgetBrowser();
  await browserInstance?.close().catch(() => {});
  browserSession.currentEngine = 'chromium';
  browserSession.launchOverrides = {};
  await cleanupTempProfileDirs();
}
