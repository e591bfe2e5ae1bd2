import { isRecord } from '@/common/daemon/json.pure';

/** What the schemas of `common/records` take when nothing is forgiven. They themselves read a wrong value as a default. */

/** What a schema consists of, as far as it matters here. */
export interface Part {
  type: string;
  fallback?: unknown;
  wrapped?: Part;
  pipe?: Part[];
  /** Of a record. */
  entries?: Record<string, Part>;
  /** Of a list. */
  item?: Part;
  /** Of a choice. */
  options?: unknown[];
}

/** The fields of a record. */
export const entriesOf = ({ entries, wrapped, pipe = [] }: Part): Part['entries'] =>
  entries ?? [...pipe, ...(wrapped ? [wrapped] : [])].map(entriesOf).find(Boolean);

/** What is read where there is no value. */
export function defaultOf({ fallback, wrapped }: Part): unknown {
  if (typeof fallback === 'function') return fallback();
  return fallback ?? (wrapped ? defaultOf(wrapped) : null);
}

interface Kind {
  /** As a refusal calls it. */
  name: string;
  /** The value as it is kept: null for an emptied one, undefined for one that is no such thing. */
  read: (value: unknown) => unknown;
}

const plain = (name: string, fits: (value: unknown) => boolean): Kind => ({
  name,
  read: (value) => (fits(value) ? value : undefined),
});
const isText = (value: unknown): value is string => typeof value === 'string';

/** Editors send what was typed: an emptied number or date arrives as an empty text. */
const typed = (name: string, read: (value: unknown) => unknown): Kind => ({
  name,
  read: (value) => (value === '' ? null : read(value)),
});

/** It begins with the year, or names the month: "Sat 02.05.2027" is in May to some and in February to others. */
const isDateText = (value: unknown): value is string =>
  isText(value) && /^\d{4}|^(?!\D*\d\d?[./-]\d).*[a-z]{3}/i.test(value.trim());

const KINDS: Record<string, Kind> = {
  string: plain('text', isText),
  boolean: plain('true or false', (value) => typeof value === 'boolean'),
  custom: plain('an object', isRecord),
  unknown: plain('a value', () => true),
  number: typed('a number', (value) => {
    const found = isText(value) && value.trim() ? Number(value) : value;
    return Number.isFinite(found) ? found : undefined;
  }),
  date: typed('a date, such as 2027-05-02', (value) => {
    const moment = new Date(isDateText(value) || typeof value === 'number' ? value : Number.NaN);
    return Number.isNaN(moment.getTime()) ? undefined : moment.toISOString();
  }),
};

export const choice = (words: readonly unknown[]) =>
  plain(`one of ${words.join(', ')}`, (value) => words.includes(value));

export function kindOf({ type, wrapped, pipe, item, options }: Part): Kind {
  if (type === 'picklist' && options) return choice(options);
  if (item?.type === 'string')
    return plain('a list of texts', (value) => Array.isArray(value) && value.every(isText));
  if (item) return plain('a list', Array.isArray);
  const inner = wrapped ?? pipe?.[0] ?? (options?.[0] as Part | undefined);
  return inner ? kindOf(inner) : KINDS[type]!;
}
