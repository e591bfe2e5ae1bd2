import { isRecord, recordOf } from '@/common/daemon/json.pure';

/**
 * Agents write the data of their cards freely, by no schema. These readers make of any value one that can be drawn: what is
 * absent or of another kind reads as empty.
 */
type Reader<T> = (value: unknown) => T;
type Shape = Record<string, Reader<unknown>>;
type Drawn<S extends Shape> = { [K in keyof S]: ReturnType<S[K]> };

export const cardText: Reader<string> = (value) =>
  typeof value === 'string' ? value : typeof value === 'number' ? String(value) : '';

/** A figure or finding: data of any kind is told as it is. */
export const cardValue: Reader<string> = (value) =>
  typeof value === 'boolean'
    ? String(value)
    : isRecord(value) || Array.isArray(value)
      ? JSON.stringify(value)
      : cardText(value);

export const cardFlag: Reader<boolean> = (value) => value === true;

export const cardNumber: Reader<number | undefined> = (value) =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;

export const cardAnything: Reader<unknown> = (value) => value;

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

export const cardTexts: Reader<string[]> = (value) => listOf(value).map(cardText);

export const cardNumbers: Reader<(number | undefined)[]> = (value) => listOf(value).map(cardNumber);

export const cardRecord =
  <S extends Shape>(shape: S): Reader<Drawn<S>> =>
  (value) => {
    const given = recordOf(value);
    const read = Object.entries(shape).map(([name, reader]) => [
      name,
      reader(Object.hasOwn(given, name) ? given[name] : undefined),
    ]);
    return Object.fromEntries(read) as Drawn<S>;
  };

/**
 * A list of records, each with its place `at`: ids that agents give can repeat. A bare word is a record that has it in the
 * fields of its `name`.
 */
export const cardRecords =
  <S extends Shape>(shape: S, ...name: (keyof S & string)[]): Reader<(Drawn<S> & { at: string })[]> =>
  (value) =>
    listOf(value).map((entry, index) => {
      const given = isRecord(entry) ? entry : Object.fromEntries(name.map((field) => [field, entry]));
      return { ...cardRecord(shape)(given), at: String(index) };
    });

/** For a record that may be missing as a whole. */
export const cardMaybe =
  <T>(read: Reader<T>): Reader<T | undefined> =>
  (value) =>
    value === undefined || value === null ? undefined : read(value);
