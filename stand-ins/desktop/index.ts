/**
 * The desktop runtime over an installed Chromium, for machines that lack Electron's program. It
 * offers the names that the app takes from `electron`, and a test can press all that a person could.
 */
import type { ClientRequestConstructorOptions } from 'electron';
import { app } from './app';
import { ClientRequest } from './client-request';
import { listenToStarter } from './control';
import { Session } from './session';
import { isOnline } from './system';

export { ipcMain } from './channels';
export { dialog } from './dialogs';
export { Menu, MenuItem, Tray } from './menu';
export { NativeImage as nativeImage } from './native-image';
export { screen } from './screen';
export {
  ClipboardItem,
  clipboard,
  desktopCapturer,
  globalShortcut,
  Notification,
  nativeTheme,
  powerMonitor,
  shell,
  systemPreferences,
} from './system';
export { WebContents as webContents } from './web-contents';
export { BrowserWindow } from './windows';
export const session = Session;
export const net = {
  request: (options: ClientRequestConstructorOptions) => new ClientRequest(options),
  fetch: (input: string | Request, init?: RequestInit) => Session.defaultSession.fetch(input, init),
  isOnline,
};

export { app };

app.launch();
listenToStarter();
