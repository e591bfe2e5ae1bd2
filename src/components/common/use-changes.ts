import { useRef, useState } from 'react';
import { isSameJson, withChanges } from '@/common/daemon/json-changes.pure';
import { useEntered, useUnsavedEdits } from './use-entered';

/** What somebody changed of a record that others change, too: as it was when they did, and as they left it. */
export interface Edits<T> {
  before: T;
  mine: T;
}

/** The record as it is now, with the changes laid over it. */
export const withEdits = <T>(now: T, edits: Edits<T> | null): T =>
  edits ? withChanges(now, edits.before, edits.mine) : now;

/** Nothing when it was put back to what is there. */
export const editsOf = <T>(now: T, mine: T): Edits<T> | null =>
  isSameJson(mine, now) ? null : { before: now, mine };

/** The fields that say something else than the record does: all that is sent of it. */
export function changesTo<T extends object>(record: Partial<T>, mine: Partial<T>): Partial<T> {
  const differs = ([key, value]: [string, unknown]) => !isSameJson(value, record[key as keyof T]);
  return Object.fromEntries(Object.entries(mine).filter(differs)) as Partial<T>;
}

/** The same of texts, which are sent without blanks at their ends. Those that were stored with some are no change. */
export function changedTexts<T extends { [Name in keyof T]: string }>(stored: T, mine: T): Partial<T> {
  const sent = (texts: T) =>
    Object.fromEntries(Object.entries<string>(texts).map(([key, text]) => [key, text.trim()])) as T;
  return changesTo(sent(stored), sent(mine));
}

/** A form over a record as it was last read. */
export const useChanges = <T extends object>(record: T) =>
  changesOver(record, useState<Edits<T> | null>(null));

/** The same for a page: what was changed there and not saved is still there after a look at another one. */
export const useKeptChanges = <T extends object>(key: string, record: T) =>
  changesOver(record, useUnsavedEdits<Edits<T> | null>('typed', key, null));

/**
 * The same for a dialog. With a `draft` to keep it as, a new record that was left without an answer is there again as a whole,
 * also when the application is. Of a stored one the dialog keeps the texts alone: a choice that somebody thought better of
 * would be saved with their next change. `clear` is for its end: it takes no change after that.
 */
export function useDialogChanges<T extends object>(draft: string | null, record: T) {
  const here = useState<Edits<T> | null>(null);
  const kept = useEntered<Edits<T> | null>(draft ?? '', null, draft !== null);
  const [edits, setEdits] = draft === null ? here : kept;
  const answered = useRef(false);
  // What still arrives once it was saved or cancelled, such as a picture, would begin the next one.
  const edit: typeof setEdits = (next) => {
    if (!answered.current) setEdits(next);
  };
  const clear = () => {
    answered.current = true;
    setEdits(null);
  };
  return { ...changesOver(record, [edits, edit]), clear: draft === null ? undefined : clear };
}

type Held<T> = [T, (next: (known: T) => T) => void];

function changesOver<T extends object>(record: T, [edits, setEdits]: Held<Edits<T> | null>) {
  const change = (next: (shown: T) => T) =>
    setEdits((known) => editsOf(record, next(withEdits(record, known))));
  return {
    shown: withEdits(record, edits),
    edits,
    change,
    set: (fields: Partial<T>) => change((shown) => ({ ...shown, ...fields })),
    /** Once they are stored. What was changed meanwhile still waits. */
    forget: () => setEdits((latest) => (latest === edits ? null : latest)),
  };
}
