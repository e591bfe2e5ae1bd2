'use client';

import { type PointerEvent, useState } from 'react';
import type { Point } from '@/common/design/board-lines.pure';
import type { BoardPlace, DesignPage } from '@/common/design/design-records';
import { useSteady } from '@/src/components/common/use-steady';
import { type HandleId, resized, wayOnBoard } from './board-view.pure';
import type { Board } from './use-board';
import type { BoardView } from './use-board-view';
import type { Pulling } from './use-pull';

/** Moves pages, and makes them larger and smaller. */
export function usePlacing({ place: store }: Board, view: BoardView, { begin }: Pulling) {
  const [moving, setMoving] = useState<{ id: string; place: BoardPlace } | null>(null);
  // `next` gets the whole way since the press, not the last step, and works from the page as it
  // was then. With x at 100, ways of 10 and then 25 give 110 and then 125, so nothing adds up
  // twice.
  const start = (event: PointerEvent, page: DesignPage, next: (by: Point) => BoardPlace) => {
    let place: BoardPlace = page;
    begin(event, {
      onMove: (_, by) => {
        place = next(wayOnBoard(view.current(), by));
        setMoving({ id: page.id, place });
      },
      onEnd: (_, by) => {
        // `place` may carry the page's other fields from the spread, so only the four numbers go
        // to the store.
        const { x, y, width, height } = place;
        // `by` is null after a mere press, which stores nothing. During a pull only `moving`
        // changes; the store is written once, at its end.
        if (by) store(page.id, { x, y, width, height });
        setMoving(null);
      },
    });
  };
  const actions = useSteady({
    move: (event: PointerEvent, page: DesignPage) =>
      start(event, page, ({ x, y }) => ({
        ...page,
        x: Math.round(page.x + x),
        y: Math.round(page.y + y),
      })),
    resize: (event: PointerEvent, page: DesignPage, handle: HandleId) =>
      start(event, page, ({ x, y }) => ({ ...page, ...resized(page, handle, x, y) })),
  });
  return { ...actions, moving };
}
