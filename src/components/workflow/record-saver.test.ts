/*
 * Takes one `RecordSaver` through a failed save, a forgotten record and a stopped editor, on fake
 * timers, so that the pause of 800 ms and the retry after 5 s take no real time.
 */
import { expect, test, vi } from 'vitest';
import { RecordSaver } from './record-saver';

test('what is typed is saved once in its newest form, kept when that fails, and dropped with its record or editor', async () => {
  vi.useFakeTimers();
  // Each entry makes one call of `send` fail; with none left, calls succeed.
  const failures = ['Busy.'];
  const send = vi.fn(async (_id: string, _changes: object) => {
    const failure = failures.shift();
    if (failure) throw new Error(failure);
  });
  const saver = new RecordSaver<{ name?: string; text?: string }>(send, () => {});
  saver.change('a', { name: 'A', text: '1' });
  saver.change('a', { text: '2' });
  await vi.advanceTimersByTimeAsync(800);
  expect(send.mock.calls).toEqual([['a', { name: 'A', text: '2' }]]);
  saver.change('a', { text: '3' });
  // The name comes from the failed save, which was put back under the newer text.
  expect(await saver.flush()).toBe(true);
  expect(send).toHaveBeenLastCalledWith('a', { name: 'A', text: '3' });

  failures.push('Busy.');
  saver.change('b', { name: 'B' });
  expect(await saver.flush()).toBe(false);
  saver.forget('b');
  await vi.advanceTimersByTimeAsync(5_000);
  // Two calls for 'a' and one for 'b': the retry finds nothing left to send.
  expect(send).toHaveBeenCalledTimes(3);

  failures.push('Busy.');
  saver.change('c', { name: 'C' });
  await saver.flush();
  saver.stop();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(send).toHaveBeenCalledTimes(4);
  vi.useRealTimers();
});
