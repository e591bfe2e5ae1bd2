/*
 * Plays the end of a page's process on a fake window, under a faked clock. `openPage` hooks the
 * window up and returns `lose`, which reports one such end and lets the reaction run. What the
 * tests compare is the number of reloads, message boxes and closed windows.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { BrowserWindow } from '@/desktop/runtime';
import { FakeWindow } from './testing/fake-window';

const showMessageBox = vi.fn(async () => ({ response: 0 }));
vi.mock('@/desktop/runtime', () => ({ dialog: { showMessageBox } }));
/**
 * Loaded this late because the mock's factory reads `showMessageBox`, which must exist by then.
 */
const { loadAgainWhenLost } = await import('./lost-page');

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 });
  showMessageBox.mockClear();
  // Vitest runs a returned function after the test.
  return () => vi.useRealTimers();
});

function openPage({ small = false } = {}) {
  const reload = vi.fn();
  const destroy = vi.fn();
  const window = Object.assign(new FakeWindow(), { isAlwaysOnTop: () => small, destroy });
  Object.assign(window.webContents, { reload, getURL: () => 'http://localhost/home' });
  loadAgainWhenLost(window as unknown as BrowserWindow);
  const lose = async (reason = 'oom') => {
    window.webContents.emit('render-process-gone', {}, { reason });
    // The reaction waits in `setImmediate`, which is faked too.
    await vi.advanceTimersByTimeAsync(1);
  };
  return { reload, destroy, lose };
}

test('a page that was lost is loaded again, and the second time within a minute its person is told', async () => {
  const { reload, lose } = openPage();
  await lose('clean-exit');
  expect(reload).not.toHaveBeenCalled();
  await lose();
  // With the 1 ms from `lose`, the last loss is now 60,001 ms old and no longer recent.
  vi.advanceTimersByTime(60_000);
  await lose('crashed');
  expect([reload.mock.calls.length, showMessageBox.mock.calls.length]).toEqual([2, 0]);
  showMessageBox.mockImplementationOnce(async () => {
    // The third reload must wait for the answer.
    expect(reload).toHaveBeenCalledTimes(2);
    return { response: 0 };
  });
  await lose();
  expect([reload.mock.calls.length, showMessageBox.mock.calls.length]).toEqual([3, 1]);
});

test('a small window that is lost again goes, so that the next question opens a new one', async () => {
  const { destroy, lose } = openPage({ small: true });
  await lose();
  expect(destroy).not.toHaveBeenCalled();
  await lose();
  expect([destroy.mock.calls.length, showMessageBox.mock.calls.length]).toEqual([1, 0]);
});
