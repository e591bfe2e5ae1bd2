'use client';

import { type PointerEvent, useCallback, useMemo, useRef, useState } from 'react';
import { toast } from 'sonner';
import {
  type CanvasAnnotations,
  type CanvasNote,
  type InkStroke,
  MAX_INK,
  MAX_LINKS,
  MAX_NOTES,
  MAX_POINTS,
  NOTE_SIZE,
  pageAt,
} from '@/common/design/annotations.pure';
import type { BoardPlace, DesignPage } from '@/common/design/design-records';
import type { CanvasMode } from '@/common/design/frame-messages';
import { type HandleId, resized } from './board-view.pure';
import { newMarkId, type Point, strokesAt, withMark, withoutMarks } from './canvasAnnotations.pure';
import type { Board } from './use-board';
import type { BoardView } from './use-board-view';

/** Less than this is a press, not a pull. */
const STILL = 3;
/** Points of ink lie this far apart on the screen. */
const INK_STEP = 2;
const RUBBER = 10;

interface Gesture {
  start: Point;
  moved: boolean;
  onMove: (event: PointerEvent, by: Point) => void;
  /** `by` is null when nothing was pulled. */
  onEnd?: (event: PointerEvent, by: Point | null) => void;
}

interface Options {
  board: Pick<Board, 'place' | 'mark'>;
  pages: readonly DesignPage[];
  marks: CanvasAnnotations;
  view: BoardView;
  mode: CanvasMode;
  held: boolean;
  color: string;
  erasing: boolean;
  onPick: (id: string | null) => void;
  onEditNote: (id: string) => void;
}

