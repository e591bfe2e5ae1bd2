import type {
  DeckConfig,
  DeckMode,
  DeckRequests,
  DeckReveal,
  DeckSettings,
  DeckSnapshot,
} from '@/common/channels/shell';
import type { BrowserWindow } from '@/desktop/runtime';
import type { PageCaller } from '@/system/page-channels';
import { answerPages } from '@/system/page-channels';
import { type AppWindows, keepOverEverything } from './app-window';
import { push } from './channels/register';
import type { ChatWindows } from './chat-windows';
import { MIN_HEIGHT } from './command-deck-layout.pure';
import { DeckPlace } from './command-deck-place';
import { saveDeckSettings, savedDeckSettings } from './command-deck-settings';
import type { ConfigManager } from './config-manager';
import type { MainWindow } from './main-window';
import type { Notices } from './notices';
import { isAppRoute } from './window-open.pure';

/** Only a build that asks for it has the panel; others show notification cards alone. */
export const QUICK_PANEL_ENABLED = process.env.BRIMLET_QUICK_PANEL === '1';

const NOTIFICATION_MS = 12_000;
/** The engine's code for a load that was given up, not one that failed. */
const LOAD_ABORTED = -3;

export interface DeckRevealOptions {
  reason: 'tray' | 'shortcut' | 'attention';
  title?: string;
  body?: string;
  /** A route of the app. */
  href?: string;
  projectId?: string;
  autoHideMs?: number;
}

/** What the command deck works with. */
interface DeckSurroundings {
  windows: AppWindows;
  main: Pick<MainWindow, 'openInMainWindow'>;
  chats: Pick<ChatWindows, 'isChatPage'>;
  notices: Pick<Notices, 'playFloatingNotificationTick'>;
  config: Pick<ConfigManager, 'getConfig' | 'updateConfig'>;
}

const refused = { ok: false as const };
const accepted = { ok: true as const };

/**
 * One floating window above all others: the panel of the command center, or a card that says that
 * the agents have something for the user. It is created once and hidden between uses.
 */
export class CommandDeck {
  private window: BrowserWindow | undefined;
  private mode: DeckMode = 'deck';
  private readonly place = new DeckPlace(
    () => this.mode,
    () => this.saveLayout(),
  );
  /** What a card says. */
  private reveal: DeckReveal | null = null;
  /** A show is wanted. */
  private requested = false;
  /** A show whose number is no longer the latest is abandoned. */
  private requestVersion = 0;
  /** The number of an open that still looks up whether it may show. A hide takes it back. */
  private opening: number | undefined;
  /** The page has asked for its state since it last began to load. */
  private rendererReady = false;
  private focusOnShow = false;
  private tickOnShow = false;
  private notificationMs = NOTIFICATION_MS;
  private autoHide: NodeJS.Timeout | undefined;
  /** A card that is drawn anew under it isn't entered, so the page tells of it once. */
  private underPointer = false;
  private stopAnswering = () => {};
  private readonly watchers = new Set<() => void>();

  constructor(private readonly desktop: DeckSurroundings) {}

  /** Returns what ends it. */
  onCommandDeckSeenOrHidden(callback: () => void): () => void {
    this.watchers.add(callback);
    return () => this.watchers.delete(callback);
  }

  private seenOrHidden(): void {
    for (const tell of this.watchers) tell();
  }

