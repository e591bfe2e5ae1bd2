/*
 * Makes sure that a combined abort signal still fires after a garbage collection, and that another
 * signal can end it sooner.
 */
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import { timeLimit } from './time-limit';

test('a limit holds also after memory was cleared, and another signal ends it earlier', async () => {
  setFlagsFromString('--expose-gc');
  // The flag counts for contexts created after it, so the collector is fetched from a new one.
  const clearMemory = runInNewContext('gc') as () => void;
  const limit = timeLimit(200, new AbortController().signal, undefined);
  // Without an abort the sleep answers "never" after five seconds.
  const ended = Promise.race([once(limit, 'abort').then(() => 'ended'), sleep(5_000, 'never')]);
  await sleep(20);
  clearMemory();
  expect(await ended).toBe('ended');

  const stop = new AbortController();
  const stopped = timeLimit(60_000, stop.signal);
  stop.abort('stopped');
  expect(stopped.reason).toBe('stopped');
});
