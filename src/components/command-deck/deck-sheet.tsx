'use client';

import { type ReactNode, type RefObject, useEffect, useEffectEvent, useRef } from 'react';
import { FloatingCard } from '@/src/components/desktop-window/floating-card';

/** The margin that the card's shadow falls on, above and below. */
const MARGINS = 24;
/** A window that changed its size with every view would be restless. */
const LEAST_HEIGHT = 560;

/**
 * The panel's card. It is as tall as what it holds while the screen has room, then it scrolls inside; a window that
 * fills a column of the screen is filled whole.
 */
export function DeckSheet({
  label,
  fill,
  header,
  list,
  onHeight,
  onEscape,
  children,
}: {
  label: string;
  fill: boolean;
  header: ReactNode;
  /** What scrolls. */
  list: RefObject<HTMLElement | null>;
  /** How tall the window has to be to show everything. */
  onHeight: (height: number) => void;
  onEscape: () => void;
  children: ReactNode;
}) {
  const content = useRef<HTMLDivElement>(null);
  const tellHeight = useEffectEvent(onHeight);
  const leave = useEffectEvent(onEscape);

  useEffect(() => {
    const [scroller, inner] = [list.current, content.current];
    const card = scroller?.parentElement;
    if (!scroller || !inner || !card) return;
    const report = () => {
      const around = card.offsetHeight - scroller.clientHeight;
      tellHeight(Math.max(LEAST_HEIGHT, around + inner.offsetHeight + MARGINS));
    };
    report();
    const observer = new ResizeObserver(report);
    observer.observe(inner);
    return () => observer.disconnect();
  }, [list]);

  useEffect(() => {
    list.current?.focus({ preventScroll: true });
    const onKey = (event: KeyboardEvent) => {
      // An open menu or field has taken the key for itself.
      if (event.key === 'Escape' && !event.defaultPrevented && !event.isComposing) leave();
    };
    window.addEventListener('keydown', onKey);
    return () => window.removeEventListener('keydown', onKey);
  }, [list]);

  return (
    <FloatingCard
      fill={fill}
      hasMaterial
      className="flex max-h-[calc(100vh-1.5rem)] min-h-[min(33.5rem,calc(100vh-1.5rem))] flex-col"
    >
      {header}
      <section
        ref={list}
        aria-label={label}
        tabIndex={-1}
        className="@container flex min-h-0 flex-auto flex-col overflow-y-auto outline-none"
      >
        <div ref={content} className="flex flex-[1_0_auto] flex-col">
          {children}
        </div>
      </section>
    </FloatingCard>
  );
}
