import { setTimeout as sleep } from 'node:timers/promises';

/** What the work answers, or a failure when that takes too long. A page that hangs answers nothing at all. */
export async function inTime<T>(
  limitMs: number,
  work: Promise<T>,
  late = `The page did not answer within ${limitMs / 1000} seconds.`,
): Promise<T> {
  const done = new AbortController();
  const deadline = sleep(limitMs, undefined, { signal: done.signal }).then(() => {
    throw new Error(late);
  });
  try {
    return await Promise.race([work, deadline]);
  } finally {
    done.abort();
  }
}