/** What a pointer does on the board. What is being pulled is shown at once and stored when it is let go. */
export function useGestures(options: Options) {
  const latest = useRef(options);
  latest.current = options;
  const gesture = useRef<Gesture | null>(null);
  const [moving, setMoving] = useState<{ id: string; place: BoardPlace } | null>(null);
  const [movingNote, setMovingNote] = useState<CanvasNote | null>(null);
  const [stroke, setStroke] = useState<InkStroke | null>(null);
  const [wire, setWire] = useState<{ from: string; to: Point } | null>(null);
  const [armed, setArmed] = useState<string | null>(null);
  const [target, setTarget] = useState<string | null>(null);

  /** The element that was pressed hears of the pointer until it is let go, over pages too. */
  const begin = useCallback((event: PointerEvent, next: Omit<Gesture, 'start' | 'moved'>) => {
    event.currentTarget.setPointerCapture(event.pointerId);
    gesture.current = { start: { x: event.clientX, y: event.clientY }, moved: false, ...next };
  }, []);

  const connect = useCallback((from: string, to: string) => {
    const { marks, board } = latest.current;
    setArmed(null);
    if (from === to || marks.links.some((link) => link.from === from && link.to === to)) return;
    if (marks.links.length >= MAX_LINKS) return void toast(`The board holds ${MAX_LINKS} arrows at most.`);
    board.mark(withMark('links', { id: newMarkId('link'), from, to }));
  }, []);

  const addNote = useCallback((at: Point) => {
    const { marks, board, onEditNote } = latest.current;
    if (marks.notes.length >= MAX_NOTES) return void toast(`The board holds ${MAX_NOTES} notes at most.`);
    const id = newMarkId('note');
    const note = { id, x: Math.round(at.x), y: Math.round(at.y), ...NOTE_SIZE, text: '' };
    board.mark(withMark('notes', note));
    onEditNote(id);
  }, []);

  const starts = useMemo(() => {
    const onBoard = ({ x, y }: Point): Point => {
      const { zoom } = latest.current.view.current();
      return { x: x / zoom, y: y / zoom };
    };

    const startPan = (event: PointerEvent) => {
      const { view, onPick, held, mode } = latest.current;
      const from = view.current();
      begin(event, {
        onMove: (_, { x, y }) => view.set({ x: from.x + x, y: from.y + y, zoom: from.zoom }),
        onEnd: (_, by) => by === null && !held && mode === 'pan' && onPick(null),
      });
    };

    const startPlacing = (event: PointerEvent, page: DesignPage, next: (by: Point) => BoardPlace) => {
      latest.current.onPick(page.id);
      let place: BoardPlace = page;
      begin(event, {
        onMove: (_, by) => {
          place = next(onBoard(by));
          setMoving({ id: page.id, place });
        },
        onEnd: (_, by) => {
          const { x, y, width, height } = place;
          if (by) latest.current.board.place(page.id, { x, y, width, height });
          setMoving(null);
        },
      });
    };

    const startInk = (event: PointerEvent) => {
      const { view, color, marks, board } = latest.current;
      if (marks.ink.length >= MAX_INK) {
        return void toast(`The board holds ${MAX_INK} marks at most. Rub some out first.`);
      }
      const first = view.pointOf(event);
      const drawn: InkStroke = { id: newMarkId('ink'), color, points: [first.x, first.y] };
      begin(event, {
        onMove: ({ nativeEvent }) => {
          const apart = INK_STEP / view.current().zoom;
          for (const each of nativeEvent.getCoalescedEvents?.() ?? [nativeEvent]) {
            const { x, y } = view.pointOf(each);
            const [lastX, lastY] = drawn.points.slice(-2) as [number, number];
            const isFull = drawn.points.length >= MAX_POINTS * 2;
            if (!isFull && Math.hypot(x - lastX, y - lastY) >= apart) drawn.points.push(x, y);
          }
          setStroke({ ...drawn, points: [...drawn.points] });
        },
        onEnd: () => {
          setStroke(null);
          if (drawn.points.length >= 4) board.mark(withMark('ink', drawn));
        },
      });
    };

    const startRubbing = (event: PointerEvent) => {
      const rub = (at: { clientX: number; clientY: number }) => {
        const { marks, view, board } = latest.current;
        const touched = strokesAt(marks.ink, view.pointOf(at), RUBBER / view.current().zoom);
        if (touched.length > 0)
          board.mark(
            withoutMarks(
              'ink',
              touched.map(({ id }) => id),
            ),
          );
      };
      rub(event);
      begin(event, { onMove: rub });
    };

    return {
      /** A press that nothing on the board has taken. */
      startOnBoard(event: PointerEvent) {
        const { mode, held, erasing, view } = latest.current;
        if (gesture.current) return;
        if (event.button === 1 || (event.button === 0 && held)) startPan(event);
        else if (event.button !== 0) return;
        else if (mode === 'draw') (erasing ? startRubbing : startInk)(event);
        else if (mode === 'note') {
          // Else the press would take the focus from the note again.
          event.preventDefault();
          addNote(view.pointOf(event));
        } else startPan(event);
      },
      startMove: (event: PointerEvent, page: DesignPage) =>
        startPlacing(event, page, ({ x, y }) => ({
          ...page,
          x: Math.round(page.x + x),
          y: Math.round(page.y + y),
        })),
      startResize: (event: PointerEvent, page: DesignPage, handle: HandleId) =>
        startPlacing(event, page, ({ x, y }) => ({ ...page, ...resized(page, handle, x, y) })),
      startWire(event: PointerEvent, { id }: DesignPage) {
        begin(event, {
          onMove: (at) => {
            const to = latest.current.view.pointOf(at);
            setWire({ from: id, to });
            const under = pageAt(latest.current.pages, to.x, to.y)?.id;
            setTarget(under && under !== id ? under : null);
          },
          onEnd: (at, by) => {
            const { x, y } = latest.current.view.pointOf(at);
            const under = by && pageAt(latest.current.pages, x, y);
            setWire(null);
            setTarget(null);
            if (under) connect(id, under.id);
            else if (!by) starts.wireFrom(id);
          },
        });
      },
      /** Without pulling: one page is pressed, then the other. */
      wireFrom(id: string) {
        setArmed((first) => {
          if (first && first !== id) queueMicrotask(() => connect(first, id));
          return first ? null : id;
        });
      },
      startMoveNote(event: PointerEvent, note: CanvasNote) {
        let at = note;
        begin(event, {
          onMove: (_, by) => {
            const { x, y } = onBoard(by);
            at = { ...note, x: Math.round(note.x + x), y: Math.round(note.y + y) };
            setMovingNote(at);
          },
          onEnd: (_, by) => {
            if (by) latest.current.board.mark(withMark('notes', at));
            setMovingNote(null);
          },
        });
      },
      cancelWire: () => setArmed(null),
    };
  }, [begin, connect, addNote]);

  const handlers = useMemo(() => {
    const pulled = ({ start }: Gesture, { clientX, clientY }: PointerEvent): Point => ({
      x: clientX - start.x,
      y: clientY - start.y,
    });
    const end = (event: PointerEvent) => {
      const { current } = gesture;
      gesture.current = null;
      current?.onEnd?.(event, current.moved ? pulled(current, event) : null);
    };
    return {
      onPointerDown: starts.startOnBoard,
      onPointerMove(event: PointerEvent) {
        const { current } = gesture;
        if (!current) return;
        const by = pulled(current, event);
        current.moved ||= Math.hypot(by.x, by.y) > STILL;
        if (current.moved) current.onMove(event, by);
      },
      onPointerUp: end,
      onPointerCancel: end,
    };
  }, [starts]);

  return { ...starts, handlers, addNote, moving, movingNote, stroke, wire, armed, target };
}
