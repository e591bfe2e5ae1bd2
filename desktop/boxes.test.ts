/*
 * Runs `showBox` against a small imitation of the desktop runtime, which keeps its open windows in
 * a shared list. The tests read from that list whether a box got a window made for it, and whether
 * that window is gone afterwards.
 */
import { expect, test, vi } from 'vitest';
import { onPlatform } from '@/test/on-platform';
import { showBox } from './boxes';

/**
 * Hoisted because `vi.mock` moves above the imports, and its factory reads these.
 */
const desktop = vi.hoisted(() => ({ windows: [] as object[], focused: null as object | null }));
const showMessageBox = vi.hoisted(() => vi.fn(async (..._args: object[]) => ({ response: 1 })));
vi.mock('./runtime', () => ({
  BrowserWindow: class {
    static getFocusedWindow = () => desktop.focused;
    // One that shows as it is made takes the keyboard.
    constructor({ show = true }) {
      if (show) throw new Error('Enter, pressed in another application, would answer.');
    }
    showInactive = () => desktop.windows.push(this);
    isDestroyed = () => !desktop.windows.includes(this);
    destroy = () => {
      // Makes a second destroy fail the test, so `showBox` has to ask `isDestroyed` first.
      if (this.isDestroyed()) throw new TypeError('Object has been destroyed');
      desktop.windows.splice(desktop.windows.indexOf(this), 1);
    };
  },
  dialog: { showMessageBox },
}));

test('a box always has a window on a Mac, which stands still otherwise, and leaves none behind', async () => {
  const box = { message: 'Connect your browser?' };
  const windowsMeanwhile: number[] = [];
  showMessageBox.mockImplementation(async (...args) => {
    windowsMeanwhile.push(desktop.windows.length);
    // The response tells how the box was called: 2 with a window before the options, 1 with the
    // options alone.
    return { response: args.length };
  });
  expect(await onPlatform('darwin', () => showBox(box))).toBe(2);
  expect(await onPlatform('win32', () => showBox(box))).toBe(1);
  desktop.focused = {};
  expect(await onPlatform('darwin', () => showBox(box))).toBe(2);
  // Windows open during each box: one made on the Mac, none on Windows, and none on the Mac once a
  // focused window could hold it.
  expect([windowsMeanwhile, desktop.windows]).toEqual([[1, 0, 0], []]);

  // The app ends while its question stands there.
  desktop.focused = null;
  // Empties the list as a quit would. The response 1 is the one window removed, and it must still
  // come back.
  showMessageBox.mockImplementation(async () => ({ response: desktop.windows.splice(0).length }));
  expect(await onPlatform('darwin', () => showBox(box))).toBe(1);
});
