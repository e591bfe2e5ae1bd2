'use client';

import { messageOf } from '@/common/text/error-message.pure';
import { LEAVING, useBusy } from './use-busy';
import { useFailure } from './use-failure';

/**
 * Like `useBusy`, for what may fail: the work answers or throws why it did, which stands until it is tried again.
 * `about` is for a notice, as with `useFailure`: `const [saving, save, error] = useTry('New task', async () => …)`
 */
export function useTry<A extends unknown[]>(
  about: string,
  work: (...args: A) => Promise<string | typeof LEAVING | null | undefined>,
): [busy: boolean, run: (...args: A) => Promise<unknown>, error: string | null] {
  const [error, setError] = useFailure(about);
  const [busy, run] = useBusy(async (...args: A) => {
    setError(null);
    const end = await work(...args).catch(messageOf);
    if (end === LEAVING) return LEAVING;
    setError(end || null);
  });
  return [busy, run, error];
}
