import { isRecord, recordOf } from '@/common/daemon/json.pure';

/**
 * Agents write the data of their cards freely. These readers make of any value one that can be drawn: what is absent
 * or of another kind reads as empty.
 */
type Reader<T> = (value: unknown) => T;
type Shape = Record<string, Reader<unknown>>;
type Read<S extends Shape> = { [K in keyof S]: ReturnType<S[K]> };

export const text: Reader<string> = (value) =>
  typeof value === 'string' ? value : typeof value === 'number' ? String(value) : '';

/** A figure or finding: data of any kind is told as it is. */
export const told: Reader<string> = (value) =>
  typeof value === 'boolean'
    ? String(value)
    : isRecord(value) || Array.isArray(value)
      ? JSON.stringify(value)
      : text(value);

export const flag: Reader<boolean> = (value) => value === true;

export const number: Reader<number | undefined> = (value) =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;

export const anything: Reader<unknown> = (value) => value;

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

export const texts: Reader<string[]> = (value) => listOf(value).map(text);

export const numbers: Reader<(number | undefined)[]> = (value) => listOf(value).map(number);

export const record =
  <S extends Shape>(shape: S): Reader<Read<S>> =>
  (value) => {
    const given = recordOf(value);
    const read = Object.entries(shape).map(([name, reader]) => [
      name,
      reader(Object.hasOwn(given, name) ? given[name] : undefined),
    ]);
    return Object.fromEntries(read) as Read<S>;
  };

/**
 * A list of records, each with its place `at`: ids that agents give can repeat. A bare word is a record that has it in the
 * fields of its `name`.
 */
export const records =
  <S extends Shape>(shape: S, ...name: (keyof S & string)[]): Reader<(Read<S> & { at: string })[]> =>
  (value) =>
    listOf(value).map((entry, index) => {
      const given = isRecord(entry) ? entry : Object.fromEntries(name.map((field) => [field, entry]));
      return { ...record(shape)(given), at: String(index) };
    });

/** For a record that may be missing as a whole. */
export const maybe =
  <T>(read: Reader<T>): Reader<T | undefined> =>
  (value) =>
    value === undefined || value === null ? undefined : read(value);
