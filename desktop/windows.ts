import { BrowserWindow } from './runtime';

/** The open window that shows a page, which channels know by its id. */
export const windowOf = (pageId: number): BrowserWindow | undefined =>
  BrowserWindow.getAllWindows().find(
    (candidate) => !candidate.isDestroyed() && candidate.webContents.id === pageId,
  );

/**
 * For a window whose page has no say in it. Nobody would be asked: a page that holds something typed would keep its
 * window open without a word, and with it the whole app.
 */
export function closeWhateverItHolds(window: BrowserWindow): void {
  window.webContents.on('will-prevent-unload', (event) => event.preventDefault());
}
