import { once } from 'node:events';
import { BrowserWindow, type NativeImage, session, type WebContents } from '@/desktop/runtime';
import { closeWhateverItHolds } from '@/desktop/windows';
import type { OpenPageWindow } from '@/quarn/daemon/server/types';

/** A page that has loaded draws itself within moments, if it ever does. */
const PAINT_MS = 5_000;
/** Enough to see how a page ends up; each picture costs time. */
const PICTURES_PER_SECOND = 10;

/**
 * Opens pages that nobody sees. Each is code that a model wrote: it runs in a sandbox with a session of its own that
 * leaves nothing behind, never gets the window objects, and reaches the person neither by sound nor by a box or a
 * download.
 */
export function pageWindows(): OpenPageWindow {
  /** Sessions live as long as the app, so that of a closed window is emptied and used again. */
  const free: string[] = [];
  let made = 0;

  return (size, events = {}) => {
    const partition = free.pop() ?? `page-window-${++made}`;
    const own = session.fromPartition(partition);
    own.setPermissionRequestHandler((_page, _permission, answer) => answer(false));
    own.setPermissionCheckHandler(() => false);
    own.removeAllListeners('will-download').on('will-download', (event) => event.preventDefault());
    const window = new BrowserWindow({
      ...size,
      useContentSize: true,
      // A Mac would cut an upright page off at the height of its screen.
      enableLargerThanScreen: true,
      show: false,
      webPreferences: {
        session: own,
        sandbox: true,
        contextIsolation: true,
        nodeIntegration: false,
        webSecurity: true,
        backgroundThrottling: false,
        disableDialogs: true,
        // A window that was never on the screen has no picture otherwise.
        offscreen: true,
      },
    });
    closeWhateverItHolds(window);
    const { webContents } = window;
    webContents.setAudioMuted(true);
    webContents.setFrameRate(PICTURES_PER_SECOND);
    let last: NativeImage | undefined;
    webContents.on('paint', (_event, _changed, image) => {
      last = image;
    });
    webContents.on('did-navigate', () => {
      last = undefined;
    });
    webContents.setWindowOpenHandler(() => ({ action: 'deny' }));

    webContents.on('console-message', ({ level, message, sourceId, lineNumber }) =>
      events.console?.({ level, text: message, source: sourceId, line: lineNumber }),
    );
    webContents.on('did-fail-load', (_event, code, description, url, isMainFrame) =>
      events.loadFailed?.({ code, description, url, isMainFrame }),
    );
    own.webRequest.onCompleted(
      events.requestDone ? ({ statusCode, url }) => events.requestDone?.({ status: statusCode, url }) : null,
    );

    return {
      load: (url) => window.loadURL(url).catch((error) => goOn(webContents, error)),
      loadFile: (path) => window.loadFile(path),
      title: () => webContents.getTitle(),
      async capture(width) {
        if (!last) await once(webContents, 'paint', { signal: AbortSignal.timeout(PAINT_MS) });
        const image = last!;
        return (width ? image.resize({ width }) : image).toPNG();
      },
      close() {
        if (window.isDestroyed()) return;
        window.destroy();
        own.webRequest.onCompleted(null);
        void Promise.all([own.clearStorageData(), own.clearCache()]).then(
          () => free.push(partition),
          () => {},
        );
      },
    };
  };
}

/** A page that leads to another one at once, such as a sign-in, breaks its own loading off: the other one counts. */
async function goOn(page: WebContents, error: { code?: string }): Promise<void> {
  if (error.code !== 'ERR_ABORTED') throw error;
  if (page.isLoading()) await once(page, 'did-stop-loading');
}
