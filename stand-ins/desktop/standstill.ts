import { readFileSync } from 'node:fs';

/**
 * How long this thread has worked. A busy machine puts it aside now and then, which says nothing about
 * the code; where the system doesn't tell the two apart, the clock has to do.
 */
export function workedMs(): number {
  try {
    const [worked = ''] = readFileSync(`/proc/self/task/${process.pid}/schedstat`, 'utf8').split(' ');
    return Number(worked) / 1e6;
  } catch {
    return performance.now();
  }
}

const LOOK_MS = 10;

let watching: NodeJS.Timeout | undefined;
let longest = 0;

/** From now on, notes for how long the process can do nothing else. */
export function watchStandstill(): void {
  clearInterval(watching);
  longest = 0;
  let last = workedMs();
  watching = setInterval(() => {
    const now = workedMs();
    longest = Math.max(longest, now - last);
    last = now;
  }, LOOK_MS);
}

/** The longest such time, in milliseconds. Nothing is noted any more. */
export function longestStandstill(): number {
  clearInterval(watching);
  return longest;
}
