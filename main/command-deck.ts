import type {
  DeckLayout,
  DeckMode,
  DeckRequests,
  DeckReveal,
  DeckSettings,
  DeckSnapshot,
} from '@/common/channels/shell';
import type { BrowserWindow, Rectangle } from '@/desktop/runtime';
import { screen } from '@/desktop/runtime';
import type { PageCaller } from '@/system/page-channels';
import { answerPages } from '@/system/page-channels';
import { push } from './channels/register';
import { isChatPage } from './chat-windows';
import {
  boundsFor,
  DECK_ANCHORS,
  DECK_SIZES,
  isOnScreen,
  MIN_HEIGHT,
  nearestAnchor,
  OPEN_HEIGHT,
} from './command-deck-layout.pure';
import { configManager } from './config-manager';
import { createFloatingWindow, keepOverEverything } from './floating-window';
import { openInMainWindow } from './main-window';
import { playFloatingNotificationTick } from './notification-window';
import { isAppRoute } from './window-open.pure';

/** Only a build that asks for it has the panel; others show notification cards alone. */
export const QUICK_PANEL_ENABLED = process.env.BRIMLET_QUICK_PANEL === '1';

const NOTIFICATION_MS = 12_000;
/** A drag is over when nothing has moved for this long: not every system tells. */
const DROPPED_MS = 250;
/** The engine's code for a load that was given up, not one that failed. */
const LOAD_ABORTED = -3;

export interface DeckRevealOptions {
  reason: 'tray' | 'shortcut' | 'attention';
  title?: string;
  body?: string;
  /** A route of the app. */
  href?: string;
  autoHideMs?: number;
}

/**
 * One floating window above all others: the panel of the command center, or a card that says that
 * the agents have something for the user. It is created once and hidden between uses.
 */
let deckWindow: BrowserWindow | undefined;
let deckMode: DeckMode = 'deck';
let layout: DeckLayout = { anchor: 'top-right', size: 'compact' };
let reveal: DeckReveal | null = null;
/** A show is wanted. */
let requested = false;
/** The page has asked for its state since it last began to load. */
let rendererReady = false;
let lastContentHeight = MIN_HEIGHT;
/** Where we put the window. Our own moves are told like the user's, and are no drag. */
let placed: Rectangle | undefined;
let dropped: NodeJS.Timeout | undefined;
/** A show whose number is no longer the latest is abandoned. */
let requestVersion = 0;
let focusOnShow = false;
let notificationMs = NOTIFICATION_MS;
let notificationSoundPending = false;
let autoHide: NodeJS.Timeout | undefined;
let stopAnswering = () => {};
let whenSeenOrHidden = () => {};

export function onCommandDeckSeenOrHidden(callback: () => void): void {
  whenSeenOrHidden = callback;
}

export function setupCommandDeckIPC(localhostUrl: string): void {
  const refused = { ok: false as const };
  const accepted = { ok: true as const };
  stopAnswering = answerPages<DeckRequests>({
    'deck:ready': (page) => {
      if (!isDeckPage(page)) return { mode: 'hidden' as const, reveal: null };
      rendererReady = true;
      return snapshot();
    },
    'deck:resize': (page, measurement) => {
      if (!isDeckPage(page) || !requested || measurement?.mode !== deckMode) return refused;
      takeMeasurement(measurement.height);
      return accepted;
    },
    'deck:setMode': (page, mode) => {
      if (!QUICK_PANEL_ENABLED || !isDeckPage(page) || !requested) return refused;
      if (mode !== 'deck' && mode !== 'peek') return refused;
      clearTimeout(autoHide);
      deckMode = mode;
      reveal = null;
      focusOnShow = true;
      publishState();
      return accepted;
    },
    'deck:hide': (page) => {
      if (!isDeckPage(page)) return refused;
      hideCommandDeck();
      return accepted;
    },
    'deck:engaged': (page, hovering = true) => {
      if (!isDeckPage(page)) return refused;
      if (hovering) clearTimeout(autoHide);
      else armAutoHide();
      return accepted;
    },
    'deck:toggle': async () => {
      await toggleCommandDeck(localhostUrl);
      return accepted;
    },
    'deck:getConfig': async () => ({
      enabled: await isCommandDeckEnabled(),
      hoverToExpand: false,
      launchAtStart: false,
      hideWhenIdle: true,
      ...layout,
    }),
    'deck:setLayout': async (page, wanted) => {
      if (!isDeckPage(page)) return refused;
      takeLayout(wanted);
      applyBounds();
      await saveLayout();
      return { ...accepted, ...layout };
    },
    'deck:setConfig': async (_page, settings) => {
      const merged = await saveSettings(settings);
      takeLayout(merged);
      if (settings?.enabled === false) closeCommandDeck();
      return merged;
    },
    // Small windows lead there too: they have no room for the pages of the frame.
    'deck:navigate': (page, path) => {
      if (!(isDeckPage(page) || isChatPage(page.pageId)) || !isAppRoute(path)) return refused;
      openInMainWindow(localhostUrl, path);
      return accepted;
    },
  });
}

