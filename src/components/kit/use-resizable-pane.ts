'use client';

import { type PointerEvent, type RefObject, useCallback, useLayoutEffect, useRef, useState } from 'react';
import { keepInBrowser, recall } from '@/src/quarn-client/remembered';
import { followDrag } from './splitter';

/**
 * Both minimums fit from 800 pixels on; a narrower container is split by `largestPane` instead.
 */
const MIN_PANE = 320;
const MIN_REST = 480;

/** The widest a pane may get: what lies beside it stays usable. */
export function largestPane(container: number): number {
  if (!Number.isFinite(container) || container <= 0) return MIN_PANE;
  const beside = container - MIN_REST;
  // A container of 1200 leaves 720 for the pane. One of 700 would leave only 220, so the pane may
  // take half, 350. The 1 keeps a tiny container from giving 0.
  return beside >= MIN_PANE ? beside : Math.max(1, Math.floor(container / 2));
}

export function clampPane(width: number, container: number): number {
  const largest = largestPane(container);
  // In a container of 500 the largest pane is 250, below the usual minimum; the lower bound has to
  // give way, or the two limits would cross.
  const smallest = Math.min(MIN_PANE, largest);
  const wanted = Number.isFinite(width) ? Math.round(width) : smallest;
  return Math.min(largest, Math.max(smallest, wanted));
}

function toRatio(width: number, container: number): number {
  // Without a measured container there is nothing to divide by.
  if (!Number.isFinite(container) || container <= 0) return 0;
  return Math.min(1, Math.max(0, width / container));
}

/** The stored ratio; an older record in pixels is turned into one. */
export function storedRatio(text: string | null, container: number): number | null {
  const value = Number(text);
  // Number turns null and an empty text into 0, and other words into NaN; all of these count as
  // nothing stored.
  if (!text || !Number.isFinite(value) || value <= 0) return null;
  // Up to 1 it is a ratio. A record of 450 is pixels: in a container of 1200 it becomes 0.375.
  return value <= 1 ? value : toRatio(clampPane(value, container), container);
}

/** Width of a pane at the right edge of a container, dragged by a handle on the pane's left edge. */
export function useResizablePane(
  storageKey: string,
  {
    initialRatio = 0.36,
    containerRef: given,
  }: { initialRatio?: number; containerRef?: RefObject<HTMLDivElement | null> } = {},
) {
  const own = useRef<HTMLDivElement | null>(null);
  const containerRef = given ?? own;
  const [container, setContainer] = useState(0);
  const [ratio, setRatio] = useState(initialRatio);
  // Holds the newest ratio for handlers, which would otherwise read the one from their own render.
  const ratioNow = useRef(ratio);
  const restored = useRef(false);

  const changeRatio = useCallback((next: number) => {
    ratioNow.current = next;
    setRatio(next);
  }, []);

  // Before it is painted, so that it doesn't move as soon as it shows.
  useLayoutEffect(() => {
    const element = containerRef.current;
    if (!element) return;
    const measure = () => {
      const width = element.getBoundingClientRect().width;
      setContainer(width);
      // A container without width can't restore yet, as old pixel records need it; the observer
      // measures again. Once restored, later resizes leave the ratio alone.
      if (width <= 0 || restored.current) return;
      restored.current = true;
      const stored = recall(storageKey, (text) => storedRatio(text, width));
      if (stored !== null) changeRatio(stored);
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [containerRef, storageKey, changeRatio]);

  const keep = () => keepInBrowser(storageKey, ratioNow.current);
  const onPointerDown = (event: PointerEvent<HTMLElement>) => {
    const startX = event.clientX;
    const width = containerRef.current?.getBoundingClientRect().width || container || 1200;
    const startWidth = clampPane(ratioNow.current * width, width);
    // The pane lies at the right, so moving left widens it: from 432 in 1200, 68 pixels to the
    // left give 500. Each step counts from the start of the drag, so that rounding doesn't add up.
    const move = ({ clientX }: { clientX: number }) =>
      changeRatio(toRatio(clampPane(startWidth - (clientX - startX), width), width));
    followDrag(event, 'col', move, keep);
  };

  // A positive `by` widens the pane; the result is stored at once.
  const resizeBy = (by: number) => {
    const width = container || 1200;
    changeRatio(toRatio(clampPane(ratioNow.current * width + by, width), width));
    keep();
  };

  // Until the first measurement 1200 is assumed, so the default ratio of 0.36 gives 432.
  const shown = container > 0 ? container : 1200;
  return { width: clampPane(ratio * shown, shown), onPointerDown, resizeBy, containerRef };
}
