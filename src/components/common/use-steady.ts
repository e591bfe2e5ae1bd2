'use client';

import { useRef, useState } from 'react';

/**
 * Functions that stay the same for as long as they are used, and always do what they do as of the last drawing. So whoever
 * gets them isn't drawn anew for their sake.
 */
export function useSteady<T extends Record<string, (...args: never[]) => unknown>>(functions: T): T {
  const latest = useRef(functions);
  latest.current = functions;
  const [steady] = useState(() => {
    const names = Object.keys(functions);
    return Object.fromEntries(names.map((name) => [name, (...args) => latest.current[name]!(...args)])) as T;
  });
  return steady;
}
