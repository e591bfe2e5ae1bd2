'use client';

import { QueryObserver, useQuery } from '@tanstack/react-query';
import { useCallback, useEffect, useEffectEvent, useRef } from 'react';
import { isOldAfter, isOnlyHere, type Subject } from '@/common/daemon/kinds';
import { isUnanswered } from '@/src/actions/cloud-error';
import { type ReadMeta, readAgain, readOf, reads } from './reads';
import type { ToldKind } from './told-kinds';

/** What a read came to. A failure keeps the last good `data`. */
interface Reading<T, E> {
  data: T | null;
  error: E | null;
  /** The first request is under way. */
  loading: boolean;
  /** A later one is. */
  refreshing: boolean;
  /** Answers nothing: an effect may end with it. */
  reload: () => void;
  /** For what this page knows before the next reading. */
  change: (how: (known: T) => T) => void;
}

/** How often to read again; it may depend on the last answer, such as on whether something in it is under way. */
type RefreshMs<T> = number | ((data: T | null) => number | undefined);

export interface SharedReadOptions<T> {
  /** What the answer tells of: a change of that reads again. Null where nobody can tell. */
  about: Subject<ToldKind> | null;
  /** Only for what changes by itself, or has to be followed closely: what others change is looked at anyway. */
  refreshMs?: RefreshMs<T>;
  /** Goes on while nobody sees the window. */
  refetchIntervalInBackground?: boolean;
  /** A longer list or its next page is another read. Until it is there, the last answer stays, also when it fails. */
  keepsLast?: boolean;
  /**
   * Each answer is the last one with more in it: what stayed the same is the same object already, and what took many
   * requests to read is kept for longer.
   */
  isGrown?: boolean;
}

/** How often to look at what may be changed on another computer, which tells nobody here. */
const OTHERS_MS = 30_000;
const RETRY_MS = 15_000;
const KEEP_GROWN_MS = 10 * 60_000;

/** The last answer of a read, if there is one. */
export const keptData = <T>(key: string): T | null => reads.getQueryData<T>([key]) ?? null;

/** Changes an answer, for what this window knows before the next one. A read that has failed goes on saying so. */
export function changeKept<T>(key: string, change: (known: T) => T): void {
  const known = keptData<T>(key);
  if (known) readOf(key)?.setState({ data: change(known) });
}

/** Reads again, and answers when that is done. */
export const useReload = (key: string | null) =>
  useCallback(() => readAgain(key === null ? undefined : readOf(key)), [key]);

/** For a read that one component does by itself: while it fails, it is done again and again. */
export function useRetry(failed: boolean, retry: () => void): void {
  const again = useEffectEvent(retry);
  useEffect(() => {
    if (!failed) return;
    const timer = setInterval(() => document.visibilityState === 'visible' && again(), RETRY_MS);
    return () => clearInterval(timer);
  }, [failed]);
}

/** A read as the cache knows it. */
function queryOf<T, E = Error>(
  key: string | null,
  load: () => Promise<T | null>,
  { about, refreshMs, refetchIntervalInBackground, isGrown }: SharedReadOptions<T>,
) {
  const meta: ReadMeta = { isOldAfter: (change) => about !== null && isOldAfter(change, about) };
  const restMs = about && !isOnlyHere(about) ? OTHERS_MS : false;
  return {
    queryKey: [key],
    enabled: key !== null,
    meta,
    queryFn: async () => (await load()) ?? null,
    // Without any data, a read that is tried again would forget why it failed.
    initialData: null,
    initialDataUpdatedAt: 0,
    refetchInterval: ({ state }: { state: { data?: T | null; error: E | null } }) => {
      const period = typeof refreshMs === 'function' ? refreshMs(state.data ?? null) : refreshMs;
      if (!state.error) return period || restMs;
      if (!isUnanswered(state.error)) return period || false;
      return Math.min(period || RETRY_MS, RETRY_MS);
    },
    refetchIntervalInBackground,
    ...(isGrown && { structuralSharing: false, gcTime: KEEP_GROWN_MS }),
  };
}

/** One answer, as it is now. Whoever shows the same gets it, too. */
export const readOnce = <T>(key: string, load: () => Promise<T>, about: SharedReadOptions<T>['about']) =>
  reads.fetchQuery(queryOf<T>(key, load, { about })) as Promise<T>;

/** For what goes on whichever page is open: hears each answer until it leaves. */
export const watchRead = <T>(
  key: string,
  load: () => Promise<T>,
  options: SharedReadOptions<T>,
  onAnswer: (answer: T) => void,
): (() => void) =>
  new QueryObserver(reads, queryOf<T>(key, load, options)).subscribe(({ data, error, isFetching }) => {
    if (data && !error && !isFetching) onAnswer(data);
  });

/**
 * Reads something and keeps it fresh. `key` names what is read, like an address, with everything the answer depends on;
 * null means: nothing to read now.
 */
export function useSharedRead<T, E = Error>(
  key: string | null,
  load: () => Promise<T | null>,
  { keepsLast, ...options }: SharedReadOptions<T>,
): Reading<T, E> {
  const { data, error, isFetching, isFetched } = useQuery<T | null, E>(
    queryOf<T, E>(key, load, options),
    reads,
  );
  const again = useReload(key);
  const reload = useCallback(() => void again(), [again]);
  const change = useCallback(
    (how: (known: T) => T) => {
      if (key !== null) changeKept<T>(key, how);
    },
    [key],
  );
  const last = useRef<T | null>(null);
  last.current = data ?? (keepsLast && key !== null ? last.current : null);
  return {
    data: last.current,
    error,
    loading: isFetching && !isFetched,
    refreshing: isFetching && isFetched,
    reload,
    change,
  };
}
