import { useState } from 'react';

/** Follows the stored value, and stands apart from it only while it is changed. */
export function useHeld<T extends string | number>(stored: T): [shown: T, hold: (value: T) => void] {
  const [held, setHeld] = useState({ value: stored, of: stored });
  // What is stored may come back to what it was, by somebody else's hand.
  if (held.of !== stored) setHeld({ value: stored, of: stored });
  return [held.of === stored ? held.value : stored, (value) => setHeld({ value, of: stored })];
}
