import { isRecent } from '@/common/time-limit';
import { type BrowserWindow, dialog } from '@/desktop/runtime';

const SOON_MS = 60_000;

/**
 * A window whose page's process has ended stays white. Its page is loaded again; where that process ends once more
 * right away, its person is told first. A small window is closed then: whoever needs it opens another.
 */
export function loadAgainWhenLost(window: BrowserWindow): void {
  let lostAt = Number.NEGATIVE_INFINITY;
  const loadAgain = () => {
    if (!window.isDestroyed()) window.webContents.reload();
  };
  window.webContents.on('render-process-gone', (_event, { reason }) => {
    if (reason === 'clean-exit') return;
    console.error(`[Brimlet] The process of the page ${window.webContents.getURL()} has ended: ${reason}`);
    const soon = isRecent(lostAt, SOON_MS);
    lostAt = Date.now();
    // The runtime is still busy with the end of the old one.
    if (!soon) setImmediate(loadAgain);
    else if (window.isAlwaysOnTop()) setImmediate(() => window.destroy());
    else void dialog.showMessageBox(window, TWICE).then(loadAgain);
  });
}

const TWICE = {
  type: 'warning' as const,
  message: 'This page has stopped working twice within a minute',
  detail: 'Your agents work on. If it happens again, quit Brimlet and start it anew.',
  buttons: ['Load Again'],
};