  setupCommandDeckIPC(): void {
    this.stopAnswering = answerPages<DeckRequests>({
      'deck:ready': (page) => {
        if (!this.isDeckPage(page)) return { mode: 'hidden' as const, reveal: null };
        this.rendererReady = true;
        return this.snapshot();
      },
      'deck:resize': (page, measurement) => {
        if (!this.isDeckPage(page) || !this.requested || measurement?.mode !== this.mode) return refused;
        this.takeMeasurement(measurement.height);
        return accepted;
      },
      'deck:setMode': (page, mode) => {
        if (!QUICK_PANEL_ENABLED || !this.isDeckPage(page) || !this.requested) return refused;
        if (mode !== 'deck' && mode !== 'peek') return refused;
        clearTimeout(this.autoHide);
        this.mode = mode;
        this.reveal = null;
        this.focusOnShow = true;
        this.publishState();
        return accepted;
      },
      'deck:hide': (page) => {
        if (!this.isDeckPage(page)) return refused;
        this.hideCommandDeck();
        return accepted;
      },
      'deck:engaged': (page, hovering = true) => {
        if (!this.isDeckPage(page)) return refused;
        this.underPointer = hovering;
        this.armAutoHide();
        return accepted;
      },
      'deck:toggle': async () => {
        await this.toggleCommandDeck();
        return accepted;
      },
      'deck:getConfig': () => this.deckConfig(),
      'deck:setLayout': async (page, wanted) => {
        if (!this.isDeckPage(page)) return refused;
        this.place.takeLayout(wanted);
        this.place.put();
        await this.saveLayout();
        return { ...accepted, ...this.place.layout };
      },
      'deck:setConfig': (_page, settings) => this.changeSettings(settings),
      // Small windows lead there too: they have no room for the pages of the frame.
      'deck:navigate': (page, path) => {
        const { main, chats } = this.desktop;
        if (!(this.isDeckPage(page) || chats.isChatPage(page.pageId)) || !isAppRoute(path)) return refused;
        main.openInMainWindow(path);
        return accepted;
      },
    });
  }

  teardownCommandDeckIPC(): void {
    this.stopAnswering();
  }

  /** An explicit open: shown and focused at once, whatever the page is doing. */
  async openCommandDeck(): Promise<void> {
    if (!QUICK_PANEL_ENABLED) return;
    const version = ++this.requestVersion;
    this.opening = version;
    const isEnabled = await this.isCommandDeckEnabled();
    if (!isEnabled || this.opening !== version || version !== this.requestVersion) return;
    clearTimeout(this.autoHide);
    this.requested = true;
    this.mode = 'deck';
    this.reveal = null;
    this.tickOnShow = false;
    this.focusOnShow = true;
    await this.showCommandDeck(version);
  }

  async toggleCommandDeck(): Promise<void> {
    if (this.requested) this.hideCommandDeck();
    else await this.openCommandDeck();
  }

  /** Tells the user that something waits. An open panel shows it by itself and is left alone. */
  async revealCommandDeck(options: DeckRevealOptions): Promise<void> {
    if (options.reason !== 'attention') return this.openCommandDeck();
    const before = this.requestVersion;
    if (!(await this.isCommandDeckEnabled()) || before !== this.requestVersion) return;
    if (this.requested && this.mode !== 'notification') return;

    const version = ++this.requestVersion;
    clearTimeout(this.autoHide);
    this.requested = true;
    this.mode = 'notification';
    this.reveal = {
      title: options.title || 'Your team has an update',
      body: options.body || null,
      href: options.href || null,
      projectId: options.projectId || null,
    };
    this.focusOnShow = false;
    this.notificationMs = options.autoHideMs && options.autoHideMs > 0 ? options.autoHideMs : NOTIFICATION_MS;
    this.tickOnShow = true;
    await this.showCommandDeck(version);
    if (version === this.requestVersion && this.isCommandDeckVisible()) {
      this.armAutoHide();
      if (this.rendererReady) this.playPendingTick();
    }
  }

  hideCommandDeck(): void {
    clearTimeout(this.autoHide);
    this.requested = false;
    this.opening = undefined;
    this.underPointer = false;
    if (this.isCommandDeckVisible()) this.window?.hide();
    this.publishState();
  }

  closeCommandDeck(): void {
    clearTimeout(this.autoHide);
    this.requested = false;
    this.opening = undefined;
    if (this.window && !this.window.isDestroyed()) this.window.close();
  }

  isCommandDeckVisible(): boolean {
    return this.window !== undefined && !this.window.isDestroyed() && this.window.isVisible();
  }

  async isCommandDeckEnabled(): Promise<boolean> {
    return (await savedDeckSettings(this.desktop.config)).enabled !== false;
  }

