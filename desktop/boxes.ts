import { withHandsOff } from '@/system/hands-off';
import { BrowserWindow, dialog, type MessageBoxOptions } from './runtime';

/** Shows a box of the system over the window that its owner is in, and answers the index of the button that was pressed. */
export const showBox = (options: MessageBoxOptions): Promise<number> =>
  withHandsOff(async () => {
    const focused = BrowserWindow.getFocusedWindow();
    const holder = !focused && process.platform === 'darwin' ? new BrowserWindow(UNSEEN) : undefined;
    // Its owner writes elsewhere at this moment: an Enter that is meant for that answers nothing here.
    holder?.showInactive();
    const window = focused ?? holder;
    try {
      const { response } = await (window
        ? dialog.showMessageBox(window, options)
        : dialog.showMessageBox(options));
      return response;
    } finally {
      // The app may have ended meanwhile, and closed it.
      if (holder && !holder.isDestroyed()) holder.destroy();
    }
  });

/**
 * A Mac stands still until a box without a window is answered, with all agents and pages. So one that comes while its owner is
 * in another application gets a window of which nothing is seen.
 */
const UNSEEN = {
  width: 1,
  height: 1,
  show: false,
  frame: false,
  transparent: true,
  hasShadow: false,
  alwaysOnTop: true,
};