export function teardownCommandDeckIPC(): void {
  stopAnswering();
}

/** An explicit open: shown and focused at once, whatever the page is doing. */
export async function openCommandDeck(localhostUrl: string): Promise<void> {
  if (!QUICK_PANEL_ENABLED) return;
  const version = ++requestVersion;
  if (!(await isCommandDeckEnabled()) || version !== requestVersion) return;
  clearTimeout(autoHide);
  requested = true;
  deckMode = 'deck';
  reveal = null;
  notificationSoundPending = false;
  focusOnShow = true;
  await showCommandDeck(localhostUrl, version);
}

export async function toggleCommandDeck(localhostUrl: string): Promise<void> {
  if (requested) hideCommandDeck();
  else await openCommandDeck(localhostUrl);
}

/** Tells the user that something waits. An open panel shows it by itself and is left alone. */
export async function revealCommandDeck(localhostUrl: string, options: DeckRevealOptions): Promise<void> {
  if (options.reason !== 'attention') return openCommandDeck(localhostUrl);
  const before = requestVersion;
  if (!(await isCommandDeckEnabled()) || before !== requestVersion) return;
  if (requested && deckMode !== 'notification') return;

  const version = ++requestVersion;
  clearTimeout(autoHide);
  requested = true;
  deckMode = 'notification';
  reveal = {
    title: options.title || 'Your team has an update',
    body: options.body || null,
    href: options.href || null,
  };
  focusOnShow = false;
  notificationMs = options.autoHideMs && options.autoHideMs > 0 ? options.autoHideMs : NOTIFICATION_MS;
  notificationSoundPending = true;
  await showCommandDeck(localhostUrl, version);
  if (version === requestVersion && isCommandDeckVisible()) {
    armAutoHide();
    if (rendererReady) playPendingTick();
  }
}

export function hideCommandDeck(): void {
  clearTimeout(autoHide);
  requested = false;
  if (isCommandDeckVisible()) deckWindow?.hide();
  publishState();
}

export function closeCommandDeck(): void {
  clearTimeout(autoHide);
  requested = false;
  if (deckWindow && !deckWindow.isDestroyed()) deckWindow.close();
}

export function isCommandDeckVisible(): boolean {
  return deckWindow !== undefined && !deckWindow.isDestroyed() && deckWindow.isVisible();
}

export async function isCommandDeckEnabled(): Promise<boolean> {
  return (await savedSettings()).enabled !== false;
}

async function showCommandDeck(localhostUrl: string, version: number): Promise<void> {
  takeLayout(await savedSettings());
  // A later request, a hide or a close won meanwhile.
  if (!requested || version !== requestVersion) return;
  if (!deckWindow || deckWindow.isDestroyed()) {
    rendererReady = false;
    deckWindow = createDeckWindow(localhostUrl);
  }
  publishState();
  if (deckMode === 'notification') return; // Hidden until the page has measured the card.
  applyBounds(Math.max(lastContentHeight, OPEN_HEIGHT));
  deckWindow.show();
  deckWindow.focus();
  focusOnShow = false;
}

function takeMeasurement(height: unknown): void {
  lastContentHeight = Number(height) > 0 ? Number(height) : MIN_HEIGHT;
  applyBounds();
  if (!deckWindow) return;
  if (rendererReady && !deckWindow.isVisible()) {
    deckWindow.showInactive();
    armAutoHide();
  }
  if (rendererReady) playPendingTick();
  if (focusOnShow) {
    focusOnShow = false;
    deckWindow.focus();
  }
}

