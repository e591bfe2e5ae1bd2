import * as v from 'valibot';
import { isRecord } from '@/common/daemon/json.pure';

/**
 * What the records that cross a border are made of: between the cloud, the daemon, its pages and the `brimlet` command,
 * and in files that were stored. Each record stands once, in this folder, as a schema from which its type is taken.
 *
 * Whoever receives one reads it by its schema and trusts it from there on. What is missing, or isn't what it should be,
 * becomes the field's own default, so that older and newer versions understand each other. Fields that nobody knows here
 * stay.
 */
export type Schema<T> = v.GenericSchema<unknown, T>;

/** The type of what a schema reads. */
export type Read<S extends v.GenericSchema> = v.InferOutput<S>;

/** The value as its schema has it; nothing when it is no such thing at all, such as a record without its id. */
export function readAs<T>(schema: Schema<T>, value: unknown): T | undefined {
  const { success, output } = v.safeParse(schema, value, { abortEarly: true });
  return success ? output : undefined;
}

export const UNREADABLE =
  "Brimlet's cloud answered something that this version can't read. Update Brimlet, then try again.";

/** A text, or null where there is none: an empty one says no more. */
export const text = () => v.fallback(v.nullable(v.pipe(v.string(), v.nonEmpty())), null);

/** A text that may be left out. */
export const optionalText = () => v.fallback(v.optional(v.string()), undefined);

/** A web address that may be left out. */
export const optionalAddress = () => v.fallback(v.optional(v.pipe(v.string(), v.url())), undefined);

/** A text that always says something. */
export const textOr = (fallback: string) => v.fallback(v.pipe(v.string(), v.nonEmpty()), fallback);

/** Without it a record is none. */
export const id = () => v.pipe(v.string(), v.nonEmpty());

/** One of these words, and for any other the first. */
export const wordOf = <const W extends string>(usual: W, ...words: W[]) =>
  v.fallback(v.picklist([usual, ...words]), usual);

/** One of these words, or null for any other. */
export const oneOf = <const W extends string>(...words: W[]) =>
  v.fallback(v.nullable(v.picklist(words)), null);

/** A number, or a name in place of one. */
export const numberOrText = () => v.fallback(v.optional(v.union([v.number(), v.string()])), undefined);

export const number = () => v.fallback(v.nullable(v.pipe(v.number(), v.finite())), null);

/** Databases give exact numbers as text. */
const writtenNumber = () =>
  v.pipe(v.union([v.number(), v.pipe(v.string(), v.nonEmpty())]), v.transform(Number), v.finite());

/** A number that may arrive as text. */
export const numeric = () => v.fallback(v.nullable(writtenNumber()), null);

/** How many there are. */
export const count = (usual = 0) => v.fallback(writtenNumber(), usual);

/** Yes, no, or not known. */
export const flagOrNull = () => v.fallback(v.nullable(v.boolean()), null);

export const flag = (usual = false) => v.fallback(v.boolean(), usual);

/** A field that may be left out. */
export const optional = <S extends v.GenericSchema>(schema: S) => v.optional(schema);

/** Whatever it is. */
export const anything = () => v.optional(v.unknown());

/** Something whose fields are not ours to name, such as a row of a person's own table. */
export const AnyRow = v.custom<Record<string, unknown>>(isRecord);

/** The same inside a record, or null. */
export const anyRecord = () => v.fallback(v.nullable(AnyRow), null);

/** A record of its own inside another, or null. */
export const maybe = <T>(schema: Schema<T>): v.SchemaWithFallback<Schema<T | null>, null> =>
  v.fallback(v.nullable(schema) as Schema<T | null>, null);

/** The first of two that it is. */
export const either = <T>(one: Schema<T>, other: Schema<T>): Schema<T> => v.union([one, other]);

/** A record that nobody has written yet reads as null. */
export const orNull = <T>(schema: Schema<T>): Schema<T | null> => v.nullish(schema, null);

const lists = new WeakMap<object, unknown>();

/**
 * The entries that are what they should be, in their order. No list is a failure, and not an empty one. Of one schema it is
 * always the same, so that whoever asks for the same list is known by it.
 */
