/*
 * Checks the deck's geometry by plain calls, then drives a whole CommandDeck as its page would,
 * through the channel handlers it registers. openDeck builds a deck on fresh modules, with fake
 * windows and a config held in memory; ask then plays the page, and the tests read back the
 * window's bounds, visibility and focus. Timers are fake, so a minute passes at once. The pointer
 * outlives a test, so the one that moves it puts it back.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { boundsFor, MIN_HEIGHT, nearestAnchor, overlap } from './command-deck-layout.pure';
import type { AppConfig } from './config-merge.pure';
import { type FakeWindow, fakeWindows } from './testing/fake-window';

const area = { x: 0, y: 25, width: 1920, height: 1055 };
/** To its right. */
const second = { ...area, x: 1920 };
/**
 * Picks the display only while the window is hidden; a visible one is looked up by its own bounds.
 */
const pointer = { x: 0, y: 0 };

test('places the sheet and its large sizes inside the free area', () => {
  const sheet = (anchor: 'top-left' | 'top-center' | 'top-right', height = 300, on = area) =>
    boundsFor(on, 'deck', { anchor, size: 'compact' }, height);
  expect(sheet('top-center')).toMatchObject({ x: 680, width: 560, height: 300 });
  // The ceiling is 1055 - 12 - 16 = 1027, so 5000 is cut to that.
  expect(sheet('top-left', 5000).height).toBeLessThanOrEqual(area.height);
  expect(sheet('top-left', 1).height).toBe(MIN_HEIGHT);
  // Narrower than the sheet's 560: the raw x is 100 + 400 - 560 - 16 = -76, and the clamp brings
  // it back to the area's left edge, leaving the overhang on the right.
  expect(sheet('top-right', 300, { ...area, x: 100, width: 400 }).x).toBe(100);

  const wide = boundsFor(area, 'deck', { anchor: 'top-left', size: 'wide' }, 0);
  expect(wide).toMatchObject({ x: 360, width: 1200 });
  // Half of 700 less the margin of 16 is 334, so the floor of 420 applies. A large size ignores
  // the width that belongs to the mode.
  const left = boundsFor({ ...area, width: 700 }, 'peek', { anchor: 'top-left', size: 'left' }, 0);
  expect(left.width).toBe(420);
  // A card has one place, whatever the panel's layout is.
  const card = boundsFor(area, 'notification', { anchor: 'top-left', size: 'wide' }, 200);
  expect(card).toMatchObject({ height: 200 });
  expect(card.x + card.width).toBeGreaterThan(1880);
});

test('a dropped window belongs where its centre is; one that only touches an edge is off screen', () => {
  // The thirds end at 640 and 1280. A centre of exactly 1280 (1000 + 280) is still the middle; one
  // pixel more is the right.
  expect(nearestAnchor(area, { x: 1000, width: 560 })).toBe('top-center');
  expect(nearestAnchor(area, { x: 1001, width: 560 })).toBe('top-right');
  expect(nearestAnchor(area, { x: 300, width: 560 })).toBe('top-left');
  expect(overlap(area, { x: -500, y: 100, width: 500, height: 100 })).toBe(false);
  expect(overlap(area, { x: -499, y: 100, width: 500, height: 100 })).toBe(true);
});

let windows: FakeWindow[];
/**
 * An update replaces commandDeck whole, so earlier keys survive only if saveDeckSettings has
 * merged them in.
 */
const config = { commandDeck: {} as object | undefined };
vi.mock('@/desktop/runtime', () => ({
  BrowserWindow: {},
  ipcMain: {},
  screen: {
    on() {},
    off() {},
    getCursorScreenPoint: () => pointer,
    // Both lookups go by x alone: from 1920 on, it is the second display.
    getDisplayNearestPoint: ({ x }: { x: number }) => ({ workArea: x < second.x ? area : second }),
    getDisplayMatching: ({ x }: { x: number }) => ({ workArea: x < second.x ? area : second }),
  },
}));

