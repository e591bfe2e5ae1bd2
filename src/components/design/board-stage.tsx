'use client';

import { type PointerEvent, type RefObject, useMemo } from 'react';
import type { DesignPage } from '@/common/design/design-records';
import { useSteady } from '@/src/components/common/use-steady';
import { InkLayer, LinkLayer, StickyNote } from './annotation-layers';
import { Artboard } from './artboard';
import type { HandleId } from './board-view.pure';
import type { Tools } from './canvas-tools';
import type { Artboards } from './use-artboards';
import type { Board } from './use-board';
import type { Gestures } from './use-gestures';

/** Everything that moves with the board: its pages, and what is drawn, connected and noted around them. */
export function BoardStage({
  ref,
  board: { pages, marks },
  artboards,
  handedOver,
  activeId,
  tools: { mode, held },
  gestures: { placing, notes, arrows, ink },
  onPick,
  onReach,
  onDelete,
}: {
  ref: RefObject<HTMLDivElement | null>;
  board: Board;
  artboards: Artboards;
  handedOver: ReadonlyMap<string, unknown>;
  activeId: string | null;
  tools: Tools;
  gestures: Gestures;
  onPick: (pageId: string) => void;
  onReach: (pageId: string) => void;
  onDelete: (pageId: string) => void;
}) {
  const { moving } = placing;
  // While a page is dragged or resized, its entry is swapped for a copy with the place it would
  // get, and artboards and link lines both draw from this list, so arrows follow the page. With
  // nothing moving, the `pages` array itself is handed on, so its identity stays the same.
  const placed = useMemo(
    () =>
      moving ? pages.map((page) => (page.id === moving.id ? { ...page, ...moving.place } : page)) : pages,
    [pages, moving],
  );
  // One set of handlers serves all artboards, so those written out here learn from their arguments
  // which page is meant.
  const pageEvents = useSteady({
    onPick(id: string) {
      // In connect mode a press counts for the arrow as well as for the selection. The bare
      // `onPick` in the next line is the prop: a method in an object literal does not bind its own
      // name, so this is no recursion.
      if (mode === 'connect') arrows.press(id);
      onPick(id);
    },
    onReach,
    onDelete,
    onStartMove(event: PointerEvent, page: DesignPage) {
      // Goes to the prop and not to the handler above, so starting a drag selects the page without
      // also pressing it for an arrow.
      onPick(page.id);
      placing.move(event, page);
    },
    onStartResize(event: PointerEvent, page: DesignPage, handle: HandleId) {
      onPick(page.id);
      placing.resize(event, page, handle);
    },
    onStartWire: arrows.pull,
    onHover: arrows.hover,
    onLoaded: artboards.onLoaded,
  });
  const { wire, target, armed, hovered } = arrows;
  return (
    <div
      ref={ref}
      className="absolute top-0 left-0 size-0 origin-top-left [--legible:max(1,var(--unzoom))] [--unzoom:1]"
    >
      {placed.map((page) => {
        // A page may have no source yet; the optional reads below then pass undefined for url,
        // nonce and error.
        const source = artboards.sources[page.id];
        // The page an arrow starts from, whether it was pressed or a wire is being pulled from it.
        // It can't be a target. With `a` armed and `b` as the target, `a` is armed, `b` is ringed,
        // and the other pages are targetable.
        const isStart = page.id === armed || page.id === wire?.from;
        return (
          <Artboard
            key={page.id}
            page={page}
            url={source?.url}
            nonce={source?.nonce}
            error={source?.error}
            live={artboards.live.has(page.id)}
            active={page.id === activeId}
            moving={page.id === moving?.id}
            armed={isStart}
            targetable={Boolean(armed || wire) && !isStart && page.id !== target}
            ringed={page.id === target || (page.id === hovered && !wire)}
            handedOver={handedOver.has(page.id)}
            mode={mode}
            held={held}
            events={pageEvents}
          />
        );
      })}
      <LinkLayer
        pages={placed}
        links={marks.links}
        wire={wire}
        interactive={mode === 'connect'}
        onDelete={arrows.remove}
      />
      <InkLayer ink={ink.stroke ? [...marks.ink, ink.stroke] : marks.ink} />
      {notes.all.map((note) => (
        <StickyNote
          key={note.id}
          note={note.id === notes.moving?.id ? notes.moving : note}
          editing={note.id === notes.writing}
          draggable={(mode === 'pan' || mode === 'note') && !held}
          onStartMove={notes.move}
          onEdit={notes.write}
          onDone={notes.finish}
          onDelete={notes.remove}
        />
      ))}
    </div>
  );
}
