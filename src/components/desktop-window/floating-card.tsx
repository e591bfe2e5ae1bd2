'use client';

import { type ReactNode, useEffect, useRef, useSyncExternalStore } from 'react';
import { cn } from '@/src/components/kit/cn';
import { isApple } from '@/src/components/kit/shortcut';

/**
 * The content of a frameless window: one card on see-through ground, with its own shadow, because
 * the system's would outline the window's rectangle. `onHeight` tells how tall the window has to be.
 */
export function FloatingCard({
  onHeight,
  fill = false,
  hasMaterial = false,
  title,
  className,
  children,
}: {
  onHeight?: (height: number) => void;
  /** The card takes the window's size in place of its content's. */
  fill?: boolean;
  /** A Mac gives the whole window a ground of frosted glass, which would frame the card: there the window is the card. */
  hasMaterial?: boolean;
  /** What the window is, for those who don't see it, where nothing in it says so. */
  title?: string;
  className?: string;
  children: ReactNode;
}) {
  const ground = useRef<HTMLElement>(null);
  const isOnMac = useSyncExternalStore(neverChanges, isApple, () => false);
  const isWhole = hasMaterial && isOnMac;
  const report = useRef(onHeight);
  report.current = onHeight;

  useEffect(() => {
    const element = ground.current;
    if (!element || !report.current) return;
    // A window that is still hidden draws nothing, and its observer would wait for that.
    report.current(element.offsetHeight);
    const observer = new ResizeObserver(() => report.current?.(element.offsetHeight));
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  return (
    <>
      <style href="floating-card" precedence="high">
        {'html,body{background:transparent;overflow:hidden}'}
      </style>
      <main ref={ground} className={cn('p-3', fill && 'h-screen')}>
        {isWhole ? <div className="-z-10 fixed inset-0 rounded-xl border bg-raised" /> : null}
        {title ? <h1 className="sr-only">{title}</h1> : null}
        <div
          className={cn(
            'overflow-hidden',
            !isWhole && 'rounded-xl border bg-raised shadow-[0_3px_10px_rgb(0_0_0/0.18)]',
            fill && 'h-full',
            className,
          )}
        >
          {children}
        </div>
      </main>
    </>
  );
}

const neverChanges = () => () => {};
