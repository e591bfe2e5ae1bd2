'use client';

import { useEffect, useRef } from 'react';

/** Reads again each time a count of changes has gone up. */
export function useReloadOn(changes: number, reload: () => void): void {
  const seen = useRef(changes);
  useEffect(() => {
    if (seen.current === changes) return;
    seen.current = changes;
    reload();
  }, [changes, reload]);
}
