import type { MainWindowRequests } from '@/common/channels/shell';
import { SESSION_COOKIE } from '@/common/session-cookie';
import type { BrowserWindow, Session } from '@/desktop/runtime';
import { app, Menu, shell } from '@/desktop/runtime';
import { clearQuarnPreviewUrls, installQuarnPreviewHeaderBridge } from '@/quarn/host/preview-headers';
import { installExternalHttpForwarder } from '@/quarn/host/preview-http-forward';
import { answerPages } from '@/system/page-channels';
import { createAppWindow } from './app-window';
import { applicationMenu } from './application-menu';
import { push } from './channels/register';
import { pageKey } from './page-interceptor';
import { publicFile } from './public-files';
import { askBeforeLosing, closeWhateverItHolds, mayLeave, registerUnsavedChannels } from './unsaved-work';
import { areDeveloperToolsEnabled, windowOpenRule } from './window-open.pure';

const DOCUMENTATION = process.env.NEXT_PUBLIC_BRIMLET_DOCS_URL;

let mainWindow: BrowserWindow | undefined;
let whenOpened: (window: BrowserWindow) => void = () => {};

/** Called with every main window, the one that is open and those after it: it can be closed and opened again. */
export function onMainWindowOpened(callback: (window: BrowserWindow) => void): void {
  whenOpened = callback;
  if (mainWindow) callback(mainWindow);
}

export function getMainWindow(): BrowserWindow | undefined {
  return mainWindow;
}

export function closeMainWindow(): void {
  mainWindow?.close();
  mainWindow = undefined;
}

/** Registered once: the window can be created again, a channel can't. */
export function registerMainWindowChannels(): void {
  answerPages<MainWindowRequests>({
    'window:is-full-screen': () => mainWindow?.isFullScreen() ?? false,
    'window:page-key': () => pageKey,
  });
  registerUnsavedChannels(getMainWindow);
}

/** Brings the window in front, wherever it was put away. */
export function showMainWindow(): void {
  if (!mainWindow || mainWindow.isDestroyed()) return;
  if (mainWindow.isMinimized()) mainWindow.restore();
  if (!mainWindow.isVisible()) mainWindow.show();
  mainWindow.focus();
}

/** Shows a route of the app in front of the user, in a new window if there is none. */
export function openInMainWindow(localhostUrl: string, path: string): void {
  if (!mainWindow) return void createMainWindow(localhostUrl, path);
  push(mainWindow, 'shell:navigate', path);
  showMainWindow();
}

/** Creates the app's one large window and resolves when its first page has loaded. */
export async function createMainWindow(localhostUrl: string, path?: string): Promise<BrowserWindow> {
  const window = createAppWindow({
    width: 1600,
    height: 800,
    title: 'Brimlet',
    titleBarStyle: 'hiddenInset',
    backgroundColor: '#FFFFFF',
    show: false,
    icon: publicFile('brimlet.png'),
  });
  mainWindow = window;
  allowPaymentPopups(window);
  askBeforeLosing(window);

  // Apps forbid being framed; the previews that this window's pages register are let in.
  const { session, id: pageId } = window.webContents;
  const removeForwarder = installExternalHttpForwarder(session, localhostUrl);
  const removeHeaderBridge = installQuarnPreviewHeaderBridge(session, localhostUrl);

  // The page leaves room for the inset window buttons, which are gone in full screen.
  const tellFullScreen = () => push(window, 'window:full-screen-changed', window.isFullScreen());
  window.on('enter-full-screen', tellFullScreen);
  window.on('leave-full-screen', tellFullScreen);
  window.once('ready-to-show', () => window.show());
  window.once('closed', () => {
    clearQuarnPreviewUrls(pageId);
    removeHeaderBridge();
    removeForwarder();
    if (mainWindow === window) mainWindow = undefined;
  });

  Menu.setApplicationMenu(
    Menu.buildFromTemplate(
      applicationMenu({
        platform: process.platform,
        developerTools: areDeveloperToolsEnabled(app.isPackaged),
        openDaemonMonitor: () => push(mainWindow, 'shell:navigate', '/settings/daemon-monitor'),
        openContact: () => push(mainWindow, 'shell:navigate', '/contact'),
        ...(DOCUMENTATION && { openDocumentation: () => void shell.openExternal(DOCUMENTATION) }),
      }),
    ),
  );

  whenOpened(window);
  await app.whenReady();
  await window.loadURL(`${localhostUrl}${path ?? (await firstPath(session, localhostUrl))}`).then(
    () => console.log(`[APP] Loaded ${localhostUrl}`),
    (error) => console.error(`[APP] Could not load ${localhostUrl}:`, error),
  );
  return window;
}

/** Who is signed in doesn't wait for the first page to find that out and lead on. */
async function firstPath({ cookies }: Session, url: string): Promise<string> {
  const kept = await cookies.get({ url });
  return kept.some(({ name }) => name.startsWith(SESSION_COOKIE)) ? '/home' : '/';
}

/** Before the app ends; its window may hold something that isn't saved. */
export const mayLoseUnsaved = () => mayLeave(mainWindow, showMainWindow);

function allowPaymentPopups(window: BrowserWindow): void {
  window.webContents.on('did-create-window', closeWhateverItHolds);
  window.webContents.setWindowOpenHandler(({ url, features }) => {
    const rule = windowOpenRule(url, features);
    if (rule.open === 'browser') void shell.openExternal(url);
    if (rule.open !== 'payment') return { action: 'deny' };
    return {
      action: 'allow',
      overrideBrowserWindowOptions: {
        width: rule.width,
        height: rule.height,
        parent: window,
        modal: true,
        resizable: false,
        minimizable: false,
        maximizable: false,
        webPreferences: {
          preload: undefined,
          contextIsolation: true,
          nodeIntegration: false,
          devTools: areDeveloperToolsEnabled(app.isPackaged),
        },
      },
    };
  });
}
