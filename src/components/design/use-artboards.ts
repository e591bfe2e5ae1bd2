'use client';

import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { DesignPage } from '@/common/design/design-records';
import { FLOW_PARAMETER, INSPECT_PARAMETER } from '@/common/design/frame-messages';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { visibleIn } from './board-view.pure';
import type { BoardView } from './use-board-view';

/** More live pages than fit on a screen; beyond them, memory would pay for what nobody sees. */
const MOST_LIVE = 48;
/** Pages that load at the same time. The others wait, so that the board moves while they come. */
const MOST_LOADING = 4;
const LONGEST_LOAD_MS = 4000;
/** After a page couldn't be opened. */
const RETRY_MS = 5000;

/** What shows a page. A new nonce is a new frame. */
interface ArtboardSource {
  url: string;
  nonce: string;
}

interface Shown extends Partial<ArtboardSource> {
  error?: string;
  /** The file's time when it was loaded. */
  version?: number;
  /** When that was, in milliseconds since 1970. */
  loadedAt: number;
  /** It was loaded to be used, not to be changed. */
  inUse: boolean;
}

type Sources = Readonly<Record<string, Shown | undefined>>;

const without = (sources: Sources, ids: readonly string[]): Sources =>
  Object.fromEntries(Object.entries(sources).filter(([id]) => !ids.includes(id)));

export interface Artboards {
  live: ReadonlySet<string>;
  sources: Sources;
  pageOf: (nonce: string) => string | undefined;
  nonceOf: (pageId: string) => string | undefined;
  /** The frame of a page has loaded, or never will. */
  onLoaded: (pageId: string) => void;
  /**
   * Keeps these frames as they are until the function is called that it gives. Where a frame shows by then all that its file
   * holds, that is told the file's time.
   */
  hold: (pageIds: readonly string[]) => (shown?: Readonly<Record<string, number>>) => void;
}

/** Which pages of the board are live, and where their frames are loaded from. `kept` are live wherever one looks. */
export function useArtboards(
  pages: readonly DesignPage[],
  view: BoardView,
  kept: ReadonlySet<string>,
  inUse: boolean,
): Artboards {
  const call = useQuarnAction();
  const [sources, setSources] = useState<Sources>({});
  const latest = useRef(sources);
  latest.current = sources;
  const recent = useRef<readonly string[]>([]);
  const holders = useRef(new Set<readonly string[]>());
  const loading = useRef(new Map<string, ReturnType<typeof setTimeout>>());
  const [turn, setTurn] = useState(0);

  const live = useMemo(() => {
    const known = new Set(pages.filter(({ missing }) => !missing).map(({ id }) => id));
    const near = visibleIn(pages, view.resting, view.size());
    const wanted = [...new Set([...kept, ...near, ...recent.current])].filter((id) => known.has(id));
    recent.current = wanted.slice(0, Math.max(MOST_LIVE, kept.size));
    return new Set(recent.current);
  }, [pages, kept, view.resting, view.size]);

  const settle = useCallback((id: string) => {
    const timer = loading.current.get(id);
    if (timer === undefined) return;
    clearTimeout(timer);
    loading.current.delete(id);
    setTurn((count) => count + 1);
  }, []);

  // A page that somebody else has written, or whose stylesheet, is loaded anew; one that isn't live any more
  // gives its frame back. For use, pages are loaded another way, and asked for again: only so many folders are served at a
  // time, so an address may have gone.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another turn comes when files are no longer held
  useEffect(() => {
    const gone = Object.entries(sources).flatMap(([id, source]) => {
      const page = pages.find((one) => one.id === id);
      const stays = source && page && live.has(id);
      if (stays && [...holders.current].some((ids) => ids.includes(id))) return [];
      const asIs = stays && page.modifiedAt === source.version && (page.lookAt ?? 0) <= source.loadedAt;
      return asIs && (page.kind === 'picture' || source.inUse === inUse) ? [] : id;
    });
    if (gone.length === 0) return;
    for (const id of gone) {
      clearTimeout(loading.current.get(id));
      loading.current.delete(id);
    }
    setSources((before) => without(before, gone));
  }, [pages, live, sources, turn, inUse]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another turn comes when a page has loaded
  useEffect(() => {
    for (const id of live) {
      if (loading.current.size >= MOST_LOADING) return;
      const page = pages.find((one) => one.id === id);
      if (!page || sources[id] || loading.current.has(id)) continue;
      loading.current.set(
        id,
        setTimeout(() => settle(id), LONGEST_LOAD_MS),
      );
      const loadedAt = Date.now();
      const show = (source: Pick<Shown, 'url' | 'nonce' | 'error'>) =>
        setSources((before) => ({
          ...before,
          [id]: { ...source, version: page.modifiedAt, loadedAt, inUse },
        }));
      const fail = (reason?: string) => {
        const error = reason || 'Brimlet could not open a preview for this page.';
        show({ error });
        settle(id);
        setTimeout(
          () => setSources((before) => (before[id]?.error ? without(before, [id]) : before)),
          RETRY_MS,
        );
      };
      call({ path: '/preview', query: { path: page.path } }).then(
        ({ data, error }) => {
          if (!data?.url) return fail(error?.message);
          const nonce = crypto.randomUUID();
          const url = new URL(data.url);
          if (page.kind === 'page') {
            url.searchParams.set(inUse ? FLOW_PARAMETER : INSPECT_PARAMETER, nonce);
          }
          show({ url: url.href, nonce });
        },
        () => fail(),
      );
    }
  }, [live, pages, sources, turn, call, settle, inUse]);

  useEffect(
    () => () => {
      for (const timer of loading.current.values()) clearTimeout(timer);
      loading.current.clear();
    },
    [],
  );

  const hold = useCallback((ids: readonly string[]) => {
    const holder = [...ids];
    holders.current.add(holder);
    return (shown: Readonly<Record<string, number>> = {}) => {
      holders.current.delete(holder);
      setSources((before) => {
        const next = { ...before };
        for (const [id, version] of Object.entries(shown)) if (next[id]) next[id] = { ...next[id], version };
        return next;
      });
      setTurn((count) => count + 1);
    };
  }, []);
  const pageOf = useCallback(
    (nonce: string) => Object.keys(latest.current).find((id) => latest.current[id]?.nonce === nonce),
    [],
  );
  const nonceOf = useCallback((id: string) => latest.current[id]?.nonce, []);
  return { live, sources, pageOf, nonceOf, onLoaded: settle, hold };
}
