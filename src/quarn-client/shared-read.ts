'use client';

import { useCallback, useEffect, useEffectEvent, useSyncExternalStore } from 'react';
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

const IDLE: Reading<never, never> = { data: null, error: null, loading: false, refreshing: false };
/** What a first look shows: its request goes out right after. */
const LOADING: Reading<never, never> = { ...IDLE, loading: true };
const KEEP_MS = 60_000;
const RETRY_MS = 15_000;

/**
 * One read that any number of components show. It has one request and one clock for all of them, rests
 * while the window is hidden, and keeps its last answer for a while after the last reader has left, so
 * that whoever comes back sees something at once. While nobody answers, it goes on trying.
 */
class SharedRead<T, E> {
  state: Reading<T, E> = LOADING;
  load: () => Promise<ReadOutcome<T, E>> = async () => ({ ok: true, data: null });
  private readonly listeners = new Set<() => void>();
  private readonly periods = new Map<object, number>();
  /** Readers that somebody follows by other means than this window. */
  private readonly awake = new Set<object>();
  private text: string | undefined;
  private request = 0;
  private pending = false;
  private unanswered = false;
  private timer: ReturnType<typeof setInterval> | undefined;
  private forget: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly drop: () => void) {}

  subscribe = (listener: () => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  enter(reader: object, refreshMs?: number, alsoHidden = false): () => void {
    clearTimeout(this.forget);
    this.periods.set(reader, refreshMs || Number.POSITIVE_INFINITY);
    if (alsoHidden) this.awake.add(reader);
    this.setClock();
    if (!this.pending) this.run();
    return () => {
      this.periods.delete(reader);
      this.awake.delete(reader);
      this.setClock();
      if (this.periods.size === 0) this.forget = setTimeout(this.drop, KEEP_MS);
    };
  }

  /** Asks again, and drops the answer of a request that was still under way. */
  run = () => {
    const request = ++this.request;
    this.pending = true;
    // What went wrong last time stays on screen until the new answer tells.
    const loading = this.text === undefined && this.state.error === null;
    this.set({ ...this.state, loading, refreshing: !loading });
    const settle = (outcome: ReadOutcome<T, E>) => {
      if (request !== this.request) return;
      this.pending = false;
      const unanswered = !outcome.ok && isUnanswered(outcome.error);
      if (unanswered !== this.unanswered) {
        this.unanswered = unanswered;
        this.setClock();
      }
      const next: Reading<T, E> = { ...this.state, error: null, loading: false, refreshing: false };
      if (!outcome.ok) return this.set({ ...next, error: outcome.error });
      const text = JSON.stringify(outcome.data) ?? 'null';
      // Equal answers stay the same object: nothing that shows them draws again.
      if (text !== this.text) next.data = outcome.data;
      this.text = text;
      this.set(next);
    };
    this.load().then(settle, (error) => settle({ ok: false, error }));
  };

  clear(): void {
    this.request++;
    this.pending = false;
    this.text = undefined;
    this.set(LOADING);
    if (this.periods.size > 0) this.run();
    else this.drop();
  }

  private set(next: Reading<T, E>): void {
    const keys = Object.keys(next) as (keyof typeof next)[];
    if (keys.every((key) => next[key] === this.state[key])) return;
    this.state = next;
    for (const listener of this.listeners) listener();
  }

  private setClock(): void {
    clearInterval(this.timer);
    const shortest = Math.min(...this.periods.values());
    const period = this.unanswered ? Math.min(shortest, RETRY_MS) : shortest;
    if (this.periods.size === 0 || !Number.isFinite(period)) return;
    this.timer = setInterval(() => {
      const followed = document.visibilityState === 'visible' || this.awake.size > 0;
      if (followed && !this.pending) this.run();
    }, period);
  }
}

// biome-ignore lint/suspicious/noExplicitAny: each key has its own type of answer
const reads = new Map<string, SharedRead<any, any>>();

function sharedRead<T, E>(key: string): SharedRead<T, E> {
  let read = reads.get(key);
  if (!read) {
    const made: SharedRead<T, E> = new SharedRead(() => {
      if (reads.get(key) === made) reads.delete(key);
    });
    read = made;
    reads.set(key, made);
  }
  return read;
}

/** Another user or project: whatever was read before is about the wrong one. */
export function clearSharedReads(): void {
  for (const read of [...reads.values()]) read.clear();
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

const NEVER = () => () => {};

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
  const read = key === null ? null : sharedRead<T, E>(key);
  const state = useSyncExternalStore<Reading<T, E>>(
    read ? read.subscribe : NEVER,
    () => read?.state ?? IDLE,
    () => (key === null ? IDLE : LOADING),
  );
  const period = typeof refreshMs === 'function' ? refreshMs(state.data) : refreshMs;
  // biome-ignore lint/correctness/useExhaustiveDependencies: `key` stands for all that `load` depends on
  useEffect(() => {
    if (!read) return;
    // It may have been forgotten since the page was drawn with it.
    if (!reads.has(key!)) reads.set(key!, read);
    read.load = load;
    return read.enter({}, period, alsoHidden);
  }, [read, period, alsoHidden]);
  const reload = useCallback(() => read?.run(), [read]);
  return { ...state, reload };
}
