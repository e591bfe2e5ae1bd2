import { BrowserWindow, session } from './desktop';

export interface PageWindowEvents {
  console?(message: { level: string; text: string; source: string; line: number }): void;
  /** A document that didn't load: the page itself, or one framed in it. */
  loadFailed?(failure: { code: number; description: string; url: string; isMainFrame: boolean }): void;
  requestDone?(request: { status: number; url: string }): void;
}

export interface PageWindow {
  /** Rejects when the page doesn't load. */
  load(url: string): Promise<void>;
  loadFile(path: string): Promise<void>;
  title(): string;
  /** A PNG of what the window would show, scaled down to `width` if given. */
  capture(width?: number): Promise<Buffer>;
  close(): void;
}

let opened = 0;

/**
 * Opens a page that nobody sees, to find out how it fares. It is code that a model wrote: it runs in
 * a sandbox with a session of its own that leaves nothing behind, and never gets the window objects.
 * Whoever opens one closes it.
 */
export function openPageWindow(
  size: { width: number; height: number },
  events: PageWindowEvents = {},
): PageWindow {
  const own = session.fromPartition(`page-window-${++opened}`);
  const window = new BrowserWindow({
    ...size,
    useContentSize: true,
    show: false,
    webPreferences: {
      session: own,
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      webSecurity: true,
      backgroundThrottling: false,
    },
  });
  const { webContents } = window;
  webContents.setWindowOpenHandler(() => ({ action: 'deny' }));

  webContents.on('console-message', ({ level, message, sourceId, lineNumber }) =>
    events.console?.({ level, text: message, source: sourceId, line: lineNumber }),
  );
  webContents.on('did-fail-load', (_event, code, description, url, isMainFrame) =>
    events.loadFailed?.({ code, description, url, isMainFrame }),
  );
  if (events.requestDone) {
    own.webRequest.onCompleted(({ statusCode, url }) => events.requestDone?.({ status: statusCode, url }));
  }

  return {
    load: (url) => window.loadURL(url),
    loadFile: (path) => window.loadFile(path),
    title: () => webContents.getTitle(),
    async capture(width) {
      const image = await webContents.capturePage();
      return (width ? image.resize({ width }) : image).toPNG();
    },
    close() {
      if (!window.isDestroyed()) window.destroy();
    },
  };
}
