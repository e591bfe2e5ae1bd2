'use client';

import { type PointerEvent, useState } from 'react';
import { toast } from 'sonner';
import { MAX_LINKS, pageAt } from '@/common/design/annotations.pure';
import type { Point } from '@/common/design/board-lines.pure';
import type { DesignPage } from '@/common/design/design-records';
import { useSteady } from '@/src/components/common/use-steady';
import { newMarkId, withMark, withoutMarks } from './canvasAnnotations.pure';
import type { Board } from './use-board';
import type { BoardView } from './use-board-view';
import type { Pulling } from './use-pull';

/** Arrows between pages. One is pulled from page to page, or made by pressing the first and then the second. */
export function useArrows({ pages, marks, mark }: Board, view: BoardView, { begin }: Pulling) {
  /** The one that is being pulled, and the page that it would end at. */
  const [wire, setWire] = useState<{ from: string; to: Point } | null>(null);
  // Null over empty board and over the page that the arrow starts from, so only a page that it
  // could end at is set.
  const [target, setTarget] = useState<string | null>(null);
  /** The first of two pages that are pressed. */
  const [armed, setArmed] = useState<string | null>(null);
  const [hovered, setHovered] = useState<string | null>(null);

  const actions = useSteady({
    connect(from: string, to: string): void {
      const { links } = marks;
      // Comes before the checks, so a refused arrow ends the pair as well and the next press
      // begins a new one.
      setArmed(null);
      // Direction counts: with an arrow from A to B, a second one is ignored, but one from B to A
      // is still possible.
      if (from === to || links.some((link) => link.from === from && link.to === to)) return;
      if (links.length >= MAX_LINKS) return void toast(`The board holds ${MAX_LINKS} arrows at most.`);
      mark(withMark('links', { id: newMarkId('link'), from, to }));
    },
    pageUnder: ({ x, y }: Point) => pageAt(pages, x, y)?.id,
    press(id: string): void {
      // With A armed, pressing B connects A to B, and connect disarms. Pressing A again only
      // disarms it.
      if (armed && armed !== id) actions.connect(armed, id);
      else setArmed(armed ? null : id);
    },
    pull(event: PointerEvent, { id }: DesignPage): void {
      begin(event, {
        onMove: (at) => {
          // The wire and the pages are measured in the board's points, so the pointer's position
          // is converted first.
          const to = view.pointOf(at);
          const under = actions.pageUnder(to);
          setWire({ from: id, to });
          setTarget(under && under !== id ? under : null);
        },
        onEnd: (at, by) => {
          // Without `by` nothing was pulled, and the gesture counts as a press. A pull that ends
          // over no page makes no arrow; one that ends on its own page is turned down by connect.
          const under = by && actions.pageUnder(view.pointOf(at));
          setWire(null);
          setTarget(null);
          if (under) actions.connect(id, under);
          else if (!by) actions.press(id);
        },
      });
    },
    hover: (id: string | null) => setHovered(id),
    cancel() {
      setArmed(null);
      setHovered(null);
    },
    remove: (id: string) => mark(withoutMarks('links', [id])),
  });
  return { ...actions, wire, target, armed, hovered };
}