const handlers: Record<string, (...args: unknown[]) => unknown> = {};
/**
 * Handlers that check their caller compare this id with that of the window's page, so another
 * number plays a stranger.
 */
const ask = (channel: string, argument?: unknown, pageId = 7) =>
  handlers[channel]!({ pageId, url: '' }, argument);

async function openDeck({ panel = true } = {}) {
  // Must precede the import, as QUICK_PANEL_ENABLED is read once, when the module loads. After the
  // reset, page-channels has to be imported anew too, so that the channels are set on the same
  // copy that the deck uses.
  vi.stubEnv('BRIMLET_QUICK_PANEL', panel ? '1' : '');
  vi.resetModules();
  config.commandDeck = {};
  const { setPageChannels } = await import('@/system/page-channels');
  setPageChannels({
    handle: (channel, answer) => {
      handlers[channel] = answer as never;
      return () => {};
    },
    broadcast() {},
    sendTo() {},
  });
  const { CommandDeck } = await import('./command-deck');
  const { Notices } = await import('./notices');
  const fake = fakeWindows();
  windows = fake.made;
  const deck = new CommandDeck({
    windows: fake.windows,
    notices: new Notices(fake.windows),
    main: { openInMainWindow: vi.fn() },
    chats: { isChatPage: () => false },
    config: {
      getConfig: async () => config as AppConfig,
      updateConfig: async (updates) => Object.assign(config, updates) as AppConfig,
    },
  });
  deck.setupCommandDeckIPC();
  return deck;
}

beforeEach(() => {
  vi.useFakeTimers();
  // Vitest runs a function returned from here after each test.
  return () => vi.useRealTimers();
});

test('a card shows once its page has measured it, stays under the pointer, and goes by itself', async () => {
  const deck = await openDeck();
  // A delay that isn't above zero falls back to 12 seconds, which the last steps measure.
  await deck.revealCommandDeck({ reason: 'attention', autoHideMs: -1 });
  const [window] = windows;
  expect(window!.visible).toBe(false);
  expect(await ask('deck:ready')).toEqual({
    mode: 'notification',
    reveal: { title: 'Your team has an update', body: null, href: null, projectId: null },
  });
  expect(await ask('deck:resize', { mode: 'deck', height: 200 })).toEqual({ ok: false });
  expect(await ask('deck:resize', { mode: 'notification', height: 200 }, 8)).toEqual({ ok: false });
  await ask('deck:resize', { mode: 'notification', height: 200 });
  expect(window).toMatchObject({ visible: true, bounds: { height: 200 } });
  expect(window!.focus).not.toHaveBeenCalled();
  expect(window!.webContents.executeJavaScript).toHaveBeenCalledOnce();

  // Stops the running timer. A newer card leaves underPointer as it is, so it stays too, and the
  // full 12 seconds start only when the pointer leaves.
  await ask('deck:engaged', true);
  vi.advanceTimersByTime(60_000);
  expect(window!.visible).toBe(true);
  await deck.revealCommandDeck({ reason: 'attention', title: 'Newer news' });
  await ask('deck:resize', { mode: 'notification', height: 200 });
  vi.advanceTimersByTime(60_000);
  expect(window!.visible).toBe(true);
  await ask('deck:engaged', false);
  vi.advanceTimersByTime(11_999);
  expect(window!.visible).toBe(true);
  vi.advanceTimersByTime(1);
  expect(window!.visible).toBe(false);
});

