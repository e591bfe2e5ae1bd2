'use client';

import type { PointerEvent } from 'react';
import { cn, followDrag, splitterProps } from '@/src/components/kit';

/** The line between two areas, to be dragged or moved by arrows. `onDrag` hears how far it has gone since the drag began. */
export function PanelSplitter({
  direction,
  label,
  size,
  onDragStart,
  onDrag,
}: {
  /** "col" stands between columns, "row" between rows. */
  direction: 'col' | 'row';
  /** What changes with it, and how large that is. */
  label: string;
  size: number;
  onDragStart: () => void;
  onDrag: (moved: number) => void;
}) {
  const place = (event: { clientX: number; clientY: number }) =>
    direction === 'col' ? event.clientX : event.clientY;
  const begin = (event: PointerEvent<HTMLDivElement>) => {
    onDragStart();
    const from = place(event);
    followDrag(event, direction, (moved) => onDrag(place(moved) - from));
  };
  const move = (by: number) => {
    onDragStart();
    onDrag(by);
  };
  return (
    <div
      {...splitterProps(direction, label, size, move)}
      onPointerDown={begin}
      className={cn(
        'relative z-10 shrink-0 outline-none transition-colors hover:bg-primary/50 focus-visible:bg-primary active:bg-primary/50',
        direction === 'col'
          ? '-mx-px w-[3px] cursor-col-resize bg-[linear-gradient(to_right,transparent_1px,var(--bm-separator)_1px,var(--bm-separator)_2px,transparent_2px)]'
          : '-my-px h-[3px] cursor-row-resize bg-[linear-gradient(to_bottom,transparent_1px,var(--bm-separator)_1px,var(--bm-separator)_2px,transparent_2px)]',
      )}
    />
  );
}