  private async showCommandDeck(version: number): Promise<void> {
    this.place.takeLayout(await savedDeckSettings(this.desktop.config));
    // A later request, a hide or a close won meanwhile.
    if (!this.requested || version !== this.requestVersion) return;
    if (!this.window || this.window.isDestroyed()) {
      this.rendererReady = false;
      this.window = this.createDeckWindow();
    }
    this.publishState();
    if (this.mode === 'notification') return; // Hidden until the page has measured the card.
    this.place.putOpen();
    this.window.show();
    this.window.focus();
    this.focusOnShow = false;
  }

  private takeMeasurement(height: unknown): void {
    this.place.fit(Number(height) > 0 ? Number(height) : MIN_HEIGHT);
    if (!this.window) return;
    if (this.rendererReady && !this.window.isVisible()) {
      this.window.showInactive();
      this.armAutoHide();
    }
    if (this.rendererReady) this.playPendingTick();
    if (this.focusOnShow) {
      this.focusOnShow = false;
      this.window.focus();
    }
  }

  private createDeckWindow(): BrowserWindow {
    const { windows } = this.desktop;
    const window = windows.createFloatingWindow({
      ...this.place.boundsFor(MIN_HEIGHT),
      roundedCorners: true,
      // The page draws its own, clipped to its corners.
      hasShadow: false,
      ...(process.platform === 'darwin'
        ? { vibrancy: 'under-window' as const, visualEffectState: 'active' as const }
        : {}),
      resizable: false,
      fullscreenable: false,
      // Its clock is watched while another application has the focus.
      webPreferences: { backgroundThrottling: false },
    });
    keepOverEverything(window);
    this.place.hold(window);

    window.webContents.on('did-start-loading', () => {
      this.rendererReady = false;
      this.underPointer = false;
    });
    window.webContents.on('render-process-gone', () => this.hideCommandDeck());
    window.webContents.on('did-fail-load', (_event, code, description, _url, isMainFrame) => {
      if (!isMainFrame || code === LOAD_ABORTED || this.window !== window) return;
      console.error(`[Quick Panel] Page failed to load: ${code} ${description}`);
      this.closeCommandDeck();
    });
    window.on('blur', () => this.mode !== 'notification' && this.hideCommandDeck());
    window.on('show', () => this.seenOrHidden());
    window.on('hide', () => this.seenOrHidden());
    window.once('closed', () => {
      if (this.window !== window) return;
      clearTimeout(this.autoHide);
      this.requested = false;
      this.underPointer = false;
      this.rendererReady = false;
      this.window = undefined;
      this.seenOrHidden();
    });
    windows.loadPage(window, '/command-deck').catch(() => {}); // Told by the event above.
    return window;
  }

  private armAutoHide(): void {
    clearTimeout(this.autoHide);
    if (this.underPointer) return;
    this.autoHide = setTimeout(() => {
      if (this.requested && this.mode === 'notification') this.hideCommandDeck();
    }, this.notificationMs);
  }

  private playPendingTick(): void {
    if (!this.tickOnShow || this.mode !== 'notification' || !this.isCommandDeckVisible()) return;
    this.tickOnShow = false;
    this.desktop.notices.playFloatingNotificationTick(this.window!);
  }

  private snapshot(): DeckSnapshot {
    return { mode: this.requested ? this.mode : 'hidden', reveal: this.reveal };
  }

  private publishState(): void {
    push(this.window, 'deck:state', this.snapshot());
  }

  private isDeckPage({ pageId }: PageCaller): boolean {
    const { window } = this;
    return window !== undefined && !window.isDestroyed() && window.webContents.id === pageId;
  }

  private async deckConfig(): Promise<DeckConfig> {
    return {
      enabled: await this.isCommandDeckEnabled(),
      hoverToExpand: false,
      launchAtStart: false,
      hideWhenIdle: true,
      ...this.place.layout,
    };
  }

  private async changeSettings(settings: DeckSettings): Promise<DeckSettings> {
    const merged = await saveDeckSettings(this.desktop.config, settings);
    this.place.takeLayout(merged);
    if (settings?.enabled === false) this.closeCommandDeck();
    return merged;
  }

  /** A layout that can't be saved costs the next launch the layout, nothing else. */
  private async saveLayout(): Promise<void> {
    await saveDeckSettings(this.desktop.config, { ...this.place.layout }).catch(() => {});
  }
}
