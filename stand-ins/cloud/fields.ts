import { date, nullable } from 'valibot';
import type { DaemonLine, TypesOf } from '@/common/daemon/routes';
import { type InSnakeCase, otherSpelling, type Schema } from '@/common/records/schema';
import { badRequest } from './failure';
import type { InRow, NamesOf } from './rows/row';
import { choice, defaultOf, entriesOf, kindOf, type Part } from './strict';

/**
 * How a request body becomes fields of a record. What a field is called and what it takes say the schemas of
 * `common/records`, or one of the same making beside the route. Keys may be spelled in camelCase or in snake_case; an
 * absent key leaves a field alone, null clears it, and unknown keys are ignored.
 */
export type BodyField<T = unknown> = Schema<T> & Rules;
export type BodyFields = Record<string, BodyField>;
export type Body = Record<string, unknown>;

/** What the cloud itself decides about a field. */
interface Rules {
  required?: boolean;
  /** In place of the schema's default: for a new record that doesn't name the field, and where it is cleared. */
  initial?: NonNullable<unknown>;
  /** The only words that it takes. */
  oneOf?: readonly string[];
  /** How many characters or entries it may hold. */
  max?: number;
  /** It is money, in whole hundredths. */
  isMoney?: boolean;
  /** Another name it may arrive under. */
  from?: string;
  /** Set when the record is created and never afterwards. */
  fixed?: boolean;
}

export const required = <T>(schema: Schema<T>, rules: Rules = {}) =>
  ({ ...schema, ...rules, required: true }) as BodyField<NonNullable<T>>;

export const initially = <T>(schema: Schema<T | null>, initial: T) =>
  ({ ...schema, initial }) as BodyField<T>;

/** A date in any form, kept as ISO text. */
export const time = () => nullable(date()) as Schema<unknown> as Schema<string | null>;

/** These the cloud writes in every row. */
const STAMPS = ['id', 'project_id', 'created_at', 'updated_at'] as const;
type Stamp = (typeof STAMPS)[number];

type Decided<T> = { readonly [Name in NamesOf<T>]?: Rules | 'ours' };
type OursIn<D> = { [Name in keyof D]: D[Name] extends 'ours' ? Name : never }[keyof D];

type Word<T, Rule> = Rule extends { oneOf: readonly (infer Word)[] } ? Word | Extract<T, null> : T;
type Taken<T, Rule> = Rule extends { required: true } | { initial: unknown }
  ? NonNullable<Word<T, Rule>>
  : Word<T, Rule>;
type Sent<T, D> = {
  [Name in Exclude<NamesOf<T>, OursIn<D>> as Exclude<InSnakeCase<Name>, Stamp>]: BodyField<
    Taken<InRow<T[Name]>, Name extends keyof D ? D[Name] : Rules>
  >;
};

/** The fields of a record that may be sent, named as in its row: all but those that are "ours", which the cloud writes. */
export function fieldsOf<T, const D extends Decided<T>>(
  schema: Schema<T | null>,
  decided = {} as D,
): Sent<T, D> {
  const rules = decided as Record<string, Rules | 'ours' | undefined>;
  const fields = Object.entries(entriesOf(schema) ?? {}).flatMap(([name, field]) => {
    const [rule, inRow] = [rules[name], name.includes('_') ? name : otherSpelling(name)];
    return rule === 'ours' || STAMPS.includes(inRow as Stamp) ? [] : [[inRow, { ...field, ...rule }]];
  });
  return Object.fromEntries(fields);
}

/** Some fields of a record. */
export const only = <F, Name extends keyof F>(fields: F, ...names: Name[]) =>
  Object.fromEntries(names.map((name) => [name, fields[name]])) as Pick<F, Name>;

/**
 * All that the daemon may be sent in such a request, which it hands on to here. For fields that are listed one by one:
 * unknown ones are ignored, so that nobody would notice one that the list lacks.
 */
export type FieldsSentTo<Line extends DaemonLine> = {
  [Name in keyof TypesOf<Line>['takes'] & string as Exclude<InSnakeCase<Name>, Stamp>]-?: BodyField;
};

type Values<F> = { -readonly [Name in keyof F]: F[Name] extends Schema<infer T> ? T : never };

/** The value of the first of these names that the body holds, in either spelling. */
export function pick(body: Body, ...names: string[]): unknown {
  const key = names.flatMap((name) => [name, otherSpelling(name)]).find((each) => Object.hasOwn(body, each));
  return key && body[key];
}

/** What was sent for a field, as it is kept. */
function keep(field: BodyField, name: string, sent: unknown): unknown {
  const part = field as Part;
  const { oneOf, max = Number.POSITIVE_INFINITY, isMoney, initial = defaultOf(part) } = field;
  const kind = oneOf ? choice(oneOf) : kindOf(part);
  const value = sent === null ? null : kind.read(sent);
  if (value === undefined) throw badRequest(`"${name}" must be ${kind.name}.`);
  // Whoever writes 12.50 for it means a hundred times as much.
  if (isMoney && value !== null && !Number.isInteger(value))
    throw badRequest(`"${name}" is in whole hundredths: 12.50 is written as 1250.`);
  const parts = typeof value === 'string' ? 'characters' : 'entries';
  if (value && (value as string | unknown[]).length > max)
    throw badRequest(`"${name}" may hold ${max} ${parts} at most.`);
  return value ?? initial;
}

const isBlank = (value: unknown) => value === undefined || value === null || value === '';

const sentIn = (body: Body, name: string, { from }: BodyField) => pick(body, name, ...(from ? [from] : []));

/** The fields of a new record: every one of them, with its initial value where the body names none. */
export function readNew<const F extends BodyFields>(fields: F, body: Body): Values<F> {
  const row = Object.entries(fields).map(([name, field]) => {
    const value = sentIn(body, name, field);
    if (field.required && isBlank(value)) throw badRequest(`"${name}" is missing.`);
    return [name, keep(field, name, value ?? null)];
  });
  return Object.fromEntries(row);
}

/** The fields that a change names. */
export function readChanges<const F extends BodyFields>(fields: F, body: Body): Partial<Values<F>> {
  const row = Object.entries(fields).flatMap(([name, field]) => {
    const value = sentIn(body, name, field);
    if (value === undefined || field.fixed) return [];
    if (field.required && isBlank(value)) throw badRequest(`"${name}" can't be empty.`);
    return [[name, keep(field, name, value)]];
  });
  return Object.fromEntries(row);
}
