/*
 * Plays a system shutdown against a window whose page first holds nothing unsaved and then a
 * workflow. The page's side is played by calling the captured channel handlers, and the app's quit
 * by a mock that asks mayLeave before it counts as ended.
 */
import { expect, test, vi } from 'vitest';
import type { BrowserWindow } from '@/desktop/runtime';
import { setPageChannels } from '@/system/page-channels';
import { FakeWindow } from './testing/fake-window';
import { UnsavedWork } from './unsaved-work';

/**
 * Hoisted because the mock's factory runs while the imports above load, before an ordinary
 * constant would be set.
 */
const quit = vi.hoisted(() => vi.fn());
vi.mock('@/desktop/runtime', () => ({ app: { quit } }));

test('Windows waits with shutting down until the page has saved itself and the app has quit, and for nothing else', async () => {
  // Keeps the handlers by channel name, so the test can speak as the page.
  const answers = new Map<string, (page: { pageId: number }, left: string[]) => void>();
  setPageChannels({
    handle: (channel, answer) => {
      answers.set(channel, answer as never);
      return () => {};
    },
    broadcast: () => {},
    sendTo: () => {},
  });
  const fake = new FakeWindow();
  const window = fake as unknown as BrowserWindow;
  const work = new UnsavedWork({ isQuitting: () => false });
  work.registerUnsavedChannels(() => window);
  work.askBeforeLosing(window);
  const ended = vi.fn();
  // As the app does before it ends.
  quit.mockImplementation(async () => (await work.mayLeave(window)) && ended());
  // Tells whether the shutdown was held back.
  const shutDown = () => {
    const preventDefault = vi.fn();
    fake.emit('query-session-end', { preventDefault });
    return preventDefault.mock.calls.length > 0;
  };
  const tell = (channel: string, kinds: string[]) =>
    answers.get(channel)!({ pageId: fake.webContents.id }, kinds);

  expect([shutDown(), quit.mock.calls]).toEqual([false, []]);
  tell('window:set-unsaved', ['workflow']);
  expect(shutDown()).toBe(true);
  expect(fake.webContents.send).toHaveBeenCalledWith('window:leaving', undefined);
  expect(ended).not.toHaveBeenCalled();
  // An empty list means all is saved: it ends the wait at once, and no question is asked, for
  // which the mocked runtime has no dialog.
  tell('window:ready-to-leave', []);
  await vi.waitFor(() => expect(ended).toHaveBeenCalledOnce());
});
