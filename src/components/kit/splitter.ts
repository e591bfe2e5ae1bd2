import type { KeyboardEvent } from 'react';

const STEP = 24;
const KEYS = {
  col: { ArrowLeft: -STEP, ArrowRight: STEP },
  row: { ArrowUp: -STEP, ArrowDown: STEP },
} as const;

/** What makes the line between two areas a control for the keyboard: arrows move it as a drag does. */
export const splitterProps = (
  direction: keyof typeof KEYS,
  label: string,
  /** Of the area that it is there for, in pixels. */
  size: number,
  onMove: (by: number) => void,
) => ({
  role: 'separator',
  tabIndex: 0,
  'aria-label': label,
  'aria-orientation': direction === 'col' ? ('vertical' as const) : ('horizontal' as const),
  'aria-valuenow': Math.round(size),
  'aria-valuemax': 10_000,
  'aria-valuetext': `${Math.round(size)} pixels`,
  onKeyDown: (event: KeyboardEvent) => {
    const by = (KEYS[direction] as Record<string, number>)[event.key];
    if (by === undefined) return;
    event.preventDefault();
    event.stopPropagation();
    onMove(by);
  },
});
