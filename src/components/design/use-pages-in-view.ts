'use client';

import { useEffect, useRef } from 'react';
import { boundsOfPlaces, placeOfInk } from '@/common/design/board-lines.pure';
import { useSteady } from '@/src/components/common/use-steady';
import { firstView, viewOf, visibleIn } from './board-view.pure';
import type { Board } from './use-board';
import type { BoardView } from './use-board-view';

/** Brings pages into view. The board opens with as many of them as can be made out. */
export function usePagesInView({ pages, marks }: Board, view: BoardView) {
  const isOpen = useRef(false);
  useEffect(() => {
    if (isOpen.current || pages.length === 0 || view.size().width === 0) return;
    isOpen.current = true;
    view.set(firstView(pages, view.size()));
  }, [pages, view]);

  const show = (id: string) => {
    const page = pages.find((one) => one.id === id);
    if (page) view.fly(viewOf(page, view.size()));
  };
  return useSteady({
    show,
    /** Moves nothing when the page can be seen. */
    reach(id: string) {
      if (!visibleIn(pages, view.current(), view.size(), -0.1).includes(id)) show(id);
    },
    showAll() {
      const all = boundsOfPlaces([...pages, ...marks.notes, ...marks.ink.map(placeOfInk)]);
      if (all) view.fly(viewOf(all, view.size()));
    },
  });
}
