'use client';

import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { DesignPage } from '@/common/design/design-records';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { visibleIn } from './board-view.pure';
import type { BoardView } from './use-board-view';

/** More live pages than fit on a screen; beyond them, memory would pay for what nobody sees. */
const MOST_LIVE = 48;
/** Pages that load at the same time. The others wait, so that the board moves while they come. */
const MOST_LOADING = 4;
const LONGEST_LOAD_MS = 4000;

/** What shows a page. A new nonce is a new frame. */
export interface ArtboardSource {
  url: string;
  nonce: string;
}

interface Shown extends Partial<ArtboardSource> {
  error?: string;
  /** The file's time when it was loaded. */
  version?: number;
}

export interface Artboards {
  live: ReadonlySet<string>;
  sources: Readonly<Record<string, Shown | undefined>>;
  pageOf: (nonce: string) => string | undefined;
  nonceOf: (pageId: string) => string | undefined;
  /** The frame of a page has loaded, or never will. */
  onLoaded: (pageId: string) => void;
  /** From now on these files are written by the board itself, whose frames show the changes already, ... */
  hold: (pageIds: readonly string[]) => void;
  /** ... until here: this is how they were left. */
  release: (pages: readonly DesignPage[]) => void;
}

/** Which pages of the board are live, and where their frames are loaded from. `kept` are live wherever one looks. */
export function useArtboards(
  pages: readonly DesignPage[],
  view: BoardView,
  kept: ReadonlySet<string>,
): Artboards {
  const call = useQuarnAction();
  const [sources, setSources] = useState<Readonly<Record<string, Shown | undefined>>>({});
  const latest = useRef(sources);
  latest.current = sources;
  const recent = useRef<readonly string[]>([]);
  const held = useRef(new Set<string>());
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

  // A page that somebody else has written is loaded anew; one that isn't live any more gives its frame back.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another turn comes when files are no longer held
  useEffect(() => {
    setSources((before) => {
      const next = { ...before };
      const byId = new Map(pages.map((page) => [page.id, page]));
      for (const [id, source] of Object.entries(before)) {
        const page = byId.get(id);
        if (!source || !page || !live.has(id)) {
          delete next[id];
        } else if (page.modifiedAt !== source.version && !held.current.has(id)) {
          delete next[id];
        }
      }
      return Object.keys(next).length === Object.keys(before).length ? before : next;
    });
  }, [pages, live, turn]);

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
      const show = (source: Shown) =>
        setSources((before) => ({ ...before, [id]: { ...source, version: page.modifiedAt } }));
      call<{ url: string }>({ path: '/preview', query: { path: page.path } }).then(
        ({ data, error }) => {
          if (data?.url) return show({ url: data.url, nonce: crypto.randomUUID() });
          show({ error: error?.message || 'Brimlet could not open a preview for this page.' });
          settle(id);
        },
        () => settle(id),
      );
    }
  }, [live, pages, sources, turn, call, settle]);

  useEffect(
    () => () => {
      for (const timer of loading.current.values()) clearTimeout(timer);
      loading.current.clear();
    },
    [],
  );

  const hold = useCallback((ids: readonly string[]) => {
    for (const id of ids) held.current.add(id);
  }, []);
  const release = useCallback((left: readonly DesignPage[]) => {
    for (const { id } of left) held.current.delete(id);
    setSources((before) => {
      const next = { ...before };
      for (const { id, modifiedAt } of left) if (next[id]) next[id] = { ...next[id], version: modifiedAt };
      return next;
    });
    setTurn((count) => count + 1);
  }, []);
  const pageOf = useCallback(
    (nonce: string) => Object.keys(latest.current).find((id) => latest.current[id]?.nonce === nonce),
    [],
  );
  const nonceOf = useCallback((id: string) => latest.current[id]?.nonce, []);
  return { live, sources, pageOf, nonceOf, onLoaded: settle, hold, release };
}
