import { EventEmitter } from 'node:events';
import { readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type { Protocol } from 'devtools-protocol';
import type { HandlerDetails, Rectangle, WebPreferences, WindowOpenHandlerResponse } from 'electron';
import { APP_WINDOW, type PageTarget } from './browser';
import type { CdpSession } from './cdp';
import { ipcMain } from './channels';
import { codec } from './codec';
import { Frame } from './frames';
import { NativeImage } from './native-image';
import { BINDING, bootstrapScript, DELIVER, type PageDelivery, type PageMessage } from './page-bootstrap';
import { preventable, runtime, startedBrowser } from './runtime';
import { Session } from './session';
import { VERSIONS } from './versions';

type OpenHandler = (details: HandlerDetails) => WindowOpenHandlerResponse;

const ERROR_CODES: Record<string, number> = {
  'net::ERR_ABORTED': -3,
  'net::ERR_CONNECTION_REFUSED': -102,
  'net::ERR_NAME_NOT_RESOLVED': -105,
  'net::ERR_INTERNET_DISCONNECTED': -106,
  'net::ERR_TIMED_OUT': -7,
  'net::ERR_INVALID_URL': -300,
};

const everyPage = new Map<number, WebContents>();
const pageOfFrame = new Map<string, WebContents>();
let lastId = 0;

/** A page that has drawn nothing for so long shows what it has to show. */
const AT_REST_MS = 150;

/** The page of a window. */
export class WebContents extends EventEmitter {
  readonly id = ++lastId;
  readonly session: Session;
  /** Resolves once the page can be driven. */
  readonly target: Promise<PageTarget>;
  readonly preferences: WebPreferences;
  openHandler: OpenHandler = () => ({ action: 'allow' });
  /** The last `window.open` of this page, told before the new page exists. */
  lastOpen: Protocol.Page.WindowOpenEvent | undefined;
  /** What never was can't be photographed. */
  wasOnScreen = false;

  #mainFrame: Frame | undefined;
  readonly #frames = new Map<string, Frame>();
  #title = '';
  #loading = false;
  #destroyed = false;
  #userAgent = '';
  /** The address this process asked for, which needs nobody's leave. */
  #asked: string | undefined;
  /** Its failure has been told; the browser's own page about it may still come. */
  #refused: string | undefined;

  static all = () => [...everyPage.values()];
  static byId = (id: number) => everyPage.get(id);
  static ofFrame = (frameId: string | undefined) => (frameId ? pageOfFrame.get(frameId) : undefined);

  constructor(preferences: WebPreferences, target: (session: Session) => Promise<PageTarget>) {
    super();
    this.setMaxListeners(0);
    this.preferences = preferences;
    this.session =
      (preferences.session as Session | undefined) ??
      (preferences.partition ? Session.fromPartition(preferences.partition) : Session.defaultSession);
    this.session.pages++;
    everyPage.set(this.id, this);
    this.target = target(this.session).then((page) => this.#prepare(page));
    // Who needs the page hears of the failure from its own call.
    this.target.catch(() => {});
  }

  get mainFrame(): Frame {
    this.#mainFrame ??= new Frame('', null, { send: async () => ({}) } as never);
    return this.#mainFrame;
  }

  async #prepare(page: PageTarget): Promise<PageTarget> {
    const { session, info } = page;
    const main = new Frame(info.targetId, null, session);
    this.#mainFrame = main;
    this.#addFrame(main);
    this.#listen(page, main);

    const start = [
      session.send('Page.enable'),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      session.send('Runtime.enable'),
      session.send('Inspector.enable'),
    ];
    if (runtime.headless) start.push(session.send('Emulation.setFocusEmulationEnabled', { enabled: true }));
    if (this.preferences.offscreen) start.push(this.#tellPaint(session));
    if (this.preferences.preload) {
      const setup = {
        platform: process.platform,
        argv: [...process.argv.slice(0, 1), ...(this.preferences.additionalArguments ?? [])],
        versions: VERSIONS,
      };
      const source = bootstrapScript(setup, readFileSync(this.preferences.preload, 'utf8'));
      start.push(
        session.send('Runtime.addBinding', { name: BINDING }),
        session.send('Page.addScriptToEvaluateOnNewDocument', { source }).then(() => {}),
      );
    }
    start.push(session.send('Runtime.runIfWaitingForDebugger'));
    await Promise.all(start);
    return page;
  }

  /**
   * A page that is drawn without a screen hands over each picture of it. The browser leaves out frames that come while one is
   * under way, also the last; so the page is looked at once more when it has come to rest.
   */
  #tellPaint(session: CdpSession): Promise<void> {
    let last = '';
    let rest: NodeJS.Timeout | undefined;
    const tell = (data: string) => {
      if (data === last) return;
      last = data;
      const image = NativeImage.createFromBuffer(Buffer.from(data, 'base64'));
      this.emit('paint', {}, { x: 0, y: 0, ...image.getSize() }, image);
      lookAgain();
    };
    const lookAgain = () => {
      clearTimeout(rest);
      rest = setTimeout(() => {
        session.send('Page.captureScreenshot', { format: 'png' }).then(
          (shot) => tell(shot.data),
          () => {}, // It was closed.
        );
      }, AT_REST_MS).unref();
    };
    session.on('Page.screencastFrame', ({ data, sessionId }) => {
      session.send('Page.screencastFrameAck', { sessionId }).catch(() => {});
      tell(data);
    });
    session.on('Page.loadEventFired', lookAgain);
    return session.send('Page.startScreencast', { format: 'png' });
  }

  #addFrame(frame: Frame): void {
    this.#frames.set(frame.id, frame);
    pageOfFrame.set(frame.id, this);
  }

  #listen({ session }: PageTarget, main: Frame): void {
    this.#follow(session, main);
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId !== main.id) return;
      this.#loading = true;
      this.emit('did-start-loading');
    });
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId !== main.id) return;
      this.#loading = false;
      this.emit('did-stop-loading');
    });
    session.on('Page.lifecycleEvent', ({ frameId, name, loaderId }) => {
      if (frameId !== main.id || main.url === 'about:blank') return;
      if (name === 'DOMContentLoaded') this.emit('dom-ready', {});
      if (name === 'load') {
        void this.#readTitle();
        this.emit('did-finish-load', { loaderId });
      }
      if (name === 'firstPaint') this.emit('first-paint');
    });
    session.on('Runtime.bindingCalled', ({ payload, executionContextId }) => {
      // Only the page itself has a preload; a frame that found the function isn't heard.
      if (executionContextId !== main.contextId) return;
      void this.#receive(codec.decode(payload) as PageMessage, executionContextId);
    });
    session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
      const message = args.map((arg) => arg.value ?? arg.description ?? '').join(' ');
      const place = stackTrace?.callFrames[0];
      this.#console(LEVELS[type] ?? 'info', message, (place?.lineNumber ?? -1) + 1, place?.url ?? '');
    });
    session.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text, lineNumber, url } }) => {
      // The message alone, as a page's console shows it folded.
      const [thrown = ''] = (exception?.description ?? String(exception?.value ?? '')).split('\n    at ');
      this.#console('error', `${text} ${thrown}`.trim(), lineNumber + 1, url ?? '');
    });
    session.on('Inspector.targetCrashed', () => {
      this.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 1 });
    });
    session.on('Page.frameResized', () => this.emit('resized'));
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type === 'beforeunload') {
        // The page stays without a word, unless the process has it go.
        const event = preventable({});
        this.emit('will-prevent-unload', event);
        void this.#quietly('Page.handleJavaScriptDialog', { accept: event.defaultPrevented });
      } else if (runtime.headless || this.preferences.disableDialogs) {
        // Nobody sees a box here, and the page would wait for it forever.
        void this.#quietly('Page.handleJavaScriptDialog', { accept: false });
      }
    });
  }

  /** Frames of other sites run in processes of their own, which are followed like the page's. */
  #follow(session: CdpSession, main: Frame): void {
    session.on('Page.windowOpen', (event) => {
      this.lastOpen = event;
    });
    session.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
      this.#learn(frameId, parentFrameId, session);
    });
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      if (reason === 'swap') return;
      const frame = this.#frames.get(frameId);
      if (frame) this.#forget(frame);
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      const known = this.#frames.get(frame.id);
      known?.movedTo(session);
      // Another page has other frames.
      for (const one of [...(known?.frames ?? [])]) this.#forget(one);
      this.#navigated(frame, main);
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      const frame = this.#frames.get(frameId);
      if (frame) frame.url = url;
      this.emit('did-navigate-in-page', {}, url, frame === main, 1, 1);
    });
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const data = context.auxData as { frameId?: string; isDefault?: boolean } | undefined;
      const frame = data?.isDefault && data.frameId ? this.#frames.get(data.frameId) : undefined;
      frame?.runsIn(session, context.id);
    });
    session.on('Target.attachedToTarget', async ({ sessionId, targetInfo }) => {
      const part = session.part(sessionId);
      // Its own process can be heard before the one that it was attached in.
      this.#learn(targetInfo.targetId, targetInfo.parentFrameId, session)?.movedTo(part);
      part.send('Page.enable').catch(() => {});
      // It may have arrived at its address, and have got frames, before anybody listened.
      const shown = await part.send('Page.getFrameTree').catch(() => undefined);
      if (shown) this.#found(shown.frameTree, main, part);
      this.#follow(part, main);
      part.send('Runtime.enable').catch(() => {});
    });
    session.on('Target.detachedFromTarget', ({ sessionId, targetId = '' }) => {
      this.#frames.get(targetId)?.left(session.part(sessionId));
    });
    const filter = [{ type: 'iframe' }, { exclude: true }];
    session
      .send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: false,
        flatten: true,
        filter,
      })
      .catch(() => {});
  }

  #learn(id: string, parentId: string | undefined, session: CdpSession): Frame | undefined {
    const parent = this.#frames.get(parentId ?? '');
    if (parent && !this.#frames.has(id)) this.#addFrame(new Frame(id, parent, session));
    return this.#frames.get(id);
  }

  #found({ frame, childFrames = [] }: Protocol.Page.FrameTree, main: Frame, session: CdpSession): void {
    if (frame.url) this.#navigated(frame, main);
    for (const child of childFrames) {
      this.#learn(child.frame.id, frame.id, session);
      this.#found(child, main, session);
    }
  }

  /** The browser knows where a frame has come to before the frame's own process has told of it. */
  frameArrived(id: string, url: string): void {
    this.#frames.get(id)?.arrivedAt(url);
  }

  #forget(frame: Frame): void {
    for (const { id } of frame.framesInSubtree) {
      this.#frames.delete(id);
      pageOfFrame.delete(id);
    }
    frame.detach();
  }

  #navigated(
    { id, url, urlFragment, unreachableUrl, securityOrigin, name, loaderId }: Protocol.Page.Frame,
    main: Frame,
  ): void {
    const frame = this.#frames.get(id);
    if (!frame || url.startsWith(APP_WINDOW)) return;
    frame.url = unreachableUrl ?? url + (urlFragment ?? '');
    frame.origin = URL.canParse(url) ? new URL(url).origin : securityOrigin;
    frame.name = name ?? '';
    const isMain = frame === main;
    if (unreachableUrl) {
      if (this.#asked === undefined && unreachableUrl !== this.#refused) {
        this.emit(
          'did-fail-load',
          {},
          ERROR_CODES['net::ERR_FAILED'] ?? -2,
          'ERR_FAILED',
          unreachableUrl,
          isMain,
        );
      }
      return;
    }
    this.emit('did-frame-navigate', {}, frame.url, 200, 'OK', isMain, 1, 1);
    if (isMain) this.emit('did-navigate', { loaderId }, frame.url, 200, 'OK');
  }

  #console(level: string, message: string, lineNumber: number, sourceId: string): void {
    const details = { level, message, lineNumber, sourceId, frame: this.mainFrame };
    const number = ['debug', 'info', 'warning', 'error'].indexOf(level);
    this.emit('console-message', details, number, message, lineNumber, sourceId);
  }

  async #receive(message: PageMessage, contextId: number): Promise<void> {
    if (message.kind === 'files') {
      const value = await this.#pathsOfFiles(Number(message.args[0]), contextId);
      await this.#deliver({ kind: 'answer', id: message.id, value }, contextId);
      return;
    }
    const event = { sender: this, senderFrame: this.mainFrame, frameId: 1, processId: 1, type: 'frame' };
    const reply = (channel: string, ...args: unknown[]) => this.send(channel, ...args);
    const answer = await ipcMain.receive({ ...event, reply, ...preventable({}) } as never, message);
    if (answer) await this.#deliver(answer, contextId);
  }

  /** Where the files lie that the page holds for this question; "" for one made by a script. */
  async #pathsOfFiles(count: number, contextId: number): Promise<string[]> {
    const { session } = await this.target;
    const pathOf = async (index: number) => {
      const expression = `globalThis.${DELIVER}.files[${index}]`;
      const { result } = await session.send('Runtime.evaluate', { expression, contextId });
      if (!result.objectId) return '';
      const { path } = await session.send('DOM.getFileInfo', { objectId: result.objectId });
      return path;
    };
    return Promise.all(Array.from({ length: count }, (_, index) => pathOf(index).catch(() => '')));
  }

  async #deliver(message: PageDelivery, contextId: number | undefined): Promise<void> {
    if (contextId === undefined) return;
    let text: string;
    try {
      text = codec.encode(message);
    } catch (error) {
      if (message.kind !== 'answer') throw error;
      text = codec.encode({ kind: 'refusal', id: message.id, message: String(error) });
    }
    await this.#quietly('Runtime.callFunctionOn', {
      functionDeclaration: `(text) => globalThis.${DELIVER}?.(text)`,
      executionContextId: contextId,
      arguments: [{ value: text }],
    });
  }

  /** For calls whose failure only means that the page went away meanwhile. */
  async #quietly(
    method: 'Runtime.callFunctionOn' | 'Page.handleJavaScriptDialog',
    params: object,
  ): Promise<void> {
    const { session } = await this.target;
    await session.send(method, params as never).catch(() => {});
  }

  send(channel: string, ...args: unknown[]): void {
    if (this.#destroyed) return;
    void this.#deliver({ kind: 'push', channel, args }, this.mainFrame.contextId);
  }

  async loadURL(url: string): Promise<void> {
    const { session } = await this.target;
    this.#asked = url;
    this.#refused = undefined;
    try {
      const loaded = this.#nextLoad();
      const { errorText, loaderId } = await session.send('Page.navigate', { url });
      if (errorText) {
        const code = ERROR_CODES[errorText] ?? -2;
        const name = errorText.replace('net::', '');
        this.#refused = url;
        this.emit('did-fail-load', {}, code, name, url, true);
        throw loadError(name, code, url);
      }
      if (loaderId && !(await loaded(loaderId))) throw loadError('ERR_ABORTED', -3, url);
    } finally {
      if (this.#asked === url) this.#asked = undefined;
    }
  }

  /**
   * Collects loads from now on, so that one that ends before its id is known isn't missed. Gives false for a page that
   * went on to another one before it had loaded.
   */
  #nextLoad(): (loaderId: string) => Promise<boolean> {
    const seen = new Set<string>();
    let check = (_left?: string) => {};
    const onLoad = (event: { loaderId: string }) => {
      seen.add(event.loaderId);
      check();
    };
    const onNavigate = (event: { loaderId: string }) => check(event.loaderId);
    const stop = () => {
      this.off('did-finish-load', onLoad);
      this.off('did-navigate', onNavigate);
      this.off('destroyed', stop);
      check();
    };
    this.on('did-finish-load', onLoad);
    this.on('did-navigate', onNavigate);
    this.on('destroyed', stop);
    return (loaderId) =>
      new Promise((done) => {
        check = (shown = loaderId) => {
          const isLoaded = seen.has(loaderId) || this.#destroyed;
          if (!isLoaded && shown === loaderId) return;
          check = () => {};
          stop();
          done(isLoaded);
        };
        check();
      });
  }

  loadFile(path: string): Promise<void> {
    return this.loadURL(pathToFileURL(path).href);
  }

  /** Whether a page may go where one of its own links or scripts, or a server's redirect, leads. */
  mayNavigate(url: string, frameId: string, isRedirect: boolean): boolean {
    const frame = this.#frames.get(frameId);
    const isMainFrame = frame === this.#mainFrame;
    if (isRedirect) {
      const redirect = preventable({ url, isMainFrame, isSameDocument: false, frame });
      this.emit('will-redirect', redirect, url, false, isMainFrame, 1, 1);
      return !redirect.defaultPrevented;
    }
    if (isMainFrame && this.#asked !== undefined) return true;
    const details = preventable({ url, isMainFrame, isSameDocument: false, frame, initiator: frame });
    this.emit('will-frame-navigate', details);
    if (isMainFrame && !details.defaultPrevented) this.emit('will-navigate', details, url, false, true, 1, 1);
    return !details.defaultPrevented;
  }

  reload(): void {
    this.#asked = this.getURL();
    void this.target
      .then(({ session }) => session.send('Page.reload', {}))
      .catch(() => {})
      .finally(() => {
        this.once('did-stop-loading', () => {
          this.#asked = undefined;
        });
      });
  }

  executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    return this.target.then(() => this.mainFrame.executeJavaScript(code, userGesture));
  }

  async capturePage(area?: Rectangle): Promise<NativeImage> {
    if (!this.wasOnScreen) throw new Error('UnknownVizError');
    const { session } = await this.target;
    const clip = area && { ...area, scale: 1 };
    const { data } = await session.send('Page.captureScreenshot', { format: 'png', clip });
    return NativeImage.createFromBuffer(Buffer.from(data, 'base64'));
  }

  setWindowOpenHandler(handler: OpenHandler): void {
    this.openHandler = handler;
  }

  setUserAgent(userAgent: string): void {
    this.#userAgent = userAgent;
    void this.target.then(({ session }) => session.send('Emulation.setUserAgentOverride', { userAgent }));
  }

  getUserAgent = () => this.#userAgent || this.session.getUserAgent();
  getURL = () => this.mainFrame.url;
  getTitle = () => this.#title;
  isLoading = () => this.#loading;
  isDestroyed = () => this.#destroyed;
  isCrashed = () => false;
  /** The browser has no developer tools that a process could open. */
  openDevTools = () => {};
  closeDevTools = () => {};
  isDevToolsOpened = () => false;
  setBackgroundThrottling = () => {};
  readonly navigationHistory = { goBack: () => this.#go(-1), goForward: () => this.#go(1) };
  #go(steps: number): void {
    this.executeJavaScript(`history.go(${steps})`).catch(() => {});
  }
  /** No page is ever zoomed here. */
  setZoomMode = () => {};
  /** A picture comes whenever the page has changed. */
  setFrameRate = () => {};
  /** The browser keeps a page silent until somebody has pressed something in it. */
  setAudioMuted = () => {};

  /** The browser tells of a page's title only seconds after it has loaded. */
  async #readTitle(): Promise<void> {
    const title = await this.mainFrame.executeJavaScript('document.title').catch(() => '');
    if (typeof title === 'string' && title) this.titled(title);
  }

  titled(title: string): void {
    if (title === this.#title || this.getURL() === 'about:blank') return;
    this.#title = title;
    this.emit('page-title-updated', preventable({}), title, true);
  }

  /** Whether the page lets its window close. Where it doesn't, the process has the last word. */
  async letsGo(): Promise<boolean> {
    // Only pages that somebody used may hold anybody up.
    const ask = `!navigator.userActivation.hasBeenActive ||
      dispatchEvent(new Event('beforeunload', { cancelable: true }))`;
    const answer = this.getURL() ? this.executeJavaScript(ask).catch(() => true) : true;
    if (await Promise.race([answer, sleep(1000, true, { ref: false })])) return true;
    const event = preventable({});
    this.emit('will-prevent-unload', event);
    return event.defaultPrevented;
  }

  close(): void {
    void this.target
      .then(async ({ info }) => (await startedBrowser).closeTarget(info.targetId))
      .catch(() => {});
  }

  /** Called when the page is gone. */
  gone(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.session.pages--;
    everyPage.delete(this.id);
    for (const id of this.#frames.keys()) pageOfFrame.delete(id);
    this.emit('destroyed');
  }
}

const loadError = (name: string, code: number, url: string) =>
  Object.assign(new Error(`${name} (${code}) loading '${url}'`), { errno: code, code: name, url });

const LEVELS: Record<string, string> = {
  debug: 'debug',
  warning: 'warning',
  error: 'error',
  assert: 'error',
};
