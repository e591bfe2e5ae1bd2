import { EventEmitter } from 'node:events';
import type {
  BrowserWindowConstructorOptions,
  Rectangle,
  BrowserWindow as RuntimeWindow,
  VisibleOnAllWorkspacesOptions,
  WebPreferences,
} from 'electron';
import type { PageTarget } from './browser';
import type { CdpSession } from './cdp';
import { preventable, requireReady, runtime, startedBrowser } from './runtime';
import { screen } from './screen';
import type { Session } from './session';
import { WebContents } from './web-contents';

type Members =
  | 'id'
  | 'getTitle'
  | 'getBounds'
  | 'setBounds'
  | 'getSize'
  | 'setSize'
  | 'getPosition'
  | 'setPosition'
  | 'getMinimumSize'
  | 'getMaximumSize'
  | 'isVisible'
  | 'isFocused'
  | 'isMinimized'
  | 'isMaximized'
  | 'isFullScreen'
  | 'isAlwaysOnTop'
  | 'isVisibleOnAllWorkspaces'
  | 'isModal'
  | 'isDestroyed';

type State = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

const openWindows = new Map<number, BrowserWindow>();
let focused: BrowserWindow | undefined;
let lastId = 0;

/** Where a window lies that can't be hidden and isn't shown. Hidden or not, its page is drawn and can measure itself. */
const OUT_OF_SIGHT = -20_000;

/** A window: its place and state kept here, its page a page of the browser. */
export class BrowserWindow extends EventEmitter implements Pick<RuntimeWindow, Members> {
  static getAllWindows = () => [...openWindows.values()];
  static getFocusedWindow = () => focused ?? null;
  static fromId = (id: number) => openWindows.get(id) ?? null;
  static fromWebContents = (page: unknown) =>
    BrowserWindow.getAllWindows().find(({ webContents }) => webContents === page) ?? null;
  /** Called when the last window has closed. */
  static onAllClosed: () => void = () => {};
  /** Called when a window that was to close stays. */
  static onCloseRefused: () => void = () => {};

  readonly id = ++lastId;
  readonly webContents: WebContents;
  readonly options: BrowserWindowConstructorOptions;

  #title: string;
  #bounds: Rectangle;
  #least: [number, number];
  #greatest: [number, number];
  #visible: boolean;
  /** It has a place of its own. Without one it stands in the middle of its display, however large that turns out. */
  #hasPlace: boolean;
  #state: State = 'normal';
  #onTop: { flag: boolean; level: string };
  #everywhere = false;
  #everywhereOptions: VisibleOnAllWorkspacesOptions = {};
  #parent: BrowserWindow | null;
  #destroyed = false;
  #painted = false;
  #withdrawn = false;
  /** What its window was told last. */
  #placed: Promise<unknown> = Promise.resolve();

