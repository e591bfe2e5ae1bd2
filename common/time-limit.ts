/**
 * Aborts after `ms`, or with one of the others. Node 20 forgets a timeout that only `AbortSignal.any` refers to, and then
 * nothing ends; one that is listened to stays.
 */
export function timeLimit(ms: number, ...others: readonly (AbortSignal | undefined)[]): AbortSignal {
  const limit = AbortSignal.timeout(ms);
  limit.addEventListener('abort', () => {});
  return AbortSignal.any([limit, ...others.filter((signal) => signal !== undefined)]);
}
