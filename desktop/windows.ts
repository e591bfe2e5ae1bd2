import { BrowserWindow } from './runtime';

/** The open window that shows a page, which channels know by its id. */
export const windowOf = (pageId: number): BrowserWindow | undefined =>
  BrowserWindow.getAllWindows().find(
    (candidate) => !candidate.isDestroyed() && candidate.webContents.id === pageId,
  );
