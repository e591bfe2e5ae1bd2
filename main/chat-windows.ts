import type { BrowserWindow } from '@/desktop/runtime';
import { screen } from '@/desktop/runtime';
import { createFloatingWindow } from './floating-window';

const CHAT_WIDTH = 440;
const CHAT_MIN_WIDTH = 320;
const CHAT_MIN_HEIGHT = 400;
const CHAT_MARGIN_BOTTOM = 20;
const OFFSET_STEP = 30;
const MAX_OFFSET = 150;
const MAX_CHAT_WINDOWS = 3;

interface ChatWindow {
  window: BrowserWindow;
  title: string;
  hidden: boolean;
}

/** Small windows for one task each, in the order they were made. The tray's menu lists them. */
const chatWindows = new Map<number, ChatWindow>();
let windowCounter = 0;
let windowOffset = 0;
let whenChanged = () => {};

export function onChatWindowsChanged(callback: () => void): void {
  whenChanged = callback;
}

export function listChatWindows(): { id: number; title: string; hidden: boolean }[] {
  return [...chatWindows].map(([id, { title, hidden }]) => ({ id, title, hidden }));
}

/** Answers a hidden window that the caller shows; with three open, the newest of them in front. */
export function createChatWindow(localhostUrl: string): BrowserWindow {
  const newest = [...chatWindows.values()].at(-1);
  if (newest && chatWindows.size >= MAX_CHAT_WINDOWS) {
    showChatWindow(newest.window.id);
    return newest.window;
  }

  const window = createFloatingWindow({
    width: CHAT_WIDTH,
    height: Math.round(screen.getPrimaryDisplay().workAreaSize.height / 2),
    minWidth: CHAT_MIN_WIDTH,
    minHeight: CHAT_MIN_HEIGHT,
    fullscreenable: false,
    hasShadow: true,
    roundedCorners: true,
    ...(process.platform === 'darwin' ? { vibrancy: 'under-window', visualEffectState: 'active' } : {}),
    ...(process.platform === 'win32' ? { backgroundMaterial: 'acrylic' } : {}),
  });
  const { id } = window;
  chatWindows.set(id, { window, title: `Task ${++windowCounter}`, hidden: false });
  window.once('closed', () => {
    if (chatWindows.delete(id)) whenChanged();
  });
  window.loadURL(`${localhostUrl}/floating-chat`).catch(() => {}); // Closing it ends the load.
  whenChanged();
  return window;
}

export function showChatWindow(id: number): void {
  const chat = chatWindows.get(id);
  if (!chat) return;
  const wasHidden = chat.hidden;
  chat.hidden = false;
  chat.window.show();
  chat.window.focus();
  if (wasHidden) whenChanged();
}

const chatOf = (pageId: number) =>
  [...chatWindows.values()].find(({ window }) => window.webContents.id === pageId);

export const isChatPage = (pageId: number) => chatOf(pageId) !== undefined;

/** For the window that a page belongs to; others are none of ours. */
export function changeChatWindow(pageId: number, change: { title: string } | { hidden: true }): void {
  const chat = chatOf(pageId);
  if (!chat) return;
  Object.assign(chat, change);
  if (chat.hidden) chat.window.hide();
  whenChanged();
}

export function closeChatWindows(): void {
  for (const { window } of [...chatWindows.values()]) window.close();
}

/** Just below the menu bar under the icon; each one a step further, so that none hides another. */
export function placeBelow(icon: { x: number; y: number; width: number }, window: BrowserWindow): void {
  const { workArea } = screen.getDisplayNearestPoint({ x: icon.x, y: icon.y });
  const { width } = window.getBounds();
  const centred = Math.round(icon.x + icon.width / 2 - width / 2 + windowOffset);
  const x = Math.max(workArea.x, Math.min(centred, workArea.x + workArea.width - width));
  window.setPosition(x, workArea.y + CHAT_MARGIN_BOTTOM);
  windowOffset = (windowOffset + OFFSET_STEP) % MAX_OFFSET;
}
