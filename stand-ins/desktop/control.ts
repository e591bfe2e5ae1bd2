/*
 * Lets the program that started the app drive it from outside. That program sends the name of a
 * method with arguments and an id; `listenToStarter` calls the method on `control` and sends the
 * value or the error's text back under the same id. The methods pass the call on to windows,
 * menus, dialogs and the rest of the desktop, and keep no state here.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Point, Rectangle } from 'electron';
import { messageOf } from '@/common/text/error-message.pure';
import { app } from './app';
import type { DialogAnswer } from './boxes';
import { ipcMain } from './channels';
import { dialogControl } from './dialogs';
import { Menu, Tray } from './menu';
import { DEBUGGER_PORT } from './profile';
import { screen } from './screen';
import { longestStandstill, watchStandstill } from './standstill';
import { clipboard, Notification, opened, pressShortcut } from './system';
import { BrowserWindow } from './windows';

const theTray = () => {
  const [tray] = Tray.all;
  if (!tray) throw new Error('The app shows no tray icon.');
  return tray;
};
const theMenu = (menu: Menu | null, whose: string) => {
  if (!menu) throw new Error(`${whose} has no menu.`);
  return menu;
};
/**
 * Throws for an id that is closed or unknown, so the caller gets a clear text and not a failure on
 * undefined.
 */
const theWindow = (id: number) => {
  const window = BrowserWindow.fromId(id);
  if (!window) throw new Error(`No window ${id} is open.`);
  return window;
};

/** All that a person could do to the desktop around the pages, for the program that started the app. */
const control = {
  /** Where a debugger finds the browser. */
  async debugger(): Promise<string> {
    const file = join(app.getPath('userData'), 'windows', DEBUGGER_PORT);
    // Looks every 25 ms until the file holds two lines, port and path. A missing file reads as ''
    // and a half-written '9222' has no second line, so both mean waiting on. There is no time
    // limit here; the caller has to set one.
    for (;;) {
      const [port, path] = (await readFile(file, 'utf8').catch(() => '')).split('\n');
      if (path) return `http://127.0.0.1:${port}`;
      await sleep(25);
    }
  },
  async windows() {
    // Each entry waits for the target of its window and reads address, title and state only after
    // that. The list therefore comes when the slowest window is ready, and one failure fails the
    // whole call.
    return Promise.all(
      BrowserWindow.getAllWindows().map(async (window) => ({
        id: window.id,
        targetId: (await window.webContents.target).info.targetId,
        url: window.webContents.getURL(),
        title: window.getTitle(),
        bounds: window.getBounds(),
        visible: window.isVisible(),
        focused: window.isFocused(),
        fullScreen: window.isFullScreen(),
        onTop: window.alwaysOnTopLevel() ?? null,
        hidesDock: window.hidesDock(),
        losesFirstPress: window.losesFirstPress(),
      })),
    );
  },
  /** Those of the channels that no part of the process answers. */
  unanswered: (channels: string[]) => channels.filter((channel) => !ipcMain.answers(channel)),
  setBounds: (id: number, bounds: Partial<Rectangle>) => theWindow(id).setBounds(bounds),
  setFullScreen: (id: number, flag: boolean) => theWindow(id).setFullScreen(flag),
  focusWindow: (id: number) => theWindow(id).focus(),
  closeWindow: (id: number) => theWindow(id).close(),

  menu: () => theMenu(Menu.getApplicationMenu(), 'The app').data(),
  chooseMenu: (labels: string[]) => theMenu(Menu.getApplicationMenu(), 'The app').choose(labels),

  tray: () => {
    const { tooltip, menu } = theTray();
    // An icon without a menu is no error here and gives an empty list, unlike in `pressTray`.
    return { tooltip, menu: menu?.data() ?? [] };
  },
  /** Presses the icon itself, or an item of its menu. */
  pressTray: (labels: string[]) => {
    const tray = theTray();
    // The icon's own menu goes first, then the one that popped up last. A menu that only pops up
    // must have done so before its items can be chosen.
    if (labels.length === 0) tray.emit('click', {}, tray.getBounds(), screen.getCursorScreenPoint());
    else theMenu(tray.menu ?? Menu.lastPopup ?? null, 'The tray icon').choose(labels);
  },
  pressShortcut,

  dialogs: () => dialogControl.shown(),
  answerDialog: (answer: DialogAnswer) => dialogControl.answer(answer),
  opened: () => opened,
  notifications: () => Notification.shown.map(({ title, body }) => ({ title, body })),
  clipboard: () => clipboard.readText(),
  plugDisplays: (areas: [Rectangle, ...Rectangle[]]) => screen.plug(areas),
  pointAt: (point: Point) => screen.pointAt(point),
  /** What the process takes of this computer. */
  usage: () => {
    const { user, system } = process.cpuUsage();
    // `cpuUsage` counts microseconds since the process began: 1,500,000 of user and 500,000 of
    // system time make 2,000 ms. For the load over a while, take two readings and divide the
    // difference by that of `at`.
    return { at: Date.now(), cpuMs: (user + system) / 1_000, memory: process.memoryUsage.rss() };
  },
  watchStandstill,
  longestStandstill,
  quit: () => {
    // Quitting waits for the next turn of the event loop, so the answer to this very call is sent
    // before the app begins to close.
    setImmediate(() => app.quit());
  },
};

export type DesktopControl = typeof control;

interface Call {
  id: number;
  method: keyof DesktopControl;
  args: unknown[];
}

/** Answers the program that started the app over its process channel, if it opened one. */
export function listenToStarter(): void {
  // `process.send` exists only in a process that was started with a message channel.
  if (!process.send) return;
  // From here on a box without a prepared answer stays open until `answerDialog` is called.
  dialogControl.attended = true;
  process.on('message', async ({ id, method, args }: Call) => {
    try {
      // The call is made inside the `try`, so an unknown method name, too, comes back as an error
      // text and the starter isn't left waiting.
      const value = await (control[method] as (...args: unknown[]) => unknown)(...args);
      process.send?.({ id, value });
    } catch (error) {
      process.send?.({ id, error: messageOf(error) });
    }
  });
  // Whoever drives the app is gone, and nobody else knows of it.
  process.once('disconnect', () => app.quit());
}
