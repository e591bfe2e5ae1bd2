'use client';

import { useEffect, useRef } from 'react';
import { boundsOfPlaces, placeOfInk } from '@/common/design/board-lines.pure';
import { useSteady } from '@/src/components/common/use-steady';
import { firstView, viewOf, visibleIn } from './board-view.pure';
import type { Board } from './use-board';
import type { BoardView } from './use-board-view';

const withoutEnding = (path: string) => path.replace(/\.[^.\\/]*$/, '');

/** Brings pages into view. The board opens at the file that was asked for, else with as many pages as can be made out. */
export function usePagesInView({ pages, marks }: Board, view: BoardView, first = '') {
  const opened = useRef<string>(null);
  useEffect(() => {
    if (opened.current === first || pages.length === 0 || view.size().width === 0) return;
    opened.current = first;
    const asked =
      pages.find(({ path }) => path === first) ??
      // A picture that was taken of a page stands for it.
      pages.find(({ path }) => withoutEnding(path) === withoutEnding(first));
    view.set(asked ? viewOf(asked, view.size()) : firstView(pages, view.size()));
  }, [pages, view, first]);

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
