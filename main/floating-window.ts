import type { BrowserWindow, BrowserWindowConstructorOptions } from '@/desktop/runtime';
import { createAppWindow } from './app-window';
import { closeWhateverItHolds } from './unsaved-work';

const TYPES: NodeJS.Dict<string> = {
  // Only such a window may lie over the full screen of another application.
  darwin: 'panel',
  // The list of windows leaves no other kind out: `skipTaskbar` isn't for Linux.
  linux: 'toolbar',
};

/** A window that lies over the user's other work and shows nothing but what its page draws. Whoever makes it shows it. */
export function createFloatingWindow(options: BrowserWindowConstructorOptions): BrowserWindow {
  const window = createAppWindow({
    show: false,
    type: TYPES[process.platform],
    frame: false,
    transparent: true,
    backgroundColor: '#00000000',
    minimizable: false,
    maximizable: false,
    skipTaskbar: true,
    alwaysOnTop: true,
    ...options,
  });
  closeWhateverItHolds(window);
  return window;
}

/** Wherever the user is: on every workspace, and over applications that fill the screen. */
export function keepOverEverything(window: BrowserWindow): void {
  window.setAlwaysOnTop(true, 'screen-saver');
  // Otherwise macOS takes the app for one without windows of its own, and its icon and menus away.
  const options = { visibleOnFullScreen: true, skipTransformProcessType: true };
  window.setVisibleOnAllWorkspaces(true, options);
}
