'use client';

import { useEffect, useState } from 'react';

const MINUTE = 60_000;

/** The time, once a second unless named, while something on screen counts it; once a minute for what tells how long it is over. */
export function useTick(running: boolean, everyMs = 1000): number {
  const [now, setNow] = useState(() => Date.now());
  const pause = running ? everyMs : MINUTE;
  useEffect(() => {
    setNow(Date.now());
    const timer = setInterval(() => {
      if (document.visibilityState === 'visible') setNow(Date.now());
    }, pause);
    return () => clearInterval(timer);
  }, [pause]);
  return now;
}
