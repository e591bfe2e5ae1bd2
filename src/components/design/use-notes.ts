'use client';

import { type PointerEvent, type RefObject, useState } from 'react';
import { toast } from 'sonner';
import { type CanvasNote, MAX_NOTES, NOTE_SIZE } from '@/common/design/annotations.pure';
import type { Point } from '@/common/design/board-lines.pure';
import { useSteady } from '@/src/components/common/use-steady';
import { wayOnBoard } from './board-view.pure';
import { newMarkId, withMark, withoutMarks } from './canvasAnnotations.pure';
import type { Board } from './use-board';
import type { BoardView } from './use-board-view';
import type { Pulling } from './use-pull';

/** Sticky notes: they are put somewhere, written and moved. */
export function useNotes(
  { marks, mark }: Board,
  view: BoardView,
  { begin }: Pulling,
  frame: RefObject<HTMLElement | null>,
) {
  /** The one that is being written. */
  const [writing, setWriting] = useState<string | null>(null);
  /** A new one is on the board once something is written in it. */
  const [fresh, setFresh] = useState<CanvasNote | null>(null);
  const [moving, setMoving] = useState<CanvasNote | null>(null);
  const write = (id: string) => {
    // A field that goes while it is written in takes its words with it; one that is left hands them over.
    if (writing && writing !== id && document.activeElement instanceof HTMLTextAreaElement)
      document.activeElement.blur();
    setWriting(id);
  };
  const remove = (id: string) => {
    if (fresh?.id === id) setFresh(null);
    else mark(withoutMarks('notes', [id]));
  };
  const actions = useSteady({
    add({ x, y }: Point) {
      if (marks.notes.length >= MAX_NOTES) return void toast(`The board holds ${MAX_NOTES} notes at most.`);
      const id = newMarkId('note');
      write(id);
      setFresh({ id, x: Math.round(x), y: Math.round(y), ...NOTE_SIZE, text: '' });
    },
    write,
    finish(note: CanvasNote, text: string) {
      setWriting((id) => (id === note.id ? null : id));
      // The field goes, and with it the place where keys are heard.
      if (document.activeElement?.matches('textarea')) frame.current?.focus({ preventScroll: true });
      if (!text.trim()) return remove(note.id);
      setFresh(null);
      if (text !== note.text) mark(withMark('notes', { ...note, text }));
    },
    move(event: PointerEvent, note: CanvasNote) {
      let at = note;
      begin(event, {
        onMove: (_, by) => {
          const { x, y } = wayOnBoard(view.current(), by);
          at = { ...note, x: Math.round(note.x + x), y: Math.round(note.y + y) };
          setMoving(at);
        },
        onEnd: (_, by) => {
          if (by) mark(withMark('notes', at));
          setMoving(null);
        },
      });
    },
    remove,
  });
  return { ...actions, all: fresh ? [...marks.notes, fresh] : marks.notes, writing, moving };
}
