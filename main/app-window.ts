import { join } from 'node:path';
import type { BrowserWindowConstructorOptions, Session } from '@/desktop/runtime';
import { app, BrowserWindow, shell } from '@/desktop/runtime';
import { closeWhateverItHolds } from '@/desktop/windows';
import { offerContextMenu } from './context-menu';
import { loadAgainWhenLost } from './lost-page';
import type { PageServer } from './page-server';
import { areDeveloperToolsEnabled, opensInBrowser } from './window-open.pure';

const FLOATING_TYPES: NodeJS.Dict<string> = {
  // Only such a window may lie over the full screen of another application.
  darwin: 'panel',
  // The list of windows leaves no other kind out: `skipTaskbar` isn't for Linux.
  linux: 'toolbar',
};

/** Makes the windows for the app's own pages. */
export class AppWindows {
  /** The session hook is shared: the command deck goes on when the main window has closed. */
  private readonly held = new Map<Session, { windows: number; remove: () => void }>();
  private whenPutAway = () => {};
  private readonly floating = new Set<BrowserWindow>();
  private whenFloating = () => {};

  /** Where the app's pages come from. */
  readonly localhostUrl: string;

  constructor(private readonly pages: Pick<PageServer, 'localhostUrl' | 'createInterceptor'>) {
    this.localhostUrl = pages.localhostUrl;
  }

  /** Called after any of the app's windows was hidden or closed. */
  onWindowPutAway(callback: () => void): void {
    this.whenPutAway = callback;
  }

  /**
   * A window for the app's own pages. It has the window objects, so it never leaves the page server's
   * address: whatever leads elsewhere opens in the user's browser.
   */
  createAppWindow(options: BrowserWindowConstructorOptions): BrowserWindow {
    const window = new BrowserWindow({
      ...options,
      webPreferences: {
        preload: join(import.meta.dirname, 'preload.cjs'),
        contextIsolation: true,
        nodeIntegration: false,
        webSecurity: process.env.NODE_ENV !== 'development',
        devTools: areDeveloperToolsEnabled(app.isPackaged),
        ...options.webPreferences,
      },
    });
    const contents = window.webContents;
    const stay = (event: { preventDefault(): void }, url: string) => {
      if (URL.canParse(url) && new URL(url).origin === this.localhostUrl) return;
      event.preventDefault();
      if (opensInBrowser(url)) void shell.openExternal(url);
    };
    contents.on('will-navigate', (event) => stay(event, event.url));
    contents.on('will-redirect', (event) => event.isMainFrame && stay(event, event.url));
    contents.setWindowOpenHandler(() => ({ action: 'deny' }));

    loadAgainWhenLost(window);
    offerContextMenu(window);

    const release = this.holdPages(contents.session);
    window.once('closed', release);
    const tell = () => setImmediate(() => this.whenPutAway());
    window.on('hide', tell);
    window.once('closed', tell);
    return window;
  }

  /** A window that lies over the user's other work and shows nothing but what its page draws. Whoever makes it shows it. */
  createFloatingWindow(options: BrowserWindowConstructorOptions): BrowserWindow {
    const window = this.createAppWindow({
      show: false,
      type: FLOATING_TYPES[process.platform],
      frame: false,
      transparent: true,
      backgroundColor: '#00000000',
      minimizable: false,
      maximizable: false,
      skipTaskbar: true,
      alwaysOnTop: true,
      // Its buttons are pressed from within other applications. On a Mac the first press would only bring it the keyboard.
      acceptFirstMouse: true,
      ...options,
    });
    closeWhateverItHolds(window);
    // All pages share how far the user has zoomed in, and this window is only as large as what its page draws.
    window.webContents.on('dom-ready', () => window.webContents.setZoomMode('disabled'));
    this.floating.add(window);
    window.on('show', () => this.whenFloating());
    window.once('closed', () => this.floating.delete(window));
    return window;
  }

  /** Those that can be seen. */
  floatingWindows(): BrowserWindow[] {
    return [...this.floating].filter((window) => window.isVisible());
  }

  /** Called when one of them comes up. */
  onFloatingWindowShown(callback: () => void): void {
    this.whenFloating = callback;
  }

  /** Shows a page of the app in one of these windows. */
  loadPage(window: BrowserWindow, path: string): Promise<void> {
    return window.loadURL(`${this.localhostUrl}${path}`);
  }

  private holdPages(session: Session): () => void {
    const hold = this.held.get(session) ?? { windows: 0, remove: this.pages.createInterceptor(session) };
    hold.windows++;
    this.held.set(session, hold);
    return () => {
      if (--hold.windows > 0) return;
      this.held.delete(session);
      hold.remove();
    };
  }
}

/** Wherever the user is: on every workspace, and over applications that fill the screen. */
export function keepOverEverything(window: BrowserWindow): void {
  window.setAlwaysOnTop(true, 'screen-saver');
  // Otherwise macOS takes the app for one without windows of its own, and its icon and menus away.
  const options = { visibleOnFullScreen: true, skipTransformProcessType: true };
  window.setVisibleOnAllWorkspaces(true, options);
}