test('the panel opens at once with the focus, and goes when another window takes it', async () => {
  const deck = await openDeck();
  const opening = deck.openCommandDeck();
  // Comes while the open still awaits the config. It clears the opening number, so the open
  // returns before it makes a window.
  deck.hideCommandDeck();
  await opening;
  expect(windows).toHaveLength(0);

  await ask('deck:toggle');
  const [window] = windows;
  expect(window).toMatchObject({ visible: true, bounds: { width: 560, height: 560 } });
  expect(window!.focus).toHaveBeenCalledOnce();

  // News are in the open panel already; the user goes on with what they look at there.
  await deck.revealCommandDeck({ reason: 'attention' });
  expect(await ask('deck:ready')).toEqual({ mode: 'deck', reveal: null });
  expect(await ask('deck:setMode', 'peek')).toEqual({ ok: true });
  await ask('deck:resize', { mode: 'peek', height: 700 });
  expect(window!.bounds).toMatchObject({ width: 460, height: 700 });
  window!.emit('blur');
  expect(window!.visible).toBe(false);

  // A card leads into the panel, and doesn't go by itself any more.
  await deck.revealCommandDeck({ reason: 'attention' });
  await ask('deck:resize', { mode: 'notification', height: 200 });
  expect(await ask('deck:setMode', 'deck')).toEqual({ ok: true });
  await ask('deck:resize', { mode: 'deck', height: 600 });
  vi.advanceTimersByTime(60_000);
  expect(window!.visible).toBe(true);
  await ask('deck:toggle');
  expect(window!.visible).toBe(false);
});

test('a build without the panel shows cards alone, and the shortcut takes them away', async () => {
  const deck = await openDeck({ panel: false });
  await ask('deck:toggle');
  await deck.revealCommandDeck({ reason: 'tray' });
  expect(windows).toHaveLength(0);
  await deck.revealCommandDeck({ reason: 'attention' });
  await ask('deck:ready');
  await ask('deck:resize', { mode: 'notification', height: 200 });
  expect(windows[0]!.visible).toBe(true);
  expect(await ask('deck:setMode', 'deck')).toEqual({ ok: false });
  // A card counts as requested, so the toggle hides it and never reaches the check for the panel.
  await ask('deck:toggle');
  expect(windows[0]!.visible).toBe(false);
});

test('the panel stays on its display, and settles in the nearest corner after a drag', async () => {
  await openDeck();
  await ask('deck:toggle');
  const window = windows[0]!;
  pointer.x = 2_000;
  // The pointer is on the second display, but the visible window keeps to its own: 1920 - 560 - 16
  // = 1344.
  await ask('deck:resize', { mode: 'deck', height: 700 });
  expect(window.bounds).toMatchObject({ x: 1344, height: 700 });

  // Each move restarts the wait of 250 ms, so pauses of 200 ms don't count as a drop; after the
  // last, 50 ms remain.
  for (const x of [2_100, 2_400, 2_000]) {
    window.bounds = { ...window.bounds, x, y: 300 };
    window.emit('move');
    vi.advanceTimersByTime(200);
  }
  expect(window.bounds).toMatchObject({ x: 2_000, y: 300 });
  vi.advanceTimersByTime(50);
  // The centre, 2000 + 280 = 2280, is left of 1920 + 640 = 2560, so it snaps to the second
  // display's top left: 1920 + 16 and 25 + 12.
  expect(window.bounds).toMatchObject({ x: 1_936, y: 37 });
  await vi.waitFor(() => expect(config.commandDeck).toMatchObject({ anchor: 'top-left' }));
  pointer.x = 0;
});

test('settings can switch cards and panel off', async () => {
  const deck = await openDeck();
  await deck.revealCommandDeck({ reason: 'attention' });
  // Each save reads, merges and writes the whole object. The queue holds the second read until the
  // first write is done, or one would write back a copy without the other's keys.
  await Promise.all([
    ask('deck:setLayout', { size: 'wide' }),
    ask('deck:setConfig', { enabled: false, note: 1 }),
  ]);
  expect(config.commandDeck).toEqual({ enabled: false, note: 1, anchor: 'top-right', size: 'wide' });
  await deck.revealCommandDeck({ reason: 'attention' });
  await deck.openCommandDeck();
  // Both calls look up enabled before they make a window, so the only one is the first card's,
  // which was never measured and so never shown.
  expect(windows).toHaveLength(1);
  expect(windows[0]!.visible).toBe(false);
});
