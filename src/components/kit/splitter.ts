import type { KeyboardEvent, PointerEvent } from 'react';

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

/** Follows the pointer from a press on such a line until it lets go. */
export function followDrag(
  event: PointerEvent<HTMLElement>,
  direction: keyof typeof KEYS,
  onMove: (moved: globalThis.PointerEvent) => void,
  onEnd?: () => void,
): void {
  event.preventDefault();
  const { style } = document.body;
  const { userSelect } = style;
  style.userSelect = 'none';
  // It lies over everything: frames of other pages would keep the moves over them to themselves.
  const glass = document.createElement('div');
  glass.style.cssText = `position: fixed; inset: 0; z-index: 100; cursor: ${direction}-resize`;
  document.body.append(glass);
  glass.setPointerCapture(event.pointerId);
  glass.onpointermove = onMove;
  glass.onlostpointercapture = () => {
    glass.remove();
    style.userSelect = userSelect;
    onEnd?.();
  };
}
