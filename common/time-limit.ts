/** Less than `ms` ago. A clock that has been set back since makes nothing recent for hours. */
export const isRecent = (at: number, ms: number, now = Date.now()): boolean => Math.abs(now - at) < ms;

/**
 * Aborts after `ms`, or with one of the others. Node 20 forgets a timeout that only `AbortSignal.any` refers to, and then
 * nothing ends; one that is listened to stays.
 */
export function timeLimit(ms: number, ...others: readonly (AbortSignal | undefined)[]): AbortSignal {
  const limit = AbortSignal.timeout(ms);
  limit.addEventListener('abort', () => {});
  return AbortSignal.any([limit, ...others.filter((signal) => signal !== undefined)]);
}