function createDeckWindow(localhostUrl: string): BrowserWindow {
  const window = createFloatingWindow({
    ...boundsFor(activeWorkArea(), deckMode, layout, MIN_HEIGHT),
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

  window.webContents.on('did-start-loading', () => {
    rendererReady = false;
  });
  window.webContents.on('render-process-gone', hideCommandDeck);
  window.webContents.on('did-fail-load', (_event, code, description, _url, isMainFrame) => {
    if (!isMainFrame || code === LOAD_ABORTED || deckWindow !== window) return;
    console.error(`[Quick Panel] Page failed to load: ${code} ${description}`);
    closeCommandDeck();
  });
  window.on('blur', () => deckMode !== 'notification' && hideCommandDeck());
  window.on('move', () => {
    clearTimeout(dropped);
    dropped = setTimeout(snapToAnchor, DROPPED_MS);
  });
  window.on('show', () => whenSeenOrHidden());
  window.on('hide', () => whenSeenOrHidden());
  const stopDisplayWatch = startDisplayWatch();
  window.once('closed', () => {
    stopDisplayWatch();
    if (deckWindow !== window) return;
    clearTimeout(autoHide);
    clearTimeout(dropped);
    requested = false;
    rendererReady = false;
    deckWindow = undefined;
    whenSeenOrHidden();
  });
  window.loadURL(`${localhostUrl}/command-deck`).catch(() => {}); // Told by the event above.
  return window;
}

function applyBounds(height = lastContentHeight): void {
  if (!deckWindow || deckWindow.isDestroyed()) return;
  placed = boundsFor(activeWorkArea(), deckMode, layout, height);
  deckWindow.setBounds(placed);
}

/** A drag never leaves the window where it was dropped, but at the nearest anchor. */
function snapToAnchor(): void {
  if (!deckWindow || deckWindow.isDestroyed()) return;
  const bounds = deckWindow.getBounds();
  // Displays that aren't counted in whole pixels round a little.
  const isWhereWePutIt = placed && Math.hypot(bounds.x - placed.x, bounds.y - placed.y) < 3;
  if (isWhereWePutIt) return;
  const anchor = nearestAnchor(activeWorkArea(), bounds);
  if (anchor !== layout.anchor) {
    layout = { ...layout, anchor };
    void saveLayout();
  }
  applyBounds();
}

/** Brings the window back when the display it was on has gone. */
function startDisplayWatch(): () => void {
  const rescue = () => {
    if (!deckWindow || deckWindow.isDestroyed()) return;
    if (!isOnScreen(activeWorkArea(), deckWindow.getBounds())) applyBounds();
  };
  screen.on('display-added', rescue);
  screen.on('display-removed', rescue);
  screen.on('display-metrics-changed', rescue);
  return () => {
    screen.off('display-added', rescue);
    screen.off('display-removed', rescue);
    screen.off('display-metrics-changed', rescue);
  };
}

/** It comes to the display that the user is on, and stays on its own from then on. */
function activeWorkArea(): Rectangle {
  const display =
    deckWindow && isCommandDeckVisible()
      ? screen.getDisplayMatching(deckWindow.getBounds())
      : screen.getDisplayNearestPoint(screen.getCursorScreenPoint());
  return display.workArea;
}

function armAutoHide(): void {
  clearTimeout(autoHide);
  autoHide = setTimeout(() => {
    if (requested && deckMode === 'notification') hideCommandDeck();
  }, notificationMs);
}

function playPendingTick(): void {
  if (!notificationSoundPending || deckMode !== 'notification' || !isCommandDeckVisible()) return;
  notificationSoundPending = false;
  playFloatingNotificationTick(deckWindow!);
}

function snapshot(): DeckSnapshot {
  return { mode: requested ? deckMode : 'hidden', reveal };
}

function publishState(): void {
  push(deckWindow, 'deck:state', snapshot());
}

function isDeckPage({ pageId }: PageCaller): boolean {
  return deckWindow !== undefined && !deckWindow.isDestroyed() && deckWindow.webContents.id === pageId;
}

function takeLayout(wanted: Partial<DeckLayout> | undefined): void {
  const anchor = DECK_ANCHORS.find((known) => known === wanted?.anchor) ?? layout.anchor;
  const size = DECK_SIZES.find((known) => known === wanted?.size) ?? layout.size;
  layout = { anchor, size };
}

/** A layout that can't be saved costs the next launch the layout, nothing else. */
async function saveLayout(): Promise<void> {
  await saveSettings({ ...layout }).catch(() => {});
}

async function saveSettings(settings: DeckSettings): Promise<DeckSettings> {
  const commandDeck = { ...(await savedSettings()), ...settings };
  await configManager.updateConfig({ commandDeck });
  return commandDeck;
}

async function savedSettings(): Promise<DeckSettings> {
  return configManager.getConfig().then(
    ({ commandDeck }) => commandDeck ?? {},
    () => ({}),
  );
}
