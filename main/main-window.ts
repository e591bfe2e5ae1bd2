import { unframedAddress } from '@/common/apps/preview-address.pure';
import type { MainWindowRequests } from '@/common/channels/shell';
import { SESSION_COOKIE } from '@/common/session-cookie';
import type { BrowserWindow, Session } from '@/desktop/runtime';
import { app, Menu, screen, shell } from '@/desktop/runtime';
import { closeWhateverItHolds } from '@/desktop/windows';
import { clearQuarnPreviewUrls, installQuarnPreviewHeaderBridge } from '@/quarn/host/preview-headers';
import { installExternalHttpForwarder } from '@/quarn/host/preview-http-forward';
import { answerPages } from '@/system/page-channels';
import type { AppWindows } from './app-window';
import { applicationMenu } from './application-menu';
import { push } from './channels/register';
import { offerContextMenu } from './context-menu';
import { pageKey } from './page-interceptor';
import { publicFile } from './public-files';
import type { Quit } from './quit';
import { UnsavedWork } from './unsaved-work';
import { areDeveloperToolsEnabled, windowOpenRule } from './window-open.pure';

const DOCUMENTATION = process.env.NEXT_PUBLIC_BRIMLET_DOCS_URL;

const WIDTH = 1600;
const HEIGHT = 800;

/** The app's one large window. It can be closed and opened again. */
export class MainWindow {
  private window: BrowserWindow | undefined;
  private readonly unsaved: UnsavedWork;
  private whenOpened: (window: BrowserWindow) => void = () => {};

  constructor(
    private readonly windows: AppWindows,
    quit: Quit,
  ) {
    this.unsaved = new UnsavedWork(quit);
  }

  /** Called with every main window, the one that is open and those after it. */
  onMainWindowOpened(callback: (window: BrowserWindow) => void): void {
    this.whenOpened = callback;
    if (this.window) callback(this.window);
  }

  getMainWindow(): BrowserWindow | undefined {
    return this.window;
  }

  closeMainWindow(): void {
    this.window?.close();
    this.window = undefined;
  }

  /** Registered once: the window can be created again, a channel can't. */
  registerMainWindowChannels(): void {
    answerPages<MainWindowRequests>({
      'window:is-full-screen': () => this.window?.isFullScreen() ?? false,
      'window:is-read-aloud': () => app.accessibilitySupportEnabled,
      'window:page-key': () => pageKey,
    });
    app.on('accessibility-support-changed', (_event, on) =>
      push(this.window, 'window:read-aloud-changed', on),
    );
    this.unsaved.registerUnsavedChannels(() => this.window);
  }

  /** Brings the window in front, wherever it was put away. */
  showMainWindow(): void {
    const { window } = this;
    if (!window || window.isDestroyed()) return;
    if (window.isMinimized()) window.restore();
    // On a Mac also one that can be seen: `focus` alone leaves it behind the windows of another application. On Windows that
    // would take it from the half of the screen where its owner put it.
    if (process.platform === 'darwin' || !window.isVisible()) window.show();
    window.focus();
  }

  /** Shows a route of the app in front of the user, in a new window if there is none. */
  openInMainWindow(path: string): void {
    if (!this.window) return void this.createMainWindow(path);
    push(this.window, 'shell:navigate', path);
    this.showMainWindow();
  }

  /** Creates the window and resolves when its first page has loaded. */
  async createMainWindow(path?: string): Promise<BrowserWindow> {
    const { localhostUrl } = this.windows;
    // Systems let a window be larger than a laptop's screen. Its message field would lie behind the taskbar.
    const room = screen.getPrimaryDisplay().workAreaSize;
    const window = this.windows.createAppWindow({
      width: Math.min(WIDTH, room.width),
      height: Math.min(HEIGHT, room.height),
      title: 'Brimlet',
      titleBarStyle: 'hiddenInset',
      backgroundColor: '#FFFFFF',
      show: false,
      icon: publicFile('brimlet.png'),
    });
    this.window = window;
    decideOpenedWindows(window, localhostUrl);
    this.unsaved.askBeforeLosing(window);

    // Apps forbid being framed; the previews that this window's pages register are let in.
    const { session, id: pageId } = window.webContents;
    const removeForwarder = installExternalHttpForwarder(session, localhostUrl);
    const removeHeaderBridge = installQuarnPreviewHeaderBridge(session, localhostUrl);

    // The page leaves room for the inset window buttons, which are gone in full screen.
    const tellFullScreen = () => push(window, 'window:full-screen-changed', window.isFullScreen());
    window.on('enter-full-screen', tellFullScreen);
    window.on('leave-full-screen', tellFullScreen);
    // The side buttons of a mouse: only browsers follow them by themselves.
    window.on('app-command', (_event, command) => {
      const { navigationHistory } = window.webContents;
      if (command === 'browser-backward') navigationHistory.goBack();
      if (command === 'browser-forward') navigationHistory.goForward();
    });
    window.once('ready-to-show', () => window.show());
    window.once('closed', () => {
      clearQuarnPreviewUrls(pageId);
      removeHeaderBridge();
      removeForwarder();
      if (this.window === window) this.window = undefined;
    });

    Menu.setApplicationMenu(
      Menu.buildFromTemplate(
        applicationMenu({
          platform: process.platform,
          developerTools: areDeveloperToolsEnabled(app.isPackaged),
          openDaemonMonitor: () => this.openInMainWindow('/settings/daemon-monitor'),
          openContact: () => this.openInMainWindow('/contact'),
          openSettings: () => this.openInMainWindow('/settings/general'),
          ...(DOCUMENTATION && { openDocumentation: () => void shell.openExternal(DOCUMENTATION) }),
        }),
      ),
    );

    this.whenOpened(window);
    await app.whenReady();
    await this.windows.loadPage(window, path ?? (await firstPath(session, localhostUrl))).then(
      () => console.log(`[APP] Loaded ${localhostUrl}`),
      (error) => console.error(`[APP] Could not load ${localhostUrl}:`, error),
    );
    return window;
  }

  /** Before the app ends; its window may hold something that isn't saved. */
  mayLoseUnsaved(): true | Promise<boolean> {
    return this.unsaved.mayLeave(this.window, () => this.showMainWindow());
  }
}

/** Who is signed in doesn't wait for the first page to find that out and lead on. */
async function firstPath({ cookies }: Session, url: string): Promise<string> {
  const kept = await cookies.get({ url });
  return kept.some(({ name }) => name.startsWith(SESSION_COOKIE)) ? '/home' : '/';
}

function decideOpenedWindows(window: BrowserWindow, localhostUrl: string): void {
  window.webContents.on('did-create-window', (popup) => {
    closeWhateverItHolds(popup);
    offerContextMenu(popup);
  });
  window.webContents.setWindowOpenHandler(({ url, features, referrer }) => {
    const rule = windowOpenRule(url, features, localhostUrl);
    if (rule.open === 'browser') void shell.openExternal(unframedAddress(url));
    // A link that was pressed with Ctrl or the middle button leads on as ever. Pages inside this one have no say in that.
    if (rule.open === 'page' && URL.parse(referrer.url)?.origin === localhostUrl)
      push(window, 'shell:navigate', rule.path);
    if (rule.open !== 'payment') return { action: 'deny' };
    return {
      action: 'allow',
      overrideBrowserWindowOptions: {
        width: rule.width,
        height: rule.height,
        parent: window,
        // On a Mac it would hang on this one, without a button that closes it.
        modal: process.platform !== 'darwin',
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
