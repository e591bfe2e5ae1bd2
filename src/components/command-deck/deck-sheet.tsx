'use client';

import { type ReactNode, type RefObject, useEffect, useRef } from 'react';
import { FloatingCard } from '@/src/components/desktop-window/floating-card';

/** The margin that the card's shadow falls on, above and below. */
const MARGINS = 24;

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
  const handlers = useRef({ onHeight, onEscape });
  handlers.current = { onHeight, onEscape };

  useEffect(() => {
    const [scroller, inner] = [list.current, content.current];
    const card = scroller?.parentElement;
    if (!scroller || !inner || !card) return;
    const report = () => {
      const around = card.offsetHeight - scroller.clientHeight;
      handlers.current.onHeight(around + inner.offsetHeight + MARGINS);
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
      if (event.key === 'Escape' && !event.defaultPrevented) handlers.current.onEscape();
    };
    window.addEventListener('keydown', onKey);
    return () => window.removeEventListener('keydown', onKey);
  }, [list]);

  return (
    <FloatingCard fill={fill} className="flex max-h-[calc(100vh-1.5rem)] flex-col">
      {header}
      <section
        ref={list}
        aria-label={label}
        tabIndex={-1}
        className="min-h-0 flex-auto overflow-y-auto outline-none"
      >
        <div ref={content}>{children}</div>
      </section>
    </FloatingCard>
  );
}
