'use client';

import { type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { DesignPage } from '@/common/design/design-records';
import type { CanvasMode, ElementPatch, InspectedNode } from '@/common/design/frame-messages';
import { useUnsaved } from '@/src/quarn-client/unsaved';
import { usePagesSave } from './canvas-save';
import { ChangesUnderway, type SentChange } from './changes-underway';
import { countUnsaved, stepInHistory, timeOfStep } from './edit-history.pure';
import { pageForLink } from './flow-match.pure';
import type { FrameNews } from './inspector.pure';
import {
  type SelectedElement,
  withAllDiscarded,
  withChange,
  withLoaded,
  withLost,
  withPageDeleted,
  withSaved,
} from './page-edits.pure';
import { appsOfPages, type SaveStatus } from './save-status.pure';
import type { Artboards } from './use-artboards';
import type { Board } from './use-board';
import type { KeptEdits } from './use-kept-edits';
import { usePageFrames } from './use-page-frames';

export type PageEditing = ReturnType<typeof usePageEdits>;

/** An element that something is being made for; without an address once it can't be told any more. */
interface Awaiting {
  pageId: string;
  nodeId: string | undefined;
  chosen: InspectedNode;
}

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
  const [awaiting] = useState(() => new Set<Awaiting>());
  const saved = useRef<Promise<void>>(undefined);
  /** Picked in the list of layers while its page was being loaded. */
  const picked = useRef<{ pageId: string; nodeId: string } | null>(null);
  const stopTyping = useRef<() => void>(undefined);
  const [isTyping, setIsTyping] = useState(false);
  const frames = usePageFrames(frame, artboards, hear);
  const { save: write, onEdits, ask } = usePagesSave(projectId, frames);
  /** Pages in use neither show changes nor answer. */
  const isInUse = mode === 'use';

  const tellMode = useEffectEvent(() => {
    for (const id of Object.keys(artboards.sources)) frames.post(id, { type: 'bm-inspect:mode', mode });
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: every page hears of another mode
  useEffect(() => tellMode(), [mode]);

  const setTyping = (pageId: string | null) => {
    stopTyping.current?.();
    stopTyping.current = pageId ? artboards.hold([pageId]) : undefined;
    setIsTyping(pageId !== null);
  };
  /** Whoever goes elsewhere has left the field in which they type. */
  const finishTyping = useEffectEvent(() => {
    if (isTyping && document.activeElement instanceof HTMLElement) document.activeElement.blur();
    // A field that went while somebody typed in it never says that it was left.
    setTyping(null);
    for (const made of underway.finishUnheard()) change((before) => withChange(before, made));
  });
  useUnsaved('typed', isTyping, () => finishTyping());
  useEffect(() => {
    const leave = () => finishTyping();
    // It is heard while the page is still there, which "popstate" isn't.
    navigation.addEventListener('navigate', leave);
    return () => navigation.removeEventListener('navigate', leave);
  }, []);

  function hear(pageId: string, news: FrameNews): void {
    switch (news.type) {
      case 'ready': {
        frames.post(pageId, { type: 'bm-inspect:mode', mode });
        restore(pageId, news);
        break;
      }
      case 'select':
        turnTo(pageId);
        change((before) => ({ ...before, selection: selected(before.selection, pageId, news.node) }));
        if (!news.again) onPick(pageId, false);
        break;
      case 'patched': {
        const made = underway.finish(pageId, news.before, news.node);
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

  /** Whoever turns to another page has left the element that they had chosen. */
  function turnTo(pageId: string): void {
    const left = now().selection?.pageId;
    if (!left || left === pageId) return;
    // A page marks what is chosen for as long as things can be.
    for (const each of ['pan', mode] as const) frames.post(left, { type: 'bm-inspect:mode', mode: each });
    change((before) => ({ ...before, selection: null }));
  }

  const named = (pageId: string) => ({
    id: pageId,
    title: pages.find(({ id }) => id === pageId)?.title ?? 'This page',
  });

  /** A page that was loaded anew gets back what it held, each change where its element stands now. */
  function restore(
    pageId: string,
    { tree, truncated, outline }: Extract<FrameNews, { type: 'ready' }>,
  ): void {
    const { edits: next, places } = withLoaded(now(), named(pageId), { tree, truncated, outline });
    change(() => next);
    for (const target of awaiting) {
      if (target.pageId === pageId) target.nodeId = target.nodeId && places.get(target.nodeId);
    }
    const unheard = underway.takeBack(pageId);
    for (const [nodeId, { after }] of Object.entries(next.unsaved[pageId] ?? {})) {
      send({ pageId, nodeId, kind: 'again', patch: after });
    }
    for (const sent of unheard) {
      const nodeId = places.get(sent.nodeId);
      if (nodeId === undefined) lose(sent);
      else send({ ...sent, nodeId, ...(sent.change && { change: { ...sent.change, nodeId } }) });
    }
    ask(pageId);
    const { selection } = next;
    const wanted = picked.current?.pageId === pageId ? places.get(picked.current.nodeId) : undefined;
    picked.current = null;
    if (wanted !== undefined) {
      frames.post(pageId, { type: 'bm-inspect:pick', nodeId: wanted });
    } else if (selection?.pageId === pageId) {
      frames.post(pageId, { type: 'bm-inspect:pick', nodeId: selection.node.id, again: true });
    }
  }

  function lose({ pageId, chosen, patch }: Pick<SentChange, 'pageId' | 'chosen' | 'patch'>): void {
    if (!chosen) return;
    const { tag, path } = chosen;
    const element = { tag, label: path.at(-1)?.label ?? tag, after: patch };
    change((before) => withLost(before, named(pageId), [element]));
  }

  function send(sent: SentChange): boolean {
    const { pageId, nodeId, patch } = sent;
    const isHeard = frames.post(pageId, { type: 'bm-inspect:patch', nodeId, ...patch });
    // What is new waits for a page that is just being loaded.
    if (isHeard || sent.kind === 'edit') underway.add(sent);
    return isHeard;
  }

  function step(by: 1 | -1): void {
    const next = stepInHistory(now().history, by);
    if (!next || now().saving || isInUse) return;
    const { pageId, nodeId, after } = next.change;
    if (!send({ pageId, nodeId, kind: 'step', patch: after, change: next.change })) return;
    change((before) => ({ ...before, history: next.history }));
  }

  async function saveAll(dirty: readonly DesignPage[]): Promise<void> {
    const release = artboards.hold(dirty.map(({ id }) => id));
    const { saved: done, changed, left, status } = await write(dirty, () => now().outlines);
    const landed = Object.entries(done).map(([pageId, nodeIds]) => ({
      pageId,
      nodeIds: nodeIds === 'all' ? Object.keys(now().unsaved[pageId] ?? {}) : nodeIds,
    }));
    for (const { pageId, nodeIds } of landed) frames.post(pageId, { type: 'bm-inspect:saved', nodeIds });
    const read = await readNow();
    const shown = Object.entries(left);
    const outlines = Object.fromEntries(shown.map(([pageId, { outline }]) => [pageId, outline]));
    const apps = read ? appsOfPages(read, changed) : undefined;
    change((before) => withSaved(before, landed, outlines, { ...status, apps }));
    // A file that somebody else has written meanwhile is shown anew.
    release(
      Object.fromEntries(shown.flatMap(([id, { modifiedAt }]) => (modifiedAt ? [[id, modifiedAt]] : []))),
    );
  }

  return {
    ...edits,
    select(pageId: string, nodeId: string) {
      const isHeard = frames.post(pageId, { type: 'bm-inspect:pick', nodeId });
      picked.current = isHeard ? null : { pageId, nodeId };
    },
    patch({ pageId, node }: SelectedElement, patch: ElementPatch) {
      if (!now().saving) send({ pageId, nodeId: node.id, kind: 'edit', patch, chosen: node });
    },
    /** Changes an element once something is made for it, wherever its page has put it by then. */
    async patchLater({ pageId, node }: SelectedElement, making: Promise<ElementPatch | null>) {
      const target: Awaiting = { pageId, nodeId: node.id, chosen: node };
      awaiting.add(target);
      try {
        const patch = await making;
        if (!patch) return;
        while (now().saving) await saved.current;
        const { nodeId } = target;
        if (nodeId === undefined) lose({ ...target, patch });
        else send({ ...target, nodeId, kind: 'edit', patch });
      } finally {
        awaiting.delete(target);
      }
    },
    /** While something is typed about an element, its page isn't loaded anew. */
    setTyping,
    /** When that was made which would be taken back, or made again; undefined when nothing can be. */
    timeOfStep: (by: 1 | -1) => (now().saving || isInUse ? undefined : timeOfStep(now().history, by)),
    undo: () => step(-1),
    redo: () => step(1),
    /** Answers whether the files are now as the pages are shown. */
    async save(): Promise<boolean> {
      const { unsaved, saving } = now();
      const dirty = pages.filter(({ id }) => unsaved[id] || underway.isChanging(id));
      if (isInUse) return true;
      if (!saving && dirty.length > 0) {
        change((before) => ({
          ...before,
          saving: true,
          status: before.status?.isLoss ? before.status : null,
        }));
        saved.current = saveAll(dirty);
      }
      await saved.current;
      return countUnsaved(now().unsaved, pages) === 0;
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
    turnTo,
    forget: (pageId: string) => change((before) => withPageDeleted(before, pageId)),
    setStatus: (status: SaveStatus | null) => change((before) => ({ ...before, status })),
  };
}

/** The same element stays what it was, so that what is being typed about it does, too. */
function selected(before: SelectedElement | null, pageId: string, node: InspectedNode): SelectedElement {
  const isSame = before?.pageId === pageId && before.node.id === node.id;
  return { pageId, node, key: isSame ? before.key : crypto.randomUUID() };
}
