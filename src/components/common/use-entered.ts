import { create } from 'zustand';

const useAll = create<Readonly<Record<string, unknown>>>(() => ({}));

/**
 * Like `useState`, for what somebody entered and hasn't sent or saved yet: it is still there after a look at another page,
 * as long as the window is open. The key says what it was entered for.
 */
export function useEntered<T>(key: string, initial: T): [T, (next: T | ((known: T) => T)) => void] {
  const of = (all: Readonly<Record<string, unknown>>) => (Object.hasOwn(all, key) ? all[key] : initial) as T;
  const set = (next: T | ((known: T) => T)) =>
    useAll.setState((all) => ({ [key]: next instanceof Function ? next(of(all)) : next }));
  return [useAll(of), set];
}
