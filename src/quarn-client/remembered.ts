import { useCallback, useLayoutEffect, useState } from 'react';
import { readAs, type Schema } from '@/common/records/schema';

/**
 * What this browser remembers from one visit to the next, as texts under keys. Its storage can be missing, as on the page
 * server, closed to the page or full: then everything has its default, and a change holds for as long as the page does.
 */

/** What the session's storage holds belongs to one window, and goes with it. */
type Place = 'localStorage' | 'sessionStorage';

/** Reads what was stored. Of null, which stands for nothing, it makes the default. */
type Reader<T> = (stored: string | null) => T;

export function recall<T>(key: string, read: Reader<T>, place: Place = 'localStorage'): T {
  try {
    return read(globalThis[place].getItem(key));
  } catch {
    return read(null);
  }
}

/**
 * A text is stored as it stands, anything else as JSON. Null takes away what was there. False when there was no room for it:
 * then it holds for as long as the page does.
 */
export function keepInBrowser(key: string, value: unknown, place: Place = 'localStorage'): boolean {
  try {
    if (value === null) globalThis[place].removeItem(key);
    else globalThis[place].setItem(key, typeof value === 'string' ? value : JSON.stringify(value));
    return true;
  } catch {
    return false;
  }
}

/** The keys that begin so. */
export function rememberedKeys(beginning: string): string[] {
  try {
    return Object.keys(localStorage).filter((key) => key.startsWith(beginning));
  } catch {
    return [];
  }
}

export const rememberedText: Reader<string> = (stored) => stored ?? '';

export const yesOrNo: Reader<boolean> = (stored) => stored === 'true';

/** For what was stored as JSON. The schema's own default is that of the setting. */
export const jsonOf =
  <T>(schema: Schema<T> & { readonly fallback: unknown }): Reader<T> =>
  (stored) =>
    readAs(schema, JSON.parse(stored ?? 'null')) as T;

/**
 * A setting of a page, and how to change it. The page server knows none: what it draws, and what shows until the page runs,
 * is `meanwhile`.
 */
export function useRemembered<T>(key: string, read: Reader<T>, meanwhile = read(null)) {
  const [value, show] = useState(meanwhile);
  useLayoutEffect(() => show(recall(key, read)), [key, read]);
  const change = useCallback(
    (next: T) => {
      show(next);
      keepInBrowser(key, next);
    },
    [key],
  );
  return [value, change] as const;
}
