'use client';

import { type PointerEvent, useMemo, useRef } from 'react';
import type { Point } from '@/common/design/board-lines.pure';

/** Less than this is a press, not a pull. */
const STILL = 3;

interface Pull {
  /** `by` is the way from where it was pressed. */
  onMove: (event: PointerEvent, by: Point) => void;
  /** `by` is null when nothing was pulled. */
  onEnd?: (event: PointerEvent, by: Point | null) => void;
}

export type Pulling = ReturnType<typeof usePull>;

/** Follows a pointer from where it was pressed until it is let go. */
export function usePull() {
  const pull = useRef<(Pull & { start: Point; moved: boolean }) | null>(null);
  return useMemo(() => {
    const way = (start: Point, { clientX, clientY }: PointerEvent): Point => ({
      x: clientX - start.x,
      y: clientY - start.y,
    });
    const end = (event: PointerEvent) => {
      const { current } = pull;
      pull.current = null;
      current?.onEnd?.(event, current.moved ? way(current.start, event) : null);
    };
    return {
      isPulling: () => pull.current !== null,
      /** The element that was pressed hears of the pointer until it is let go, over pages too. */
      begin(event: PointerEvent, next: Pull) {
        event.currentTarget.setPointerCapture(event.pointerId);
        pull.current = { start: { x: event.clientX, y: event.clientY }, moved: false, ...next };
      },
      handlers: {
        onPointerMove(event: PointerEvent) {
          const { current } = pull;
          if (!current) return;
          const by = way(current.start, event);
          current.moved ||= Math.hypot(by.x, by.y) > STILL;
          if (current.moved) current.onMove(event, by);
        },
        onPointerUp: end,
        onPointerCancel: end,
      },
    };
  }, []);
}
