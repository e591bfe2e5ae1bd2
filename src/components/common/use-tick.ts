'use client';

import { useEffect, useState } from 'react';

/** The time, once a second unless named, while something on screen counts it. */
export function useTick(running: boolean, everyMs = 1000): number {
  const [now, setNow] = useState(() => Date.now());
  useEffect(() => {
    if (!running) return;
    setNow(Date.now());
    const timer = setInterval(() => {
      if (document.visibilityState === 'visible') setNow(Date.now());
    }, everyMs);
    return () => clearInterval(timer);
  }, [running, everyMs]);
  return now;
}