  constructor(options: BrowserWindowConstructorOptions = {}, adopted?: PageTarget) {
    super();
    requireReady('Cannot create BrowserWindow before app is ready');
    this.setMaxListeners(0);
    this.options = options;
    const { width = 800, height = 600, minWidth = 0, minHeight = 0, maxWidth = 0, maxHeight = 0 } = options;
    this.#least = [minWidth, minHeight];
    this.#greatest = [maxWidth, maxHeight];
    this.#bounds = this.#within({ x: options.x ?? 0, y: options.y ?? 0, width, height });
    this.#hasPlace = options.x !== undefined && options.y !== undefined;
    this.#title = options.title ?? 'Electron';
    this.#visible = options.show !== false;
    this.#onTop = { flag: options.alwaysOnTop ?? false, level: 'floating' };
    this.#parent = (options.parent as unknown as BrowserWindow | undefined) ?? null;
    if (options.fullscreen) this.#state = 'fullscreen';

    const preferences: WebPreferences = options.webPreferences ?? {};
    this.webContents = new WebContents(preferences, (session) =>
      adopted ? Promise.resolve(adopted) : this.#open(session),
    );
    this.webContents.wasOnScreen = this.#visible;
    openWindows.set(this.id, this);
    this.#listen();
    void this.webContents.target.then(({ info }) => {
      pages.set(info.targetId, this);
      this.#place();
      this.#paintBackground();
    }, this.#gone);
    if (this.#visible) this.focus();
  }

  async #open(session: Session): Promise<PageTarget> {
    const { width, height } = this.#bounds;
    const started = await startedBrowser;
    const browserContextId = await session.browserContext();
    if (!runtime.headless && !browserContextId) return started.openAppWindow();
    return started.createTarget({ url: 'about:blank', newWindow: true, width, height, browserContextId });
  }

  #listen(): void {
    const page = this.webContents;
    const ready = () => {
      if (this.#painted || this.#destroyed) return;
      this.#painted = true;
      this.emit('ready-to-show');
    };
    page.on('first-paint', ready);
    // A page that draws nothing is ready too.
    page.on('did-finish-load', () => setTimeout(ready, 500).unref());
    page.on('page-title-updated', (event, title, explicit) => {
      this.emit('page-title-updated', event, title, explicit);
      if (!event.defaultPrevented) this.#title = title;
    });
    page.on('resized', () => void this.#follow());
    page.on('popup', (target: PageTarget) => this.#popup(target));
    page.once('destroyed', this.#gone);
  }

  /** Puts a page that this window's page opened to its owner. */
  async #popup(target: PageTarget): Promise<void> {
    const page = this.webContents;
    // The request to open is told by the page, the new page by the browser: either can come first.
    for (let i = 0; i < 20 && !page.lastOpen; i++) await new Promise((done) => setTimeout(done, 10));
    const { url = target.info.url, windowName = '', windowFeatures = [] } = page.lastOpen ?? {};
    page.lastOpen = undefined;
    const opener = page.mainFrame.framesInSubtree.find(({ id }) => id === target.info.openerFrameId);
    const answer = page.openHandler({
      url,
      frameName: windowName,
      features: windowFeatures.join(','),
      disposition: windowFeatures.length > 0 ? 'new-window' : 'foreground-tab',
      referrer: { url: opener?.url ?? page.getURL(), policy: 'strict-origin-when-cross-origin' },
    });
    if (answer.action === 'deny') {
      (await startedBrowser).refuse(target);
      return;
    }
    const child = new BrowserWindow(answer.overrideBrowserWindowOptions, target);
    if (!answer.outlivesOpener) this.once('closed', () => child.isDestroyed() || child.destroy());
    page.emit('did-create-window', child, { url, frameName: windowName, options: child.options });
  }

  #gone = (): void => {
    if (this.#destroyed) return;
    this.#destroyed = true;
    openWindows.delete(this.id);
    for (const [targetId, window] of pages) if (window === this) pages.delete(targetId);
    for (const child of this.getChildWindows()) child.destroy();
    if (focused === this) focused = undefined;
    this.webContents.gone();
    this.#refuseAll();
    this.emit('closed');
    if (openWindows.size === 0) BrowserWindow.onAllClosed();
  };

  /** Nothing may be asked of a window that has closed, also not by whoever is just told that it did. */
  #refuseAll(): void {
    const refuse = () => {
      throw new TypeError('Object has been destroyed');
    };
    for (const name of [...Object.getOwnPropertyNames(BrowserWindow.prototype), ...Object.keys(this)]) {
      if (/^(?:_.*|constructor|isDestroyed)$/.test(name)) continue;
      Object.defineProperty(this, name, { get: refuse });
    }
  }

  close(): void {
    const event = preventable({});
    this.emit('close', event);
    // Its page goes first, which takes a moment, and can stay.
    const goes = event.defaultPrevented ? Promise.resolve(false) : this.webContents.letsGo();
    void goes.then((gone) => {
      if (!gone) BrowserWindow.onCloseRefused();
      else if (!this.#destroyed) this.destroy();
    });
  }

  destroy(): void {
    this.webContents.close();
    this.#gone();
  }

  loadURL = (url: string) => this.webContents.loadURL(url);
  loadFile = (path: string) => this.webContents.loadFile(path);
  reload = () => this.webContents.reload();
  capturePage = (area?: Rectangle) => this.webContents.capturePage(area);

  show(): void {
    this.showInactive();
    this.focus();
  }

  showInactive(): void {
    if (this.#visible) return;
    this.#visible = true;
    this.webContents.wasOnScreen = true;
    this.#place();
    this.emit('show');
  }

  hide(): void {
    if (!this.#visible) return;
    this.#visible = false;
    this.#place();
    this.blur();
    this.emit('hide');
  }

  focus(): void {
    if (!this.#visible || this.options.focusable === false || focused === this) return;
    const before = focused;
    focused = this;
    before?.emit('blur');
    before?.webContents.emit('blur');
    if (!runtime.headless) void this.#send('Page.bringToFront');
    this.emit('focus');
    this.webContents.emit('focus');
  }

  blur(): void {
    if (focused !== this) return;
    focused = undefined;
    this.emit('blur');
    this.webContents.emit('blur');
  }

  #enter(state: State): void {
    const before = this.#state;
    if (before === state) return;
    this.#state = state;
    this.#place();
    if (before === 'fullscreen') this.emit('leave-full-screen');
    if (before === 'maximized') this.emit('unmaximize');
    if (before === 'minimized') this.emit('restore');
    if (state === 'fullscreen') this.emit('enter-full-screen');
    if (state === 'maximized') this.emit('maximize');
    if (state === 'minimized') this.emit('minimize');
    this.emit('resize');
  }

  minimize(): void {
    this.#enter('minimized');
    this.blur();
  }
  restore = () => this.#enter('normal');
  maximize = () => this.#enter('maximized');
  unmaximize = () => this.#enter('normal');
  setFullScreen(flag: boolean): void {
    if (flag !== this.isFullScreen()) this.#enter(flag ? 'fullscreen' : 'normal');
  }

  #within({ x, y, width, height }: Rectangle): Rectangle {
    const clamp = (size: number, index: 0 | 1) =>
      Math.round(Math.max(this.#least[index], Math.min(size, this.#greatest[index] || size)));
    return { x: Math.round(x), y: Math.round(y), width: clamp(width, 0), height: clamp(height, 1) };
  }

  setBounds(bounds: Partial<Rectangle>): void {
    const before = this.getNormalBounds();
    this.#bounds = this.#within({ ...before, ...bounds });
    this.#hasPlace = true;
    const { x, y, width, height } = this.#bounds;
    const moved = x !== before.x || y !== before.y;
    const resized = width !== before.width || height !== before.height;
    if (!moved && !resized) return;
    this.#place();
    // The system tells of a move after the call that caused it.
    setImmediate(() => {
      if (this.#destroyed) return;
      if (resized) this.#tell('resize', 'resized');
      if (moved) this.#tell('move', 'moved');
    });
  }

  /** Linux tells of every step of a move, and never that it was the last. */
  #tell(step: string, end: string): void {
    this.emit(step);
    if (process.platform !== 'linux') this.emit(end);
  }

  getBounds(): Rectangle {
    const display = screen.getDisplayMatching(this.getNormalBounds());
    if (this.#state === 'fullscreen') return { ...display.bounds };
    if (this.#state === 'maximized') return { ...display.workArea };
    return this.getNormalBounds();
  }
  getNormalBounds(): Rectangle {
    if (this.#hasPlace) return { ...this.#bounds };
    const { width, height } = this.#bounds;
    const { workArea } = screen.getPrimaryDisplay();
    const middle = (from: number, room: number, size: number) =>
      Math.round(from + Math.max(0, room - size) / 2);
    return {
      x: middle(workArea.x, workArea.width, width),
      y: middle(workArea.y, workArea.height, height),
      width,
      height,
    };
  }
  getContentBounds = () => this.getBounds();
  getSize = () => [this.getBounds().width, this.getBounds().height];
  getContentSize = () => this.getSize();
  getPosition = () => [this.getBounds().x, this.getBounds().y];
  setSize = (width: number, height: number) => this.setBounds({ width, height });
  setContentSize = (width: number, height: number) => this.setBounds({ width, height });
  setPosition = (x: number, y: number) => this.setBounds({ x, y });
  center(): void {
    const { workArea } = screen.getDisplayMatching(this.getNormalBounds());
    const { width, height } = this.#bounds;
    this.setBounds({
      x: workArea.x + (workArea.width - width) / 2,
      y: workArea.y + (workArea.height - height) / 2,
    });
  }
  setMinimumSize(width: number, height: number): void {
    this.#least = [width, height];
    this.setBounds({});
  }
  setMaximumSize(width: number, height: number): void {
    this.#greatest = [width, height];
    this.setBounds({});
  }
  getMinimumSize = () => [...this.#least];
  getMaximumSize = () => [...this.#greatest];

  setAlwaysOnTop(flag: boolean, level = 'floating'): void {
    this.#onTop = { flag, level };
  }
  isAlwaysOnTop = () => this.#onTop.flag;
  /** For tests: the level that `setAlwaysOnTop` asked for. */
  alwaysOnTopLevel = () => (this.#onTop.flag ? this.#onTop.level : undefined);
  setVisibleOnAllWorkspaces(visible: boolean, options: VisibleOnAllWorkspacesOptions = {}): void {
    this.#everywhere = visible;
    this.#everywhereOptions = options;
  }
  /** For tests: whether macOS would take the app's icon from the Dock, and its menu bar, for this window's sake. */
  hidesDock(): boolean {
    const { visibleOnFullScreen, skipTransformProcessType } = this.#everywhereOptions;
    return this.#everywhere && visibleOnFullScreen === true && skipTransformProcessType !== true;
  }
  /** For tests: whether a press on it from within another application would do nothing on macOS but bring it the keyboard. */
  losesFirstPress = () => this.options.acceptFirstMouse !== true;
  isVisibleOnAllWorkspaces = () => this.#everywhere;

  getTitle = () => this.#title;
  setTitle(title: string): void {
    this.#title = title;
  }
  isVisible = () => this.#visible && this.#state !== 'minimized';
  isFocused = () => focused === this;
  isMinimized = () => this.#state === 'minimized';
  isMaximized = () => this.#state === 'maximized';
  isFullScreen = () => this.#state === 'fullscreen';
  isModal = () => this.options.modal ?? false;
  isDestroyed = () => this.#destroyed;
  getParentWindow = () => this.#parent;
  setParentWindow(parent: BrowserWindow | null): void {
    this.#parent = parent;
  }
  getChildWindows = () => BrowserWindow.getAllWindows().filter((other) => other.#parent === this);

  // How a window is framed is the system's business, which a browser window can't change.
  setMenu = () => {};
  setMenuBarVisibility = () => {};
  setIcon = () => {};
  setSkipTaskbar = () => {};
  setHasShadow = () => {};
  setVibrancy = () => {};
  setBackgroundColor = () => {};
  setBackgroundMaterial = () => {};
  setOpacity = () => {};
  setFocusable = () => {};
  setResizable = () => {};
  setMovable = () => {};
  setFullScreenable = () => {};
  setIgnoreMouseEvents = () => {};
  setWindowButtonVisibility = () => {};
  flashFrame = () => {};
  moveTop = () => {};

  async #send(method: 'Page.bringToFront'): Promise<void> {
    const { session } = await this.webContents.target;
    await this.#placed;
    await session.send(method).catch(() => {});
  }

  /** Gives the browser's window the place and size that this one has. */
  #place(): void {
    this.#placed = Promise.all([this.webContents.target, this.#placed])
      .then(async ([{ session, info, systemWindow }]) => {
        // What is drawn for its pictures alone has no frame to leave room for.
        if (runtime.headless || this.options.webPreferences?.offscreen) {
          const { width, height } = this.getBounds();
          const metrics = { width, height, deviceScaleFactor: 0, mobile: false };
          await session.send('Emulation.setDeviceMetricsOverride', metrics);
        }
        if (runtime.headless) return;
        // A page that is just going to another address can't tell; the next one can.
        await measure(session).catch(() => {});
        const { x, y, width, height } = this.getBounds();
        const { cdp } = await startedBrowser;
        const { windowId } = await cdp.send('Browser.getWindowForTarget', { targetId: info.targetId });
        const set = (bounds: object) => cdp.send('Browser.setWindowBounds', { windowId, bounds });
        // One that was never hidden needs nothing of the desktop.
        const own = this.#visible && !this.#withdrawn ? undefined : await systemWindow;
        this.#withdrawn = !this.#visible;
        await (this.#withdrawn ? own?.hide() : own?.show(focused === this));
        await set({ windowState: 'normal' });
        if (this.#visible && this.#state !== 'normal') await set({ windowState: this.#state });
        else await set({ left: this.#visible || own ? x : OUT_OF_SIGHT, top: y, width, height });
      })
      .catch(() => {});
  }

  /** Takes over the place and size that a person gave the window. */
  async #follow(): Promise<void> {
    if (runtime.headless || this.#destroyed || !this.#visible || this.#state !== 'normal') return;
    const { info } = await this.webContents.target;
    const { cdp } = await startedBrowser;
    const { bounds } = await cdp.send('Browser.getWindowForTarget', { targetId: info.targetId });
    const { left: x = 0, top: y = 0, width = 0, height = 0 } = bounds;
    const before = this.getNormalBounds();
    if (width === before.width && height === before.height && x === before.x && y === before.y) return;
    const moved = x !== before.x || y !== before.y;
    const resized = width !== before.width || height !== before.height;
    this.#bounds = { x, y, width, height };
    this.#hasPlace = true;
    if (resized) this.#tell('resize', 'resized');
    if (moved) this.#tell('move', 'moved');
  }

  #paintBackground(): void {
    const { transparent, backgroundColor } = this.options;
    const hex = /^#([0-9a-f]{6})$/i.exec(backgroundColor ?? '')?.[1];
    if (!transparent && !hex) return;
    // No window of a browser can be seen through: on a display it keeps the page's own light or dark ground.
    if (transparent && !runtime.headless) return;
    const part = (at: number) => Number.parseInt((hex ?? '000000').slice(at, at + 2), 16);
    const color = { r: part(0), g: part(2), b: part(4), a: transparent ? 0 : 1 };
    void this.webContents.target
      .then(({ session }) => session.send('Emulation.setDefaultBackgroundColorOverride', { color }))
      .catch(() => {});
  }
}

let isMeasured = false;

/** Only a page can tell how large the screen is that windows are on. */
async function measure(session: CdpSession): Promise<void> {
  if (isMeasured) return;
  const expression = '[screen.width, screen.height, devicePixelRatio].join()';
  const { result } = await session.send('Runtime.evaluate', { expression });
  const [width, height, scaleFactor] = String(result.value).split(',').map(Number);
  if (isMeasured || !width || !height) return;
  isMeasured = true;
  screen.plug([{ x: 0, y: 0, width, height }], scaleFactor);
}

const pages = new Map<string, BrowserWindow>();

/** Connects windows with what happens to their pages in the browser. */
export async function watchPages(): Promise<void> {
  const started = await startedBrowser;
  started.onTargetGone = (targetId) => {
    const window = pages.get(targetId);
    if (!window) return;
    // The person closed it: the page is gone, so nobody can object any more.
    window.emit('close', preventable({}));
    window.destroy();
  };
  started.onPopup = (target) => {
    const opener = pages.get(target.info.openerId ?? '');
    if (opener) opener.webContents.emit('popup', target);
    else started.refuse(target);
  };
  started.cdp.on('Target.targetInfoChanged', ({ targetInfo: { targetId, title, url } }) => {
    pages.get(targetId)?.webContents.titled(title);
    WebContents.ofFrame(targetId)?.frameArrived(targetId, url);
  });
}
