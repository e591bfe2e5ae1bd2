'use client';

import { X } from 'lucide-react';
import { memo, type PointerEvent, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import {
  type CanvasLink,
  type CanvasNote,
  INK_COLORS,
  type InkStroke,
  MAX_TEXT,
} from '@/common/design/annotations.pure';
import { inkPath, linkGeometry, type Point } from '@/common/design/board-lines.pure';
import type { DesignPage } from '@/common/design/design-records';
import { cn } from '@/src/components/kit';
import { useUnsaved } from '@/src/quarn-client/unsaved';

const BLUE = '#0071e3';
/**
 * With --unzoom at 4, unzoomed(2) comes to 8px of board, which a view at a quarter of its size
 * shows as 2px again.
 */
const unzoomed = (pixels: number) => `calc(${pixels}px * var(--unzoom))`;

/** Arrows between pages, and the one that is being drawn. */
export const LinkLayer = memo(function LinkLayer({
  pages,
  links,
  wire,
  interactive,
  onDelete,
}: {
  pages: readonly DesignPage[];
  links: readonly CanvasLink[];
  /**
   * `from` is the id of a page, `to` a bare point on the board. It is null while no arrow is being
   * drawn.
   */
  wire: { from: string; to: Point } | null;
  interactive: boolean;
  onDelete: (id: string) => void;
}) {
  if (links.length === 0 && !wire) return null;
  const pageOf = (id: string) => pages.find((page) => page.id === id);
  // If the page where the arrow began is not in `pages`, this is undefined and the dashed line is
  // left out.
  const source = wire && pageOf(wire.from);
  return (
    <svg
      className="pointer-events-none absolute top-0 left-0 z-20 size-px overflow-visible"
      role="img"
      aria-label="Arrows between pages"
    >
      <defs>
        <marker
          id="bm-arrow"
          viewBox="0 0 10 10"
          refX={9}
          refY={5}
          markerWidth={6}
          markerHeight={6}
          orient="auto-start-reverse"
        >
          <path d="M 0 0 L 10 5 L 0 10 Z" fill={BLUE} />
        </marker>
      </defs>
      {links.map(({ id, from, to, label }) => {
        const [start, end] = [pageOf(from), pageOf(to)];
        // An arrow that lacks a page at either end is skipped here, not deleted, so it shows again
        // once `pages` has both.
        if (!start || !end) return null;
        // One geometry serves the visible line, the wide transparent path that catches the pointer
        // and the label at `mid`, so the three stay together.
        const { path, mid } = linkGeometry(start, end);
        return (
          <g key={id}>
            {interactive ? (
              <path
                d={path}
                fill="none"
                stroke="transparent"
                className="pointer-events-auto cursor-pointer"
                style={{ strokeWidth: unzoomed(16) }}
                onPointerDown={(event) => {
                  // The svg lets the pointer through and this path alone takes it back. Stopping
                  // the press keeps the handlers further up from beginning something of their own
                  // with it.
                  event.stopPropagation();
                  onDelete(id);
                }}
              >
                <title>Remove this connection</title>
              </path>
            ) : null}
            <path
              d={path}
              fill="none"
              stroke={BLUE}
              style={{ strokeWidth: unzoomed(2) }}
              markerEnd="url(#bm-arrow)"
            />
            {label ? (
              <text
                x={mid.x}
                y={mid.y}
                textAnchor="middle"
                dominantBaseline="central"
                fill={BLUE}
                fontWeight={500}
                style={{ fontSize: unzoomed(12) }}
              >
                {label}
              </text>
            ) : null}
          </g>
        );
      })}
      {wire && source ? (
        <path
          d={linkGeometry(source, { ...wire.to, width: 1, height: 1 }).path}
          fill="none"
          stroke={BLUE}
          style={{ strokeWidth: unzoomed(2), strokeDasharray: `${unzoomed(6)} ${unzoomed(5)}` }}
        />
      ) : null}
    </svg>
  );
});

/** What was drawn by hand. */
export const InkLayer = memo(function InkLayer({ ink }: { ink: readonly InkStroke[] }) {
  if (ink.length === 0) return null;
  return (
    <svg
      aria-hidden="true"
      className="pointer-events-none absolute top-0 left-0 z-20 size-px overflow-visible"
    >
      {ink.map(({ id, color, points }) => {
        // Both paths below spread this object. `as const` keeps 'round' a literal type, which the
        // SVG attributes ask for; a plain string would not be accepted.
        const line = {
          d: inkPath(points),
          fill: 'none',
          strokeLinecap: 'round',
          strokeLinejoin: 'round',
        } as const;
        // Under the first ink colour lies a white path 5 wide, and the ink itself is 3 wide, so (5
        // - 3) / 2 = 1 pixel of white shows on either side. The white one has to come first,
        // because SVG paints later elements on top.
        return (
          <g key={id}>
            {color === INK_COLORS[0] ? (
              // Black on a dark board would be seen on pages alone.
              <path
                {...line}
                className="hidden stroke-white dark:block"
                style={{ strokeWidth: unzoomed(5) }}
              />
            ) : null}
            <path {...line} stroke={color} style={{ strokeWidth: unzoomed(3) }} />
          </g>
        );
      })}
    </svg>
  );
});

/**
 * A range beyond the end is cut to the length of the text, so the caret lands behind the last
 * word. As a ref it has to stay one function outside the component: an inline one would run at
 * each render and throw the caret to the end while someone types in the middle.
 */
const goOnWriting = (field: HTMLTextAreaElement | null) => field?.setSelectionRange(MAX_TEXT, MAX_TEXT);

/**
 * Typing changes a draft held here, and `note` stays as it was until `onDone` hands the draft
 * over. Escape, Ctrl or Cmd with Enter, loss of focus and unmounting all end in `finish`, which
 * lets one of them through for each time the field gets the focus.
 */
export const StickyNote = memo(function StickyNote({
  note,
  editing,
  draggable,
  onStartMove,
  onEdit,
  onDone,
  onDelete,
}: {
  note: CanvasNote;
  editing: boolean;
  draggable: boolean;
  onStartMove: (event: PointerEvent, note: CanvasNote) => void;
  onEdit: (id: string) => void;
  onDone: (note: CanvasNote, text: string) => void;
  onDelete: (id: string) => void;
}) {
  const [text, setText] = useState(note.text);
  // A ref and not state, because the blur can follow the key before the next render and has to see
  // the new value at once.
  const isDone = useRef(false);
  /** Leaving by a key also takes the focus away, which would end it a second time. */
  const finish = (written: string) => {
    if (isDone.current) return;
    isDone.current = true;
    // Escape passes the old `note.text`. That leaves the prop unchanged, so the effect below would
    // not run and the closed note would go on showing the abandoned draft.
    setText(written);
    onDone(note, written);
  };
  // useState reads `note.text` at the first render alone, so a later change of the prop has to be
  // copied into the draft.
  useEffect(() => setText(note.text), [note.text]);
  // Whoever goes elsewhere while the note is open, or ends the application, has not said Escape.
  const isTyped = editing && text !== note.text;
  // An effect event sees the draft of the latest render, though the effect that calls it was set
  // up once.
  const keep = useEffectEvent(() => isTyped && finish(text));
  useUnsaved('typed', isTyped, () => finish(text));
  // With no dependencies the cleanup runs when the note is unmounted. A field that is removed
  // while it has the focus can't be relied on to report a blur, so the draft is handed over here.
  useLayoutEffect(() => () => void keep(), []);
  return (
    // biome-ignore lint/a11y/useSemanticElements: it holds buttons of its own
    <div
      role="button"
      tabIndex={editing ? -1 : 0}
      aria-label={`Note: ${note.text.trim() || 'empty'}`}
      className={cn(
        'group/note bm-focus absolute z-20 origin-top-left rounded-sm bg-[#fff5c2] p-3 text-[#3b3416] text-sm shadow-md ring-1 ring-black/5',
        // From far away it is a yellow dot: it comes closer to be read.
        'hover:z-30 hover:scale-(--legible) focus-visible:z-30 focus-visible:scale-(--legible)',
        // Its card can be too small for the words: who comes to read them sees them to the end.
        editing ? 'z-30 scale-(--legible)' : 'hover:h-auto! focus-visible:h-auto!',
        draggable && !editing && 'cursor-grab',
      )}
      style={{
        left: note.x,
        top: note.y,
        width: note.width,
        height: note.height,
        minHeight: note.height,
      }}
      onPointerDown={(event) => {
        event.stopPropagation();
        // While the note is open, dragging has to select text in the field, so no move begins
        // then.
        if (!editing && draggable && event.button === 0) onStartMove(event, note);
      }}
      onDoubleClick={() => onEdit(note.id)}
      onKeyDown={(event) => {
        // Keys pressed on the remove button bubble up to here. Without the check of the target,
        // Enter on that button would open the note for writing.
        if (editing || event.target !== event.currentTarget) return;
        if (event.key === 'Enter') onEdit(note.id);
        else if (event.key === 'Delete' || event.key === 'Backspace') onDelete(note.id);
        else return;
        // Reached by the keys that were used above; the others have returned and go on to the
        // board. Without preventDefault the same Enter could end up as a line break in the field
        // that has just opened.
        event.preventDefault();
        event.stopPropagation();
      }}
    >
      {editing ? (
        <textarea
          // biome-ignore lint/a11y/noAutofocus: one writes at once
          autoFocus
          ref={goOnWriting}
          value={text}
          maxLength={MAX_TEXT}
          placeholder="What needs to change?"
          aria-label="Text of the note"
          onFocus={() => {
            // The component outlives a single round of writing, so the mark left by the last one
            // has to go, or `finish` would ignore this one.
            isDone.current = false;
          }}
          className="size-full resize-none bg-transparent outline-none placeholder:text-[#3b3416]/50"
          onChange={({ target }) => setText(target.value)}
          onBlur={({ target }) => {
            // Whoever only looks something up in another window still writes here.
            if (text.trim() || document.activeElement !== target) finish(text);
          }}
          onKeyDown={(event) => {
            // Letters such as f or z are keys of the board too. This comes before the check for
            // composing, so those keystrokes stay here as well.
            event.stopPropagation();
            // During composition, Enter and Escape belong to the input method, which confirms or
            // drops its suggestion with them.
            if (event.nativeEvent.isComposing) return;
            if (event.key === 'Escape') finish(note.text);
            else if (event.key === 'Enter' && (event.metaKey || event.ctrlKey)) finish(text);
          }}
        />
      ) : (
        <p className={cn('size-full overflow-hidden whitespace-pre-wrap', !text.trim() && 'opacity-50')}>
          {text.trim() ? text : 'Double-click to write'}
        </p>
      )}
      <button
        type="button"
        title="Remove this note"
        aria-label="Remove this note"
        className="bm-focus absolute top-0 right-0 grid size-5 place-items-center rounded-full bg-[#3b3416] text-white opacity-0 focus-visible:opacity-100 group-hover/note:opacity-100"
        style={{ scale: 'min(1, var(--unzoom))', translate: '50% -50%' }}
        onPointerDown={(event) => event.stopPropagation()}
        onClick={() => {
          // Set before the removal, so that the cleanup at unmounting finds the note finished and
          // hands over no text for it.
          isDone.current = true;
          onDelete(note.id);
        }}
      >
        <X aria-hidden="true" className="size-3" />
      </button>
    </div>
  );
});
