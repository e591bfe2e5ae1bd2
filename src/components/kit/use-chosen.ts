import { useState } from 'react';

/**
 * One of a list that others change too: the chosen one, or else the first. What is shown stays when another one comes before
 * it, and until a chosen one that was just made is in the list.
 */
export function useChosen<T>(all: readonly T[], idOf: (one: T) => string) {
  const [chosen, choose] = useState<string | null>(null);
  const [last, setLast] = useState<string | null>(null);
  const withId = (id: string | null) => all.find((one) => idOf(one) === id);
  const shown = withId(chosen) ?? withId(last) ?? all[0];
  const id = shown === undefined ? last : idOf(shown);
  if (id !== last) setLast(id);
  return [shown, choose] as const;
}
