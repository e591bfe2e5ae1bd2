import { useLayoutEffect } from 'react';
import { create } from 'zustand';
import type { UnsavedKind } from '@/common/channels/shell';
import { parseJson } from '@/common/daemon/json.pure';
import { whenPersonLeaves } from '@/src/quarn-client/remembered-person';
import { unsavedHolder } from '@/src/quarn-client/unsaved';
import { keepDraft, readDraft } from './drafts';

const useAll = create<Readonly<Record<string, unknown>>>(() => ({}));

type Change<T> = (next: T | ((known: T) => T)) => void;

const isNothing = (value: unknown) =>
  typeof value === 'object' ? Object.keys(value ?? {}).length === 0 : value === '' || value === undefined;

/** Like `useState`, but it is still there after a look at another page, as long as the window is open. */
export function useWindowState<T>(key: string, initial: T): [T, Change<T>] {
  const of = (all: Readonly<Record<string, unknown>>) => (Object.hasOwn(all, key) ? all[key] : initial) as T;
  const set: Change<T> = (next) =>
    useAll.setState((all) => ({ [key]: next instanceof Function ? next(of(all)) : next }));
  return [useAll(of), set];
}

/**
 * For what somebody entered and hasn't sent: it is there again when the application is. Never for a secret.
 * `lasts`: the key names the same thing then.
 */
export function useEntered<T>(key: string, initial: T, lasts = true): [T, Change<T>] {
  const [value, set] = useWindowState(key, initial);
  useLayoutEffect(() => {
    const draft = lasts && !Object.hasOwn(useAll.getState(), key) ? parseJson(readDraft(key)) : undefined;
    if (draft !== undefined) useAll.setState({ [key]: draft });
  }, [key, lasts]);
  const keep: Change<T> = (next) => {
    set(next);
    if (lasts) keepEntry(key);
  };
  return [value, keep];
}

function keepEntry(key: string): void {
  const now = useAll.getState()[key];
  keepDraft(key, isNothing(now) ? '' : JSON.stringify(now));
}

/** Enters something for a page that may not be on screen. */
export function enter<T>(key: string, value: T): void {
  useAll.setState({ [key]: value });
  keepEntry(key);
}

const tellers = new Map<string, ReturnType<typeof unsavedHolder>>();
whenPersonLeaves(() => {
  useAll.setState({}, true);
  for (const tell of tellers.values()) tell(false);
});

/** Of a record that was deleted, by its id: nobody could save them any more, and leaving would still ask about them. */
export function forgetEdits(id: string): void {
  const gone = [...tellers.keys()].filter((key) => key.split(' ').includes(id));
  const stays = ([key]: [string, unknown]) => !gone.includes(key);
  useAll.setState((all) => Object.fromEntries(Object.entries(all).filter(stays)), true);
  for (const key of gone) tellers.get(key)?.(false);
}

/** For changes that wait to be saved and may hold secrets: whoever ends the application is asked about them. */
export function useUnsavedEdits<T>(what: UnsavedKind, key: string, initial: T): [T, Change<T>] {
  const [value, set] = useWindowState(key, initial);
  const hold: Change<T> = (next) => {
    set(next);
    const tell = tellers.get(key) ?? unsavedHolder(what);
    tellers.set(key, tell);
    tell(!isNothing(useAll.getState()[key]));
  };
  return [value, hold];
}
