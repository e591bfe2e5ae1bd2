'use client';

import { type PointerEvent, useState } from 'react';
import { toast } from 'sonner';
import { type InkStroke, MAX_INK, MAX_POINTS } from '@/common/design/annotations.pure';
import { useSteady } from '@/src/components/common/use-steady';
import { newMarkId, strokesAt, withMark, withoutMarks } from './canvasAnnotations.pure';
import type { Board } from './use-board';
import type { BoardView } from './use-board-view';
import type { Pulling } from './use-pull';

/** Points of ink lie this far apart on the screen. */
const INK_STEP = 2;
/**
 * Measured on the screen like INK_STEP: at zoom 0.5 the rubber reaches 20 units of the board, at
 * zoom 2 it reaches 5.
 */
const RUBBER = 10;

/** Lines that are drawn by hand, and rubbed out again. */
export function useInk({ marks, mark }: Board, view: BoardView, { begin }: Pulling) {
  const [stroke, setStroke] = useState<InkStroke | null>(null);
  const actions = useSteady({
    draw(event: PointerEvent, color: string): void {
      if (marks.ink.length >= MAX_INK) {
        return void toast(`The board holds ${MAX_INK} marks at most. Rub some out first.`);
      }
      const first = view.pointOf(event);
      // Points lie flat in one list, x and y in turn, which is why the limit below is MAX_POINTS *
      // 2 and the last point is the last two numbers.
      const drawn: InkStroke = { id: newMarkId('ink'), color, points: [first.x, first.y] };
      begin(event, {
        onMove: ({ nativeEvent }) => {
          const apart = INK_STEP / view.current().zoom;
          // Browsers may bundle several moves into one event; taking them one by one keeps quick
          // curves round. Where they can't be asked for, the event itself is used.
          for (const each of nativeEvent.getCoalescedEvents?.() ?? [nativeEvent]) {
            const { x, y } = view.pointOf(each);
            const [lastX, lastY] = drawn.points.slice(-2) as [number, number];
            const isFull = drawn.points.length >= MAX_POINTS * 2;
            if (!isFull && Math.hypot(x - lastX, y - lastY) >= apart) drawn.points.push(x, y);
          }
          // The list is added to in place, so React gets a copy to notice the change.
          setStroke({ ...drawn, points: [...drawn.points] });
        },
        onEnd: () => {
          setStroke(null);
          // Four numbers are two points: a mere click leaves no mark.
          if (drawn.points.length >= 4) mark(withMark('ink', drawn));
        },
      });
    },
    rubAt(at: { clientX: number; clientY: number }): void {
      const touched = strokesAt(marks.ink, view.pointOf(at), RUBBER / view.current().zoom);
      const ids = touched.map(({ id }) => id);
      // Without this check, rubbing over empty board would add steps to take back that do nothing.
      if (ids.length > 0) mark(withoutMarks('ink', ids));
    },
    rub(event: PointerEvent): void {
      actions.rubAt(event);
      begin(event, { onMove: actions.rubAt });
    },
  });
  return { ...actions, stroke };
}