export function listOf<T>(schema: Schema<T>): Schema<T[]> {
  const known = lists.get(schema) as Schema<T[]> | undefined;
  const all = known ?? entriesOf(schema);
  lists.set(schema, all);
  return all;
}

const entriesOf = <T>(schema: Schema<T>): Schema<T[]> => {
  const entries = v.pipe(
    v.custom<unknown[]>(Array.isArray),
    v.transform((all) => all.map((entry) => readAs(schema, entry)).filter((entry) => entry !== undefined)),
  );
  return Object.assign(entries, { item: schema });
};

/** Entries under names of their own; those that aren't what they should be are left out. */
export const dictionary = <T>(schema: Schema<T>): Schema<Record<string, T>> =>
  v.pipe(
    AnyRow,
    v.transform((entries) =>
      Object.fromEntries(
        Object.entries(entries).flatMap(([name, entry]) => {
          const value = readAs(schema, entry);
          return value === undefined ? [] : [[name, value]];
        }),
      ),
    ),
  );

/** A list inside a record, which is empty where there is none. */
export const listIn = <T>(schema: Schema<T>) => v.fallback(listOf(schema), () => []);

/** A record inside another one that always has it. */
export const withDefault = <T>(schema: Schema<T>, value: T) => v.fallback(schema, () => value);

export const texts = () => listIn(v.string());

/** A record in another form than it arrives in. */
export const shaped = <T, U>(schema: Schema<T>, shape: (value: T) => U): Schema<U> =>
  v.pipe(schema, v.transform(shape));

type Fields = Record<string, v.GenericSchema>;
type Values<F extends Fields> = v.InferOutput<v.ObjectSchema<F, undefined>>;

/**
 * An object with these fields. Each may arrive in camelCase as well as in snake_case, or under another name that is told
 * here, and is read into its own.
 */
export function record<const F extends Fields>(
  fields: F,
  otherNames: { [Name in keyof F]?: string } = {},
): Schema<Values<F>> {
  const names = Object.keys(fields).flatMap((name) =>
    [name, otherNames[name] ?? name]
      .flatMap((word) => [word, otherSpelling(word)])
      .flatMap((other) => (other === name ? [] : [[name, other] as const])),
  );
  const others = new Set(['__proto__', ...names.map(([, other]) => other)]);
  // Thousands are read at a time, and an object from which something is deleted is slow from then on.
  const underOwnNames = (row: Record<string, unknown>) => {
    const one: Record<string, unknown> = {};
    for (const name of Object.keys(row)) if (!others.has(name)) one[name] = row[name];
    for (const [name, other] of names) if (Object.hasOwn(row, other)) one[name] ??= row[other];
    return one;
  };
  return v.pipe(AnyRow, v.transform(underOwnNames), v.looseObject(fields));
}

/** A record inside another one that always has it: where it is missing, with the defaults of its fields. */
export function part<const F extends Fields>(fields: F) {
  const schema = record(fields);
  return v.fallback(schema, () => readAs(schema, {}) as Values<F>);
}

/** The same of records whose other fields are used as well, such as those that are edited field by field. */
export const openRecord = <const F extends Fields>(fields: F) =>
  record(fields) as Schema<Values<F> & Record<string, unknown>>;

/** A name in snake_case for one in camelCase, and the other way round. */
export const otherSpelling = (name: string) =>
  name.includes('_')
    ? name.replace(/_([a-z0-9])/g, (_, letter: string) => letter.toUpperCase())
    : name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

/** The names that fields have in the cloud's own rows. */
export type InSnakeCase<Name extends string> = Name extends `${infer First}${infer Rest}`
  ? `${First extends Lowercase<First> ? First : `_${Lowercase<First>}`}${InSnakeCase<Rest>}`
  : Name;

/** A record that has these fields, too. */
export const withMore = <T, const F extends Fields>(schema: Schema<T>, fields: F) =>
  v.pipe(schema as Schema<unknown>, record(fields)) as unknown as Schema<T & Values<F>>;
