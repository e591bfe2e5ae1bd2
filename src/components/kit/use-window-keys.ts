'use client';

import { useEffect, useEffectEvent } from 'react';

/** Hears the keys that are pressed anywhere in the window. `isFirst`: before whatever has the focus. */
export function useWindowKeys(onKey: (event: KeyboardEvent) => void, isFirst = false): void {
  const hear = useEffectEvent(onKey);
  useEffect(() => {
    const listener = (event: KeyboardEvent) => hear(event);
    window.addEventListener('keydown', listener, isFirst);
    return () => window.removeEventListener('keydown', listener, isFirst);
  }, [isFirst]);
}
