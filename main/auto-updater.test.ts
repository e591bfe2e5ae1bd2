/*
 * Drives the updater with fake timers and an event emitter in place of the real update facility.
 * Page channels are replaced too: `answered` holds the handlers that are registered now, and
 * `pushed` collects what is broadcast to the pages. Events go in through the facility, and the
 * tests look at the state, the broadcasts and the number of checks.
 */
import { EventEmitter } from 'node:events';
import { beforeEach, expect, test, vi } from 'vitest';
import { setPageChannels } from '@/system/page-channels';
import { AutoUpdater, type UpdateFacility } from './auto-updater';

vi.mock('@/desktop/runtime', () => ({ app: { isPackaged: false, on: () => {} } }));

let updater: AutoUpdater;
const answered = new Map<string, () => unknown>();
const pushed: unknown[] = [];
const facility = Object.assign(new EventEmitter(), {
  checkForUpdates: vi.fn(async () => ({
    isUpdateAvailable: false,
    updateInfo: {},
    // A function can't be cloned, so a check that handed this result on to a page as it is would
    // fail below.
    cancellationToken: () => {},
  })),
  downloadUpdate: vi.fn(async () => {
    throw new Error('Please check update first');
  }),
  quitAndInstall: vi.fn(),
}) as unknown as UpdateFacility & EventEmitter;

beforeEach(() => {
  updater = new AutoUpdater({ quitAndLeaveTo: vi.fn() });
  vi.useFakeTimers();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  setPageChannels({
    handle: (channel, answer) => {
      answered.set(channel, answer as never);
      return () => void answered.delete(channel);
    },
    broadcast: (_channel, payload) => void pushed.push(payload),
    sendTo: () => {},
  });
  // Vitest runs a function returned from `beforeEach` after each test.
  return () => vi.useRealTimers();
});

test('without a release feed a check says where updates come from', async () => {
  await updater.initAutoUpdater();
  expect(await answered.get('updater:checkForUpdates')!()).toEqual({
    error: expect.stringContaining('runs from its sources'),
  });
  updater.cleanupAutoUpdater();
});

test('checks soon and then every hour, downloads only when asked, and tells every window', async () => {
  await updater.initAutoUpdater(async () => facility);
  expect(facility.autoDownload).toBe(false);
  expect(updater.getUpdateState()).toEqual({ status: 'idle' });
  await vi.advanceTimersByTimeAsync(10_000);
  // Brings the clock to exactly one hour: one check falls early, the second on the hour.
  await vi.advanceTimersByTimeAsync(60 * 60_000 - 10_000);
  expect(facility.checkForUpdates).toHaveBeenCalledTimes(2);

  facility.emit('update-available', { version: '2.0.0' });
  facility.emit('download-progress', { percent: 1, bytesPerSecond: 2, total: 3, transferred: 4, delta: 5 });
  // Second from the end, because the progress event was broadcast after it.
  expect(pushed.at(-2)).toEqual({ status: 'available', info: { version: '2.0.0' } });
  // Progress replaces the whole state, so the version from before is no longer in it.
  expect(updater.getUpdateState()).not.toHaveProperty('info');
  // The facility rejects here, and the caller gets that as a result instead of an exception.
  expect(await updater.downloadUpdate()).toEqual({ success: false, error: 'Please check update first' });
  facility.emit('update-downloaded', { version: '2.0.0' });
  // Long enough for two more hourly checks, which must not come once an update is downloaded.
  await vi.advanceTimersByTimeAsync(2 * 60 * 60_000);
  expect(facility.checkForUpdates, 'one that is there already').toHaveBeenCalledTimes(2);
  // The answer has to travel to a page.
  expect(structuredClone(await answered.get('updater:checkForUpdates')!())).toBeTruthy();

  updater.cleanupAutoUpdater();
  expect(answered.size).toBe(0);
  await vi.advanceTimersByTimeAsync(2 * 60 * 60_000);
  // Still three after two more hours, so cleanup has stopped the timer as well as removed the
  // handlers.
  expect(facility.checkForUpdates).toHaveBeenCalledTimes(3);
});
