import type { Browser, BrowserContext, CDPSession, Page } from 'playwright-core';
import type { RefEntry } from './ax-tree.pure';
import { forgetPageEvents } from './page-events';

export type Engine = 'chromium' | 'firefox' | 'webkit';

/** How the browser is started. It holds until the session is closed, also for a browser that ended by itself. */
export interface LaunchOverrides {
  engine?: string;
  executablePath?: string;
  /** A browser's data folder, whose sign-ins are copied. */
  userDataDir?: string;
  profileDirectory?: string;
  headless?: boolean;
}

/** How the owner wants the browser to be when an agent asks for nothing else. */
export interface StandardBrowser extends LaunchOverrides {
  /** Where sign-ins and cookies last. */
  lastingProfile?: string;
}

interface Session {
  browserInstance?: Browser;
  /** Where new pages open. */
  browserContext?: BrowserContext;
  /** What every call that names no tab works on. */
  activePage?: Page;
  /** What the refs of the last snapshot stand for. */
  refMap: ReadonlyMap<string, RefEntry>;
  currentEngine: Engine;
  launchOverrides: LaunchOverrides;
  standard: StandardBrowser;
  /** The browser is the owner's own, joined with their tabs in it. */
  isOwners: boolean;
  /** Tabs that were opened for agents. */
  agentTabs: WeakSet<Page>;
  borderActive: boolean;
  borderNavigationCleanup?: () => void;
}

/** The one browser session. All agents share it, those of this computer and those in the cloud. */
export const browserSession: Session = {
  refMap: new Map(),
  currentEngine: 'chromium',
  launchOverrides: {},
  standard: {},
  isOwners: false,
  agentTabs: new WeakSet(),
  borderActive: false,
};

interface Beginning {
  browser: Browser;
  context?: BrowserContext;
  page?: Page;
  isOwners?: boolean;
  /** Said in the log when the browser ends by itself. */
  farewell: string;
  onEnd?: () => void;
}

export function beginSession({ browser, context, page, isOwners = false, farewell, onEnd }: Beginning): void {
  forgetBrowser();
  Object.assign(browserSession, { browserInstance: browser, browserContext: context, isOwners });
  makeCurrent(page);
  browser.once('disconnected', () => {
    // It was closed, and the next one may already be there.
    if (browserSession.browserInstance !== browser) return;
    onEnd?.();
    console.log(`[browser] ${farewell}`);
    forgetBrowser();
  });
}

export function forgetBrowser(): void {
  forgetPageEvents();
  browserSession.borderNavigationCleanup = undefined;
  browserSession.browserInstance = undefined;
  browserSession.browserContext = undefined;
  browserSession.activePage = undefined;
  browserSession.isOwners = false;
  browserSession.refMap = new Map();
}

const devTools = new WeakMap<Page, Promise<CDPSession>>();

/** The line to a page that Chromium keeps for developers. One that is opened while the page hangs doesn't answer. */
export function devToolsOf(page: Page): Promise<CDPSession> {
  const opened = devTools.get(page) ?? page.context().newCDPSession(page);
  devTools.set(page, opened);
  return opened;
}

const watched = new WeakSet<Page>();
const crashed = new WeakSet<Page>();

/** The page that calls work on from now on; nothing leaves the choice to the next one. */
export function makeCurrent(page: Page | undefined): void {
  browserSession.activePage = page;
  if (!page || watched.has(page)) return;
  watched.add(page);
  devToolsOf(page).catch(() => {});
  // Scrolling moves what lies under the pointer. In the corner that is often a bar that stands still.
  const { width, height } = page.viewportSize() ?? { width: 1000, height: 700 };
  void page.mouse.move(width / 2, height / 2).catch(() => {});
  page.once('crash', () => {
    // Nothing can be done with it any more, not even open another address.
    crashed.add(page);
    if (browserSession.activePage === page) browserSession.activePage = undefined;
    if (!belongsToOwner(page)) void page.close().catch(() => {});
  });
}

export const pagesOf = (context: BrowserContext): Page[] =>
  context.pages().filter((page) => !crashed.has(page));

/** All open pages. A tab's index is its place in this list. */
export const getAllPages = (): Page[] => browserSession.browserInstance?.contexts().flatMap(pagesOf) ?? [];

/** The current page, unless it was closed. */
export const openPage = (): Page | undefined =>
  browserSession.activePage?.isClosed() === false ? browserSession.activePage : undefined;

/** Whether the tab is the owner's, in their own browser, with all they may have written there. */
export const belongsToOwner = (page: Page): boolean =>
  browserSession.isOwners && !browserSession.agentTabs.has(page);
