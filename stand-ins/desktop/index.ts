/**
 * The desktop runtime over an installed Chromium, for machines that lack Electron's program. It
 * offers the names that the app takes from `electron`, and a test can press all that a person could.
 */
import type { ClientRequestConstructorOptions } from 'electron';
import { app } from './app';
import { ClientRequest } from './client-request';
import { listenToStarter } from './control';
import { requireReady } from './runtime';
import { screen as displays } from './screen';
import { Session } from './session';
import { isOnline } from './system';

export { ipcMain } from './channels';
export { dialog } from './dialogs';
export { Menu, MenuItem, Tray } from './menu';
export { NativeImage as nativeImage } from './native-image';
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
/**
 * The readiness check runs when a member is read, not at import, so a module can import `screen`
 * early and use it later.
 */
export const screen = new Proxy(displays, {
  get(target, name) {
    requireReady("The 'screen' module can't be used before the app 'ready' event");
    const member = Reflect.get(target, name);
    // Bound to the target: called on the proxy, a method would get the proxy as `this`, through
    // which private fields can't be reached.
    return typeof member === 'function' ? member.bind(target) : member;
  },
});
const NO_SESSION = 'Session can only be received when app is ready';
export const session = {
  // A getter, because a plain field would ask for the session while this module loads.
  get defaultSession() {
    requireReady(NO_SESSION);
    return Session.defaultSession;
  },
  fromPartition(partition: string) {
    requireReady(NO_SESSION);
    return Session.fromPartition(partition);
  },
};
/**
 * `fetch` looks up the default session at each call and, unlike `session.defaultSession`, makes no
 * readiness check here.
 */
export const net = {
  request: (options: ClientRequestConstructorOptions) => new ClientRequest(options),
  fetch: (input: string | Request, init?: RequestInit) => Session.defaultSession.fetch(input, init),
  isOnline,
};

export { app };

// Runs as a side effect of the import, after the modules imported above have been evaluated.
listenToStarter();
