'use client';

import { useCallback, useEffect, useState } from 'react';

const STORAGE = 'brimlet:studio-mode';

/** Whether the studio shows what only some people need. The browser remembers it. */
export function useAdvanced(): [boolean, (isAdvanced: boolean) => void] {
  const [isAdvanced, setAdvanced] = useState(false);
  useEffect(() => {
    try {
      setAdvanced(localStorage.getItem(STORAGE) === 'advanced');
    } catch {
      // It begins simple.
    }
  }, []);
  const change = useCallback((next: boolean) => {
    setAdvanced(next);
    try {
      localStorage.setItem(STORAGE, next ? 'advanced' : 'simple');
    } catch {
      // The next visit begins simple.
    }
  }, []);
  return [isAdvanced, change];
}
