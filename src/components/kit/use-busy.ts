'use client';

import { useCallback, useState } from 'react';

/** What work answers that leads away from here: it stays under way until its page or dialog is gone. */
export const LEAVING = Symbol('leaving');

/** Does what a person asks for, and knows while it is under way: `const [saving, save] = useBusy(async () => …)`. */
export function useBusy<A extends unknown[], R>(
  work: (...args: A) => Promise<R>,
): [busy: boolean, run: (...args: A) => Promise<R>] {
  /** Another press may come before the first one shows. */
  const [underWay, setUnderWay] = useState(0);
  const run = async (...args: A): Promise<R> => {
    setUnderWay((count) => count + 1);
    let end: R | undefined;
    try {
      end = await work(...args);
      return end;
    } finally {
      if (end !== LEAVING) setUnderWay((count) => count - 1);
    }
  };
  return [underWay > 0, run];
}

/** Which of several things is under way, such as the rows of a list: `await during(id, call(request))`. */
export function useBusyWith<Key extends string = string>() {
  const [busy, setBusy] = useState<Key | null>(null);
  const during = useCallback(async <R>(key: Key, work: Promise<R>): Promise<R> => {
    setBusy(key);
    try {
      return await work;
    } finally {
      setBusy((now) => (now === key ? null : now));
    }
  }, []);
  return [busy, during] as const;
}
