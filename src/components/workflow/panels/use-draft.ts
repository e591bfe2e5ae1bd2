import { useState } from 'react';

/**
 * What a person types, where it isn't stored as it is typed: half a number, half a name, JSON with its blanks. The typed
 * form stands until the stored one changes by another hand.
 */
export function useDraft<D, S>(
  stored: S,
  read: (stored: S) => D,
  write: (draft: D) => S,
  onChange: (stored: S) => void,
): [draft: D, change: (draft: D) => void] {
  const [typed, setTyped] = useState(() => ({ draft: read(stored), as: stored }));
  const draft = JSON.stringify(typed.as) === JSON.stringify(stored) ? typed.draft : read(stored);
  return [
    draft,
    (next) => {
      const as = write(next);
      setTyped({ draft: next, as });
      onChange(as);
    },
  ];
}
