'use client';

import { type ReactNode, useState } from 'react';

const STEP = 30;

/** As much of a long list as somebody has scrolled to, and what stands at its end to notice that. */
export function useScrolledTo<T>(rows: readonly T[], step = STEP): [shown: readonly T[], end: ReactNode] {
  const [count, setCount] = useState(step);
  if (rows.length <= count) return [rows, null];
  const watch = (end: HTMLElement | null) => {
    if (!end) return;
    const grow = ([entry]: IntersectionObserverEntry[]) => entry?.isIntersecting && setCount(count + step);
    const observer = new IntersectionObserver(grow, { rootMargin: '800px' });
    observer.observe(end);
    return () => observer.disconnect();
  };
  return [rows.slice(0, count), <div key={count} ref={watch} className="h-px" />];
}
