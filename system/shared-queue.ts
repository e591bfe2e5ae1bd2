import { type SerialQueue, serialQueue } from './serial-queue';

/**
 * Runs what many want done at once. Whoever comes while it goes on may have changed something that it has passed already, so
 * they all wait for the next time and share that.
 */
export function sharedQueue(): SerialQueue {
  const queue = serialQueue();
  const next = new Map<string, Promise<unknown>>();
  return <T>(key: string, task: () => Promise<T>) => {
    const waiting = next.get(key) as Promise<T> | undefined;
    if (waiting) return waiting;
    const result = queue(key, () => {
      next.delete(key);
      return task();
    });
    next.set(key, result);
    return result;
  };
}
