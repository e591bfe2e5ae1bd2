'use client';

import { type RefObject, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { DesignPage, PagesRead } from '@/common/design/design-records';
import type { CanvasMode, ElementPatch, InspectedNode, ToFrame } from '@/common/design/frame-messages';
import { useCanvasSave } from './canvas-save';
import {
  addChange,
  changeBetween,
  dropElements,
  type EditHistory,
  type ElementChange,
  findAgain,
  NO_HISTORY,
  record,
  type Unsaved,
  withoutPage,
} from './edit-history.pure';
import { pageForLink } from './flow-match.pure';
import { type PageTree, readFrameNews } from './inspector.pure';
import { relabelled } from './layers.pure';
import { appsOf, type SaveStatus } from './save-status.pure';
import type { Artboards } from './use-artboards';

interface Selected {
  pageId: string;
  node: InspectedNode;
}

interface Edits {
  trees: Readonly<Record<string, PageTree>>;
  selection: Selected | null;
  unsaved: Unsaved;
  history: EditHistory;
  saving: boolean;
  status: SaveStatus | null;
}

type Unaddressed<M> = M extends unknown ? Omit<M, 'nonce'> : never;

/** A change on its way to a page. Only what was sent can come back as done. */
interface Sent {
  pageId: string;
  nodeId: string;
  /** `edit` is new, `step` moves through the history, `again` restores what a page held before it was loaded anew. */
  kind: 'edit' | 'step' | 'again';
  change?: ElementChange;
}

const keyOf = (projectId: string) => `brimlet.design.unsaved:${projectId}`;

function readKept(projectId: string): Unsaved {
  try {
    return JSON.parse(localStorage.getItem(keyOf(projectId)) ?? '{}') as Unsaved;
  } catch {
    return {};
  }
}

/** The pages with changes that their files don't have yet, also from an earlier visit. */
export function useUnsaved(projectId: string) {
  const [unsaved, set] = useState<Unsaved>(() => readKept(projectId));
  const keep = useCallback(
    (next: Unsaved) => {
      set(next);
      try {
        if (Object.keys(next).length > 0) localStorage.setItem(keyOf(projectId), JSON.stringify(next));
        else localStorage.removeItem(keyOf(projectId));
      } catch {
        // They stay for as long as the board is open.
      }
    },
    [projectId],
  );
  return [unsaved, keep] as const;
}

/**
 * What the board and its pages say to each other: which element is selected, what is changed on it, and what of that is
 * saved. The pages hold their changes; the board remembers them too, so that a page that is loaded anew gets them back.
 */
export function usePageEdits(options: {
  projectId: string;
  pages: readonly DesignPage[];
  artboards: Artboards;
  mode: CanvasMode;
  frame: RefObject<HTMLElement | null>;
  unsaved: Unsaved;
  keepUnsaved: (unsaved: Unsaved) => void;
  onPick: (pageId: string, byLink: boolean) => void;
  /** Reads the pages as their files are now. */
  readNow: () => Promise<PagesRead | null>;
}) {
  const { projectId, artboards, frame, mode } = options;
  const latest = useRef(options);
  latest.current = options;
  const { unsaved: initial } = options;
  const state = useRef<Edits>({
    trees: {},
    selection: null,
    unsaved: initial,
    history: NO_HISTORY,
    saving: false,
    status: null,
  });
  const [shown, show] = useState(state.current);
  const sent = useRef<Sent[]>([]);
  /** Every element as it was last told, to see what a change changed. */
  const told = useRef(new Map<string, InspectedNode>());

  const update = useCallback((next: Partial<Edits>) => {
    state.current = { ...state.current, ...next };
    show(state.current);
    if (next.unsaved) latest.current.keepUnsaved(next.unsaved);
  }, []);

  const frameOf = useCallback(
    (nonce: string) =>
      frame.current?.querySelector<HTMLIFrameElement>(`iframe[data-bm-artboard="${CSS.escape(nonce)}"]`),
    [frame],
  );
  const { nonceOf, pageOf } = artboards;
  const post = useCallback(
    (pageId: string, message: Unaddressed<ToFrame>): boolean => {
      const nonce = nonceOf(pageId);
      const target = nonce && frameOf(nonce)?.contentWindow;
      // The frame has an origin that nobody can name.
      if (target) target.postMessage({ ...message, nonce }, '*');
      return Boolean(target);
    },
    [frameOf, nonceOf],
  );
  const send = useCallback(
    (to: Sent, patch: ElementPatch): boolean => {
      const { pageId, nodeId } = to;
      if (!post(pageId, { type: 'bm-inspect:patch', nodeId, ...patch })) return false;
      sent.current.push(to);
      return true;
    },
    [post],
  );

  const collect = useCallback((id: string) => void post(id, { type: 'bm-inspect:collect' }), [post]);
  const { save: write, onEdits } = useCanvasSave(projectId, collect);

  const restore = useCallback(
    (pageId: string, { tree }: PageTree) => {
      const { unsaved } = state.current;
      const elements = unsaved[pageId];
      if (!elements) return;
      const { found, lost } = findAgain(elements, tree);
      for (const [nodeId, { after }] of Object.entries(found)) send({ pageId, nodeId, kind: 'again' }, after);
      const { [pageId]: _, ...others } = unsaved;
      const next = Object.keys(found).length > 0 ? { ...others, [pageId]: found } : others;
      if (lost.length === 0) return update({ unsaved: next });
      const title = latest.current.pages.find(({ id }) => id === pageId)?.title ?? 'This page';
      update({
        unsaved: next,
        status: {
          tone: 'warn',
          message: `"${title}" was changed elsewhere, and not all of your changes fit it any more.`,
          reasons: lost.map(
            ({ tag, label, after }) =>
              `${label} (${tag})${after.text === undefined ? '' : `, which you changed to: ${after.text}`}`,
          ),
        },
      });
    },
    [send, update],
  );

  const onPatched = useCallback(
    (pageId: string, node: InspectedNode) => {
      const place = sent.current.findIndex((one) => one.pageId === pageId && one.nodeId === node.id);
      if (place < 0) return;
      const [{ kind, change: step }] = sent.current.splice(place, 1) as [Sent];
      const key = `${pageId} ${node.id}`;
      const before = told.current.get(key);
      told.current.set(key, node);
      if (kind === 'again') return;
      const change = kind === 'step' ? step : before && changeBetween(pageId, before, node);
      const { unsaved, history, trees, selection } = state.current;
      const isSelected = selection?.pageId === pageId && selection.node.id === node.id;
      const layers = trees[pageId];
      const own = (before ?? node).path.at(-1);
      const name = { tag: node.tag, label: own?.label ?? node.tag };
      update({
        status: null,
        // Whoever has gone on to another element stays there.
        ...((isSelected || kind === 'step') && { selection: { pageId, node } }),
        ...(change?.after.text !== undefined &&
          layers?.tree && {
            trees: { ...trees, [pageId]: { ...layers, tree: relabelled(layers.tree, node.id, node.text) } },
          }),
        ...(change && { unsaved: addChange(unsaved, change, name) }),
        ...(change && kind === 'edit' && { history: record(history, change) }),
      });
    },
    [update],
  );

  useEffect(() => {
    const onMessage = ({ data, source }: MessageEvent) => {
      const news = readFrameNews(data);
      if (!news) return;
      const { nonce } = news;
      const pageId = pageOf(nonce);
      // The nonce says which page it is about; that it speaks for itself, only its window can show.
      if (!pageId || !source || frameOf(nonce)?.contentWindow !== source) return;
      const { pages, mode: now, onPick } = latest.current;
      switch (news.type) {
        case 'ready': {
          const { tree, truncated } = news;
          sent.current = sent.current.filter((one) => one.pageId !== pageId);
          for (const key of told.current.keys()) if (key.startsWith(`${pageId} `)) told.current.delete(key);
          const { trees, selection } = state.current;
          update({
            trees: { ...trees, [pageId]: { tree, truncated } },
            selection: selection?.pageId === pageId ? null : selection,
          });
          post(pageId, { type: 'bm-inspect:mode', mode: now });
          restore(pageId, news);
          break;
        }
        case 'select':
          told.current.set(`${pageId} ${news.node.id}`, news.node);
          update({ selection: { pageId, node: news.node } });
          onPick(pageId, false);
          break;
        case 'patched':
          onPatched(pageId, news.node);
          break;
        case 'edits':
          onEdits(pageId, news);
          break;
        case 'navigate': {
          const { path, search, hash } = news;
          const target = pageForLink(path, pages);
          if (target) onPick(target.id, true);
          else post(pageId, { type: 'bm-flow:unhandled', href: path + search + hash });
        }
      }
    };
    window.addEventListener('message', onMessage);
    return () => window.removeEventListener('message', onMessage);
  }, [frameOf, pageOf, post, restore, update, onPatched, onEdits]);

  useEffect(() => {
    for (const id of Object.keys(latest.current.artboards.sources)) {
      post(id, { type: 'bm-inspect:mode', mode });
    }
  }, [mode, post]);

  const actions = useMemo(() => {
    /** Pages in use neither show changes nor answer. */
    const isInUse = () => latest.current.mode === 'use';
    const step = (by: 1 | -1) => {
      const { history, saving } = state.current;
      const change = history.entries[by < 0 ? history.index - 1 : history.index];
      if (!change || saving || isInUse()) return;
      const { pageId, nodeId, before, after } = change;
      const made = by < 0 ? { pageId, nodeId, before: after, after: before } : change;
      if (!send({ pageId, nodeId, kind: 'step', change: made }, made.after)) return;
      update({ history: { ...history, index: history.index + by } });
    };
    return {
      select: (pageId: string, nodeId: string) => void post(pageId, { type: 'bm-inspect:pick', nodeId }),
      patch({ pageId, node }: Selected, patch: ElementPatch) {
        if (!state.current.saving) send({ pageId, nodeId: node.id, kind: 'edit' }, patch);
      },
      undo: () => step(-1),
      redo: () => step(1),
      async save() {
        const { unsaved, saving } = state.current;
        const { pages, artboards: boards, readNow } = latest.current;
        // What was typed last may still be on its way to its page and back.
        const isChanging = (id: string) =>
          sent.current.some(({ pageId, kind }) => pageId === id && kind !== 'again');
        const dirty = pages.filter(({ id }) => unsaved[id] || isChanging(id));
        if (saving || dirty.length === 0 || isInUse()) return;
        update({ saving: true, status: null });
        boards.hold(dirty.map(({ id }) => id));
        const { saved, changed, status } = await write(dirty);
        let left = state.current.unsaved;
        for (const [pageId, landed] of Object.entries(saved)) {
          const nodeIds = landed === 'all' ? Object.keys(left[pageId] ?? {}) : landed;
          post(pageId, { type: 'bm-inspect:saved', nodeIds });
          left = dropElements(left, pageId, nodeIds);
        }
        const now = await readNow();
        boards.release(dirty.map((page) => now?.pages.find(({ id }) => id === page.id) ?? page));
        update({
          saving: false,
          unsaved: left,
          status: now ? { ...status, apps: appsOf(now, changed) } : status,
          ...(Object.keys(left).length === 0 && { history: NO_HISTORY }),
        });
      },
      discard() {
        const changed = Object.keys(state.current.unsaved);
        sent.current = [];
        told.current.clear();
        update({ unsaved: {}, history: NO_HISTORY, status: null });
        for (const pageId of changed) {
          post(pageId, { type: 'bm-inspect:reset' });
          // The page remembers how it was loaded; by now its file may say something else.
          const shown = frameOf(nonceOf(pageId) ?? '');
          if (shown) shown.src = `${shown.src}`;
        }
      },
      /** The page was deleted, and its changes with it. */
      forget(pageId: string) {
        const { selection, history, unsaved } = state.current;
        const { [pageId]: _, ...left } = unsaved;
        update({
          unsaved: left,
          history: withoutPage(history, pageId),
          selection: selection?.pageId === pageId ? null : selection,
        });
      },
      setStatus: (status: SaveStatus | null) => update({ status }),
    };
  }, [frameOf, nonceOf, post, send, update, write]);

  return { ...shown, ...actions };
}
