import { AsyncLocalStorage } from 'node:async_hooks';

/** Tells when whoever asked for the work at hand has stopped waiting for it. */
const caller = new AsyncLocalStorage<AbortSignal>();

/** Does something for a caller: what of it would go on for long ends once the caller is `gone`. */
export const workFor = <T>(gone: AbortSignal, work: () => Promise<T>): Promise<T> => caller.run(gone, work);

/** A signal that also tells when the caller of the work at hand has gone. */
export function orCallerGone(signal: AbortSignal): AbortSignal {
  const gone = caller.getStore();
  return gone ? AbortSignal.any([signal, gone]) : signal;
}

/** Fails where nobody waits for the work at hand any more: it isn't begun then. */
export const assertWanted = (): void => caller.getStore()?.throwIfAborted();
