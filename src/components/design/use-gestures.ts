'use client';

import type { PointerEvent, RefObject } from 'react';
import type { Tools } from './canvas-tools';
import { useArrows } from './use-arrows';
import type { Board } from './use-board';
import type { BoardView } from './use-board-view';
import { useInk } from './use-ink';
import { useNotes } from './use-notes';
import { usePlacing } from './use-placing';
import { usePull } from './use-pull';

export type Gestures = ReturnType<typeof useGestures>;

/** What a pointer does on the board. What is being pulled is shown at once and stored when it is let go. */
export function useGestures(
  frame: RefObject<HTMLElement | null>,
  board: Board,
  view: BoardView,
  { mode, held, color, erasing }: Tools,
  onPress: () => void,
) {
  const pulling = usePull();
  const placing = usePlacing(board, view, pulling);
  const notes = useNotes(board, view, pulling, frame);
  const arrows = useArrows(board, view, pulling);
  const ink = useInk(board, view, pulling);

  const pan = (event: PointerEvent) => {
    const from = view.current();
    pulling.begin(event, {
      onMove: (_, { x, y }) => view.set({ x: from.x + x, y: from.y + y, zoom: from.zoom }),
      onEnd: (_, by) => by === null && !held && mode === 'pan' && onPress(),
    });
  };
  /** A press that nothing on the board has taken. A button whose press the board followed would never hear of it. */
  const onPointerDown = (event: PointerEvent) => {
    if (pulling.isPulling() || (event.target as Element).closest('button')) return;
    if (event.button === 1 || (event.button === 0 && held)) pan(event);
    else if (event.button !== 0) return;
    else if (mode === 'draw' && erasing) ink.rub(event);
    else if (mode === 'draw') ink.draw(event, color);
    else if (mode === 'note') {
      // Else the press would take the focus from the note again.
      event.preventDefault();
      notes.add(view.pointOf(event));
    } else pan(event);
  };
  return { placing, notes, arrows, ink, handlers: { ...pulling.handlers, onPointerDown } };
}
