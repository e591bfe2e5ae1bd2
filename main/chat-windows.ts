import type { BrowserWindow } from '@/desktop/runtime';
import { screen } from '@/desktop/runtime';
import type { AppWindows } from './app-window';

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
export class ChatWindows {
  private readonly open = new Map<number, ChatWindow>();
  private made = 0;
  private offset = 0;
  private whenChanged = () => {};

  constructor(private readonly windows: AppWindows) {}

  onChatWindowsChanged(callback: () => void): void {
    this.whenChanged = callback;
  }

  listChatWindows(): { id: number; title: string; hidden: boolean }[] {
    return [...this.open].map(([id, { title, hidden }]) => ({ id, title, hidden }));
  }

  /** Answers a hidden window that the caller shows; with three open, the newest of them in front. */
  createChatWindow(): BrowserWindow {
    const newest = [...this.open.values()].at(-1);
    if (newest && this.open.size >= MAX_CHAT_WINDOWS) {
      this.showChatWindow(newest.window.id);
      return newest.window;
    }

    const window = this.windows.createFloatingWindow({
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
    this.open.set(id, { window, title: `Task ${++this.made}`, hidden: false });
    window.once('closed', () => {
      if (this.open.delete(id)) this.whenChanged();
    });
    this.windows.loadPage(window, '/floating-chat').catch(() => {}); // Closing it ends the load.
    this.whenChanged();
    return window;
  }

  showChatWindow(id: number): void {
    const chat = this.open.get(id);
    if (!chat) return;
    const wasHidden = chat.hidden;
    chat.hidden = false;
    chat.window.show();
    chat.window.focus();
    if (wasHidden) this.whenChanged();
  }

  isChatPage(pageId: number): boolean {
    return this.chatOf(pageId) !== undefined;
  }

  /** For the window that a page belongs to; others are none of ours. */
  changeChatWindow(pageId: number, change: { title: string } | { hidden: true }): void {
    const chat = this.chatOf(pageId);
    if (!chat) return;
    Object.assign(chat, change);
    if (chat.hidden) chat.window.hide();
    this.whenChanged();
  }

  closeChatWindows(): void {
    for (const { window } of [...this.open.values()]) window.close();
  }

  /** Just below the menu bar under the icon; each one a step further, so that none hides another. */
  placeBelow(icon: { x: number; y: number; width: number }, window: BrowserWindow): void {
    const { workArea } = screen.getDisplayNearestPoint({ x: icon.x, y: icon.y });
    const { width } = window.getBounds();
    const centred = Math.round(icon.x + icon.width / 2 - width / 2 + this.offset);
    const x = Math.max(workArea.x, Math.min(centred, workArea.x + workArea.width - width));
    window.setPosition(x, workArea.y + CHAT_MARGIN_BOTTOM);
    this.offset = (this.offset + OFFSET_STEP) % MAX_OFFSET;
  }

  private chatOf(pageId: number): ChatWindow | undefined {
    return [...this.open.values()].find(({ window }) => window.webContents.id === pageId);
  }
}
