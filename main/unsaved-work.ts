import { setTimeout as sleep } from 'node:timers/promises';
import type { Unsaved, UnsavedRequests } from '@/common/channels/shell';
import { type BrowserWindow, dialog } from '@/desktop/runtime';
import { answerPages } from '@/system/page-channels';
import { push } from './channels/register';
import { leaveQuestion } from './leave-question.pure';
import { isQuitting } from './quit';

/** Longer than saving takes while the cloud answers. */
const SAVE_MS = 4_000;

/** What the main window's page holds now that would go with it. */
let unsaved: readonly Unsaved[] = [];
let onReady = () => {};

/** Registered once: the window can be created again, a channel can't. */
export function registerUnsavedChannels(mainWindow: () => BrowserWindow | undefined): void {
  const isMain = (pageId: number) => pageId === mainWindow()?.webContents.id;
  answerPages<UnsavedRequests>({
    'window:set-unsaved': ({ pageId }, now) => {
      if (isMain(pageId)) unsaved = now;
    },
    'window:ready-to-leave': ({ pageId }, left) => {
      if (!isMain(pageId)) return;
      unsaved = left;
      onReady();
    },
  });
}

/** Whether the window's page may go. What saves itself does so first; the owner is asked about the rest. */
export function mayLeave(window: BrowserWindow | undefined, show = () => {}): true | Promise<boolean> {
  if (unsaved.length === 0 || !window || window.isDestroyed()) return true;
  return saveAndAsk(window, show);
}

async function saveAndAsk(window: BrowserWindow, show: () => void): Promise<boolean> {
  const ready = new Promise<void>((done) => {
    onReady = done;
  });
  push(window, 'window:leaving', undefined);
  await Promise.race([ready, sleep(SAVE_MS)]);
  if (unsaved.length === 0 || window.isDestroyed()) return true;
  show();
  return ask(window);
}

const ask = async (window: BrowserWindow) =>
  (await dialog.showMessageBox(window, leaveQuestion(unsaved))).response === 0;

/** The same for a window that is closed or loaded anew: its page alone would keep it open without a word. */
export function askBeforeLosing(window: BrowserWindow): void {
  let [asking, closing, leaving] = [false, false, false];
  const leaveWhen = async (may: () => true | Promise<boolean>, leave: () => void) => {
    if (asking) return;
    asking = true;
    leaving = await may();
    asking = false;
    if (leaving && !window.isDestroyed()) leave();
  };
  const close = () => window.close();
  const reload = () => window.webContents.reload();
  window.on('close', (event) => {
    closing = true;
    if (isQuitting() || leaving || unsaved.length === 0) return;
    event.preventDefault();
    void leaveWhen(() => mayLeave(window), close);
  });
  window.webContents.on('will-prevent-unload', (event) => {
    if (isQuitting() || leaving) return event.preventDefault();
    // A page inside this one, such as an app that is looked at, may hold text that only it knows of.
    if (unsaved.length === 0) void leaveWhen(() => ask(window), closing ? close : reload);
    else void leaveWhen(() => mayLeave(window), reload);
    closing = false;
  });
  window.webContents.on('did-navigate', () => {
    leaving = false;
  });
  window.once('closed', () => {
    unsaved = [];
  });
}

/**
 * For a window whose page has no say in it. Nobody would be asked: a page that holds something typed would keep its
 * window open without a word, and with it the whole app.
 */
export function closeWhateverItHolds(window: BrowserWindow): void {
  window.webContents.on('will-prevent-unload', (event) => event.preventDefault());
}
