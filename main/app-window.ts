import { join } from 'node:path';
import type { BrowserWindowConstructorOptions, Session } from '@/desktop/runtime';
import { app, BrowserWindow, shell } from '@/desktop/runtime';
import type { PageServer } from './page-server';
import { areDeveloperToolsEnabled, isWebAddress } from './window-open.pure';

let pages: Pick<PageServer, 'localhostUrl' | 'createInterceptor'> | undefined;

/** Tells all windows where the app's pages come from. Once, before the first window. */
export function servePagesFrom(server: Pick<PageServer, 'localhostUrl' | 'createInterceptor'>): void {
  pages = server;
}

let whenPutAway = () => {};

/** Called after any of the app's windows was hidden or closed. */
export function onWindowPutAway(callback: () => void): void {
  whenPutAway = callback;
}

/**
 * A window for the app's own pages. It has the window objects, so it never leaves the page server's
 * address: whatever leads elsewhere opens in the user's browser.
 */
export function createAppWindow(options: BrowserWindowConstructorOptions): BrowserWindow {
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
    if (pages && URL.canParse(url) && new URL(url).origin === pages.localhostUrl) return;
    event.preventDefault();
    if (isWebAddress(url)) void shell.openExternal(url);
  };
  contents.on('will-navigate', (event) => stay(event, event.url));
  contents.on('will-redirect', (event) => event.isMainFrame && stay(event, event.url));
  contents.setWindowOpenHandler(() => ({ action: 'deny' }));

  const release = holdPages(contents.session);
  window.once('closed', release);
  const tell = () => setImmediate(() => whenPutAway());
  window.on('hide', tell);
  window.once('closed', tell);
  return window;
}

/** The session hook is shared: the command deck goes on when the main window has closed. */
const held = new Map<Session, { windows: number; remove: () => void }>();

function holdPages(session: Session): () => void {
  const hold = held.get(session) ?? { windows: 0, remove: pages?.createInterceptor(session) ?? (() => {}) };
  hold.windows++;
  held.set(session, hold);
  return () => {
    if (--hold.windows > 0) return;
    held.delete(session);
    hold.remove();
  };
}
