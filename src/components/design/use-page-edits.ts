'use client';

import { type RefObject, useEffect, useEffectEvent, useState } from 'react';
import type { CanvasMode, ElementPatch } from '@/common/design/frame-messages';
import { useCanvasSave } from './canvas-save';
import { ChangesUnderway, type SentChange } from './changes-underway';
import { findAgain, stepIn } from './edit-history.pure';
import { pageForLink } from './flow-match.pure';
import type { FrameNews, PageTree } from './inspector.pure';
import {
  type SelectedElement,
  withAllDiscarded,
  withChange,
  withFoundAgain,
  withLoaded,
  withPageDeleted,
  withSaved,
} from './page-edits.pure';
import { appsOf, type SaveStatus } from './save-status.pure';
import type { Artboards } from './use-artboards';
import type { Board } from './use-board';
import type { KeptEdits } from './use-kept-edits';
import { usePageFrames } from './use-page-frames';

export type PageEditing = ReturnType<typeof usePageEdits>;

/**
 * Changes pages where they are shown. A page holds its changes itself; the board remembers them too, so that a page that is
 * loaded anew gets them back.
 */
export function usePageEdits({
  projectId,
  board: { pages, readNow },
  frame,
  artboards,
  kept: { edits, now, change },
  mode,
  onPick,
}: {
  projectId: string;
  board: Board;
  /** The element that the pages are shown in. */
  frame: RefObject<HTMLElement | null>;
  artboards: Artboards;
  kept: KeptEdits;
  mode: CanvasMode;
  onPick: (pageId: string, byLink: boolean) => void;
}) {
  const [underway] = useState(() => new ChangesUnderway());
  const frames = usePageFrames(frame, artboards, hear);
  const { save: write, onEdits } = useCanvasSave(projectId, frames);
  /** Pages in use neither show changes nor answer. */
  const isInUse = mode === 'use';

  const tellMode = useEffectEvent(() => {
    for (const id of Object.keys(artboards.sources)) frames.post(id, { type: 'bm-inspect:mode', mode });
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: every page hears of another mode
  useEffect(() => tellMode(), [mode]);

  function hear(pageId: string, news: FrameNews): void {
    switch (news.type) {
      case 'ready': {
        const { tree, truncated } = news;
        underway.forgetPage(pageId);
        change((before) => withLoaded(before, pageId, { tree, truncated }));
        frames.post(pageId, { type: 'bm-inspect:mode', mode });
        restore(pageId, tree);
        break;
      }
      case 'select':
        underway.tell(pageId, news.node);
        change((before) => ({ ...before, selection: { pageId, node: news.node } }));
        onPick(pageId, false);
        break;
      case 'patched': {
        const made = underway.finish(pageId, news.node);
        if (made && made.kind !== 'again') change((before) => withChange(before, made));
        break;
      }
      case 'edits':
        onEdits(pageId, news);
        break;
      case 'navigate': {
        const target = pageForLink(news.path, pages);
        if (target) onPick(target.id, true);
        else frames.post(pageId, { type: 'bm-flow:unhandled', href: news.path + news.search + news.hash });
      }
    }
  }

  function restore(pageId: string, tree: PageTree['tree']): void {
    const elements = now().unsaved[pageId];
    if (!elements) return;
    const again = findAgain(elements, tree);
    for (const [nodeId, { after }] of Object.entries(again.found)) {
      send({ pageId, nodeId, kind: 'again' }, after);
    }
    const title = pages.find(({ id }) => id === pageId)?.title ?? 'This page';
    change((before) => withFoundAgain(before, { id: pageId, title }, again));
  }

  function send(sent: SentChange, patch: ElementPatch): boolean {
    const { pageId, nodeId } = sent;
    const isHeard = frames.post(pageId, { type: 'bm-inspect:patch', nodeId, ...patch });
    if (isHeard) underway.add(sent);
    return isHeard;
  }

  function step(by: 1 | -1): void {
    const next = stepIn(now().history, by);
    if (!next || now().saving || isInUse) return;
    const { pageId, nodeId, after } = next.change;
    if (!send({ pageId, nodeId, kind: 'step', change: next.change }, after)) return;
    change((before) => ({ ...before, history: next.history }));
  }

  return {
    ...edits,
    select: (pageId: string, nodeId: string) => void frames.post(pageId, { type: 'bm-inspect:pick', nodeId }),
    patch({ pageId, node }: SelectedElement, patch: ElementPatch) {
      if (!now().saving) send({ pageId, nodeId: node.id, kind: 'edit' }, patch);
    },
    undo: () => step(-1),
    redo: () => step(1),
    async save() {
      const { unsaved, saving } = now();
      const dirty = pages.filter(({ id }) => unsaved[id] || underway.isChanging(id));
      if (saving || dirty.length === 0 || isInUse) return;
      change((before) => ({ ...before, saving: true, status: null }));
      artboards.hold(dirty.map(({ id }) => id));
      const { saved, changed, status } = await write(dirty);
      const landed = Object.entries(saved).map(([pageId, nodeIds]) => ({
        pageId,
        nodeIds: nodeIds === 'all' ? Object.keys(now().unsaved[pageId] ?? {}) : nodeIds,
      }));
      for (const { pageId, nodeIds } of landed) frames.post(pageId, { type: 'bm-inspect:saved', nodeIds });
      const read = await readNow();
      artboards.release(dirty.map((page) => read?.pages.find(({ id }) => id === page.id) ?? page));
      const apps = read ? appsOf(read, changed) : undefined;
      change((before) => withSaved(before, landed, { ...status, apps }));
    },
    discard() {
      const changed = Object.keys(now().unsaved);
      underway.forgetAll();
      change(withAllDiscarded);
      for (const pageId of changed) {
        frames.post(pageId, { type: 'bm-inspect:reset' });
        // The page remembers how it was loaded; by now its file may say something else.
        frames.reload(pageId);
      }
    },
    forget: (pageId: string) => change((before) => withPageDeleted(before, pageId)),
    setStatus: (status: SaveStatus | null) => change((before) => ({ ...before, status })),
  };
}
