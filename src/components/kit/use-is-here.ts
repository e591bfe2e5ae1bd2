'use client';

import { useCallback, useLayoutEffect, useRef } from 'react';

/** Whether what asks is still on screen: how something ended that was begun there is told in a notice, once it isn't. */
export function useIsHere(): () => boolean {
  const isHere = useRef(true);
  useLayoutEffect(() => {
    isHere.current = true;
    return () => {
      isHere.current = false;
    };
  }, []);
  return useCallback(() => isHere.current, []);
}
