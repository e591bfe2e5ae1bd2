'use client';

import { useCallback, useSyncExternalStore } from 'react';
import type { ConsoleFeedEvent } from '@/common/channels/quarn';
import type { ConsolePayload } from '@/common/daemon/console';
import { failureInWords } from '@/common/text/error-message.pure';
import { quarnApi } from './desktop-api';

/**
 * What the agents of the open project are doing. The process pushes it; a window holds one subscription
 * however many components read it, because the first to end one would end it for all.
 */
let latest: ConsoleFeedEvent | null = null;
let refreshing = false;
let unsubscribe: (() => void) | undefined;
let rest: ReturnType<typeof setTimeout> | undefined;
const listeners = new Set<() => void>();

function tell(): void {
  for (const listener of [...listeners]) listener();
}

/** Hears at once when an agent of this computer begins, needs something or ends. */
function onConsoleFeed(listener: () => void): () => void {
  clearTimeout(rest);
  listeners.add(listener);
  unsubscribe ??= quarnApi()?.console.subscribe((event) => {
    // What was read before stays while it can't be read again.
    const before = event.error && latest?.projectId === event.projectId ? latest.data : null;
    const error = event.error && { ...event.error, message: failureInWords(event.error.message) };
    latest = { ...event, data: event.data ?? before, error };
    refreshing = false;
    tell();
  });
  return () => {
    listeners.delete(listener);
    if (listeners.size > 0) return;
    // A page that gives way to the next one shouldn't cost a new first read.
    rest = setTimeout(() => {
      unsubscribe?.();
      unsubscribe = undefined;
      latest = null;
    }, 1000);
  };
}

const NEVER = () => () => {};

export interface ConsoleFeed {
  data: ConsolePayload | null;
  error: { status?: number; message: string } | null;
  loading: boolean;
  refreshing: boolean;
  reload: () => void;
  /** Tells the process that the whole command center is in view; it then reads more often. */
  setExpanded: (expanded: boolean) => void;
}

export function useConsoleFeed(projectId: string | null | undefined): ConsoleFeed {
  const event = useSyncExternalStore(
    projectId ? onConsoleFeed : NEVER,
    () => latest,
    () => null,
  );
  const own = event && event.projectId === projectId ? event : null;
  const reload = useCallback(() => {
    refreshing = true;
    void quarnApi()?.console.refresh();
  }, []);
  const setExpanded = useCallback((expanded: boolean) => {
    void quarnApi()?.console.setExpanded(expanded);
  }, []);
  return {
    data: own?.data ?? null,
    error: own?.error ?? null,
    loading: Boolean(projectId) && !own && quarnApi() !== undefined,
    refreshing,
    reload,
    setExpanded,
  };
}
