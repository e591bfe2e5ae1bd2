'use client';

import { createContext, type ReactNode, useCallback, useContext, useState } from 'react';

const Kept = createContext<Map<string, unknown> | null>(null);

/** Rows of a long list leave the page while they are out of view. What was open in them is still open when they return. */
export function KeepsState({ children }: { children: ReactNode }) {
  const [kept] = useState(() => new Map<string, unknown>());
  return <Kept value={kept}>{children}</Kept>;
}

/** Like `useState`, for a state that outlives its row. */
export function useKeptState<T>(key: string | undefined, initial: T): [T, (value: T) => void] {
  const kept = useContext(Kept);
  const [state, setState] = useState<T>(() => {
    if (!kept || key === undefined) return initial;
    if (!kept.has(key)) kept.set(key, initial);
    return kept.get(key) as T;
  });
  const set = useCallback(
    (value: T) => {
      if (key !== undefined) kept?.set(key, value);
      setState(value);
    },
    [kept, key],
  );
  return [state, set];
}
