'use client';

import { useQuery } from '@tanstack/react-query';
import { useCallback, useEffect, useEffectEvent, useRef } from 'react';
import { isOldAfter, type Kind, type Subject } from '@/common/daemon/kinds';
import { isUnanswered } from '@/src/actions/cloud-error';
import { type ReadMeta, readAgain, readOf, reads } from './reads';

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
export type RefreshMs<T> = number | ((data: T | null) => number | undefined);

export type ReadOutcome<T, E> = { ok: true; data: T | null } | { ok: false; error: E };

export interface ReadOptions<T> {
  /** What the answer tells of; a change of that reads again. */
  about?: Subject;
  /** Only for what nobody announces: others change it, or things that change by themselves. */
  refreshMs?: RefreshMs<T>;
  /** Goes on while nobody sees the window. */
  alsoHidden?: boolean;
  /** A longer list or its next page is another read. Until it is there, the last answer stays. */
  keepsLast?: boolean;
  /**
   * Each answer is the last one with more in it: what stayed the same is the same object already, and what took many
   * requests to read is kept for longer.
   */
  isGrown?: boolean;
}

/** What is kept of a read: the last answer, and what went wrong since. */
interface Kept<T, E> {
  data: T | null;
  error: E | null;
}

const RETRY_MS = 15_000;
const KEEP_GROWN_MS = 10 * 60_000;

/** The last answer of a read, if there is one. */
export const keptData = <T>(key: string): T | null =>
  reads.getQueryData<Kept<T, unknown>>([key])?.data ?? null;

/** Changes an answer, for what this window knows before the next one. */
export function changeKept<T>(key: string, change: (known: T) => T): void {
  reads.setQueryData<Kept<T, unknown>>([key], (kept) =>
    kept?.data ? { ...kept, data: change(kept.data) } : kept,
  );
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

// Reads that don't say yet what they show.
const KINDS: Readonly<Record<string, Kind>> = {
  'workflow-service': 'workflows',
  'ai-agent-tasks': 'ai-tasks',
  'project-channels': 'channels',
  'skills-registry': 'skills',
  automations: 'automations',
  composio: 'connections',
  conversations: 'talk',
  voice: 'voice',
  'ai-requests': 'ai-requests',
  usage: 'usage',
  projects: 'projects',
  organizations: 'account',
  configuration: 'configuration',
  bridge: 'bridge',
  workspace: 'workspace',
  'local-agents': 'agent-tools',
};
function byKey(key: string): Subject | undefined {
  const [path = '', search] = key.split('?', 2);
  const kind = KINDS[path.split(/[/ ]/)[0] ?? ''];
  const projectId = new URLSearchParams(search).get('project') ?? undefined;
  return kind && { kind: /messages|steps/.test(path) ? 'talk' : kind, of: { projectId } };
}

/**
 * Reads something and keeps it fresh. `key` names what is read, like an address, with everything the answer depends on;
 * null means: nothing to read now.
 */
export function useSharedRead<T, E = Error>(
  key: string | null,
  load: () => Promise<ReadOutcome<T, E>>,
  { about, refreshMs, alsoHidden, keepsLast, isGrown }: ReadOptions<T> = {},
): Reading<T, E> {
  const queryKey = [key];
  const subject = about ?? byKey(key ?? '');
  const meta: ReadMeta = { isOldAfter: (change) => subject !== undefined && isOldAfter(change, subject) };
  const { data: kept, isFetching } = useQuery<Kept<T, E>>(
    {
      queryKey,
      enabled: key !== null,
      meta,
      queryFn: async () => {
        const outcome = await load().catch((error: E) => ({ ok: false, error }) as const);
        if (outcome.ok) return { data: outcome.data, error: null };
        return { data: keptData<T>(key!), error: outcome.error };
      },
      refetchInterval: ({ state: { data } }) => {
        const period = typeof refreshMs === 'function' ? refreshMs(data?.data ?? null) : refreshMs;
        if (!data?.error || !isUnanswered(data.error)) return period || false;
        return Math.min(period || RETRY_MS, RETRY_MS);
      },
      refetchIntervalInBackground: alsoHidden,
      ...(isGrown && { structuralSharing: false, gcTime: KEEP_GROWN_MS }),
    },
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
  last.current = kept?.data ?? (keepsLast && key !== null ? last.current : null);
  return {
    data: last.current,
    error: kept?.error ?? null,
    loading: isFetching && !kept,
    refreshing: isFetching && kept !== undefined,
    reload,
    change,
  };
}
