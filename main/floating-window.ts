import { createAppWindow } from './app-window';
import type { BrowserWindow, BrowserWindowConstructorOptions } from './desktop';

/** A window that lies over the user's other work and shows nothing but what its page draws. Whoever makes it shows it. */
export const createFloatingWindow = (options: BrowserWindowConstructorOptions): BrowserWindow =>
  createAppWindow({
    show: false,
    frame: false,
    transparent: true,
    backgroundColor: '#00000000',
    minimizable: false,
    maximizable: false,
    skipTaskbar: true,
    alwaysOnTop: true,
    ...options,
  });
