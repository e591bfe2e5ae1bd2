import { useState } from 'react';
import { isSameJson } from '@/common/daemon/json-changes.pure';

/** What of the changes says something else than the record does. */
export function changesTo<T extends object>(record: Partial<T>, changes: Partial<T>): Partial<T> {
  const differs = ([key, value]: [string, unknown]) => !isSameJson(value, record[key as keyof T]);
  return Object.fromEntries(Object.entries(changes).filter(differs)) as Partial<T>;
}

/**
 * A form over a record that others change, too: what somebody changes is laid over it as it was last read. Only the
 * `changes` are sent.
 */
export function useChanges<T extends object>(record: T) {
  const [changes, setChanges] = useState<Partial<T>>({});
  return {
    shown: { ...record, ...changes },
    changes,
    change: (more: Partial<T>) => setChanges((known) => changesTo(record, { ...known, ...more })),
  };
}
