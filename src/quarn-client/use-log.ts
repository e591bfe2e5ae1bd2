'use client';

import { useCallback } from 'react';
import { changeKept, keptData, type SharedReadOptions, useReload, useSharedRead } from './shared-read';

/** A talk, which is read from its end and then only added to. */
export interface Log<T> {
  open(): Promise<T>;
  /** What has come since; `isMore`: that was not all of it. */
  news(known: T): Promise<{ add: (known: T) => T; isMore?: boolean }>;
  /** Older records, if there are any. */
  earlier(known: T): Promise<((known: T) => T) | undefined>;
}

async function readOn<T extends object>(key: string, log: Log<T>): Promise<T> {
  const kept = keptData<T>(key);
  if (!kept) return log.open();
  for (let known = kept; ; ) {
    const { add, isMore } = await log.news(known);
    // Older records may have been read meanwhile.
    known = add(keptData<T>(key) ?? known);
    if (!isMore) return known;
    changeKept<T>(key, () => known);
  }
}

/** A log that this window shows, `key` being the address of its messages. Null: none is open. */
export function useLog<T extends object>(
  key: string | null,
  log: Log<T> | null,
  options: Pick<SharedReadOptions<T>, 'about' | 'refreshMs'>,
) {
  const read = useSharedRead<T>(key, () => readOn(key!, log!), { ...options, isGrown: true });
  /** Answers whether there were older records. */
  const loadEarlier = useCallback(async () => {
    const known = key && keptData<T>(key);
    const add = known && (await log?.earlier(known));
    if (add) changeKept<T>(key, add);
    return Boolean(add);
  }, [key, log]);
  const loadUntil = useCallback(
    async (isEnough: (known: T) => boolean) => {
      const isThere = () => {
        const known = key && keptData<T>(key);
        return !known || isEnough(known);
      };
      while (!isThere() && (await loadEarlier()));
    },
    [key, loadEarlier],
  );
  return { ...read, reload: useReload(key), loadUntil, loadEarlier };
}

/** Both lists as one in order. Rows that say the same as before stay the objects they were. */
export function merge<T extends { id: string }>(
  known: readonly T[],
  read: readonly T[],
  order: (a: T, b: T) => number,
): readonly T[] {
  const places = new Map(known.map((row, index) => [row.id, index]));
  let merged: T[] | null = null;
  let ordered = true;
  for (const row of read) {
    const place = places.get(row.id);
    const held = place === undefined ? undefined : known[place];
    if (held && JSON.stringify(held) === JSON.stringify(row)) continue;
    merged ??= [...known];
    if (place !== undefined) merged[place] = row;
    else {
      const last = merged.at(-1);
      ordered &&= !last || order(last, row) <= 0;
      merged.push(row);
    }
  }
  if (!merged) return known;
  return ordered ? merged : merged.sort(order);
}
