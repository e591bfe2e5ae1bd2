'use client';

import { useCallback, useEffect, useRef } from 'react';

/** Whether what asks is still on screen: how something ended that was begun there is told in a notice, once it isn't. */
export function useIsHere(): () => boolean {
  const isHere = useRef(true);
  useEffect(() => {
    isHere.current = true;
    return () => {
      isHere.current = false;
    };
  }, []);
  return useCallback(() => isHere.current, []);
}
