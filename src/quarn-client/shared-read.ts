'use client';

import { notifyManager, QueryClient, useQuery } from '@tanstack/react-query';
import { useCallback, useEffect, useEffectEvent } from 'react';
import { isUnanswered } from '@/src/actions/cloud-error';

/** What a read came to. A failure keeps the last good `data`. */
export interface Reading<T, E> {
  data: T | null;
  error: E | null;
  /** The first request is under way and there is nothing to show yet. */
  loading: boolean;
  /** A later one is. */
  refreshing: boolean;
}

/** How often to read again; it may depend on the last answer, such as on whether something in it is under way. */
export type RefreshMs<T> = number | ((data: T | null) => number | undefined);

export type ReadOutcome<T, E> = { ok: true; data: T | null } | { ok: false; error: E };

/** What is kept of a read: the last answer, and what went wrong since. */
interface Kept<T, E> {
  data: T | null;
  error: E | null;
}

/** For whoever comes back to a page: they see something at once. */
const KEEP_MS = 60_000;
const RETRY_MS = 15_000;

/**
 * All that this window has read. Whoever reads the same shares one request and one answer, and equal answers stay the
 * same objects, so that nothing that shows them draws again. While nobody sees the window, it rests.
 */
const reads = new QueryClient({
  defaultOptions: { queries: { gcTime: KEEP_MS, retry: false, networkMode: 'always' } },
});
if (typeof window !== 'undefined') reads.mount();
// An answer is on screen with the next picture, and not one later.
notifyManager.setScheduler(queueMicrotask);

/** Another user or project: whatever was read before is about the wrong one. */
export function clearSharedReads(): void {
  reads.removeQueries({ type: 'inactive' });
  void reads.resetQueries();
}

/** Asks again, and drops the answer of a request that was still under way. */
function readAgain(key: string): void {
  const read = reads.getQueryCache().find({ queryKey: [key] });
  void read?.cancel({ silent: true });
  void read?.fetch();
}

/** For a read that one component does by itself: while it fails, it is done again and again. */
export function useRetry(failed: boolean, retry: () => void): void {
  const again = useEffectEvent(retry);
  useEffect(() => {
    if (!failed) return;
    const timer = setInterval(() => document.visibilityState === 'visible' && again(), RETRY_MS);
    return () => clearInterval(timer);
  }, [failed]);
}

/**
 * Reads something and keeps it fresh. `key` names what is read, with everything the answer depends on;
 * null means: nothing to read now. `alsoHidden`: goes on while nobody sees the window.
 */
export function useSharedRead<T, E = Error>(
  key: string | null,
  load: () => Promise<ReadOutcome<T, E>>,
  refreshMs?: RefreshMs<T>,
  alsoHidden?: boolean,
): Reading<T, E> & { reload: () => void } {
  const queryKey = [key];
  const { data: kept, isFetching } = useQuery<Kept<T, E>>(
    {
      queryKey,
      enabled: key !== null,
      queryFn: async () => {
        const outcome = await load().catch((error: E) => ({ ok: false, error }) as const);
        if (outcome.ok) return { data: outcome.data, error: null };
        return { data: reads.getQueryData<Kept<T, E>>(queryKey)?.data ?? null, error: outcome.error };
      },
      refetchInterval: ({ state: { data } }) => {
        const period = typeof refreshMs === 'function' ? refreshMs(data?.data ?? null) : refreshMs;
        if (!data?.error || !isUnanswered(data.error)) return period || false;
        return Math.min(period || RETRY_MS, RETRY_MS);
      },
      refetchIntervalInBackground: alsoHidden,
    },
    reads,
  );
  const reload = useCallback(() => {
    if (key !== null) readAgain(key);
  }, [key]);
  return {
    data: kept?.data ?? null,
    error: kept?.error ?? null,
    loading: isFetching && !kept,
    refreshing: isFetching && kept !== undefined,
    reload,
  };
}
