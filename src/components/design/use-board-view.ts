'use client';

import { type RefObject, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { Point } from '@/common/design/board-lines.pure';
import { type Size, toBoard, type View, zoomedAt } from './board-view.pure';

/** How long nothing may move before the view counts as resting. */
const REST_MS = 140;
const FLIGHT_MS = 320;

export interface BoardView {
  /** As it is drawn now; read by what moves with the pointer. */
  current: () => View;
  /** The size of the window onto the board. */
  size: () => Size;
  /** The view when it last rested, for what only needs to follow. */
  resting: View;
  set: (view: View) => void;
  fly: (view: View) => void;
  /** About the middle, unless a point of the window is named. */
  zoomBy: (factor: number, at?: Point) => void;
  /** The point of the board under a pointer. */
  pointOf: (event: { clientX: number; clientY: number }) => Point;
}

/**
 * Pan and zoom. They move the board past React, straight on its element: forty live pages would not be drawn anew sixty
 * times a second.
 */
export function useBoardView(
  frame: RefObject<HTMLElement | null>,
  world: RefObject<HTMLElement | null>,
  ground?: RefObject<HTMLElement | null>,
): BoardView {
  const view = useRef<View>({ x: 0, y: 0, zoom: 1 });
  const [resting, setResting] = useState(view.current);
  const drawing = useRef(0);
  const flight = useRef(0);
  const rest = useRef<ReturnType<typeof setTimeout>>(undefined);

  const draw = useCallback(() => {
    drawing.current = 0;
    const { current: element } = world;
    if (!element) return;
    const { x, y, zoom } = view.current;
    element.style.transform = `translate3d(${x}px, ${y}px, 0) scale(${zoom})`;
    const unzoom = String(1 / zoom);
    if (element.style.getPropertyValue('--unzoom') !== unzoom) element.style.setProperty('--unzoom', unzoom);
    const dots = ground?.current;
    if (!dots) return;
    // They move along, and never come closer together than one can see.
    const step = 24 * zoom * 2 ** Math.ceil(Math.log2(16 / (24 * zoom)));
    const size = `${step}px ${step}px`;
    if (dots.style.backgroundSize !== size) dots.style.backgroundSize = size;
    dots.style.transform = `translate3d(${x % step}px, ${y % step}px, 0)`;
  }, [world, ground]);

  const put = useCallback(
    (next: View) => {
      view.current = next;
      if (!drawing.current) drawing.current = requestAnimationFrame(draw);
      const { current: element } = world;
      // While it moves, the browser scales the picture it has; at rest it draws sharply again.
      if (element) element.style.willChange = 'transform';
      clearTimeout(rest.current);
      rest.current = setTimeout(() => {
        if (element) element.style.willChange = '';
        setResting(view.current);
      }, REST_MS);
    },
    [draw, world],
  );

  const set = useCallback(
    (next: View) => {
      cancelAnimationFrame(flight.current);
      put(next);
    },
    [put],
  );

  const fly = useCallback(
    (to: View) => {
      cancelAnimationFrame(flight.current);
      if (matchMedia('(prefers-reduced-motion: reduce)').matches) return put(to);
      const from = view.current;
      const start = performance.now();
      const step = (now: number) => {
        const done = Math.min((now - start) / FLIGHT_MS, 1);
        const eased = 1 - (1 - done) ** 3;
        const zoom = from.zoom * (to.zoom / from.zoom) ** eased;
        // Places move in step with the zoom, so that the way there is straight.
        const share = to.zoom === from.zoom ? eased : (zoom - from.zoom) / (to.zoom - from.zoom);
        put({ x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share, zoom });
        if (done < 1) flight.current = requestAnimationFrame(step);
      };
      flight.current = requestAnimationFrame(step);
    },
    [put],
  );

  useEffect(() => {
    return () => {
      cancelAnimationFrame(flight.current);
      cancelAnimationFrame(drawing.current);
      clearTimeout(rest.current);
      drawing.current = 0;
    };
  }, []);

  // Another size shows other pages; a board behind a tab has none until it is shown.
  useEffect(() => {
    const observer = new ResizeObserver(() => setResting({ ...view.current }));
    if (frame.current) observer.observe(frame.current);
    return () => observer.disconnect();
  }, [frame]);

  const size = useCallback(
    () => ({ width: frame.current?.clientWidth ?? 0, height: frame.current?.clientHeight ?? 0 }),
    [frame],
  );
  const inFrame = useCallback(
    ({ clientX, clientY }: { clientX: number; clientY: number }): Point => {
      const { left = 0, top = 0 } = frame.current?.getBoundingClientRect() ?? {};
      return { x: clientX - left, y: clientY - top };
    },
    [frame],
  );
  const zoomBy = useCallback(
    (factor: number, at?: Point) => {
      const { width, height } = size();
      set(zoomedAt(view.current, at ?? { x: width / 2, y: height / 2 }, view.current.zoom * factor));
    },
    [set, size],
  );

  useEffect(() => {
    const { current: element } = frame;
    if (!element) return;
    const onWheel = (event: WheelEvent) => {
      // Menus over the board scroll by themselves.
      if ((event.target as Element).closest('[data-board-panel]')) return;
      event.preventDefault();
      const unit = event.deltaMode === WheelEvent.DOM_DELTA_LINE ? 16 : 1;
      const [dx, dy] = [event.deltaX * unit, event.deltaY * unit];
      if (event.ctrlKey || event.metaKey) {
        return zoomBy(Math.exp(-Math.min(Math.max(dy, -60), 60) / 110), inFrame(event));
      }
      const { x, y, zoom } = view.current;
      const sideways = event.shiftKey && dx === 0;
      set({ x: x - (sideways ? dy : dx), y: y - (sideways ? 0 : dy), zoom });
    };
    // React listens passively, and the page behind would zoom along.
    element.addEventListener('wheel', onWheel, { passive: false });
    return () => element.removeEventListener('wheel', onWheel);
  }, [frame, inFrame, set, zoomBy]);

  return useMemo(
    () => ({
      current: () => view.current,
      size,
      resting,
      set,
      fly,
      zoomBy,
      pointOf: (event) => toBoard(view.current, inFrame(event)),
    }),
    [resting, size, set, fly, zoomBy, inFrame],
  );
}
