import { badRequest } from './failure';

/**
 * The rules by which a request body becomes fields of a record. A body may spell its keys in camelCase or in
 * snake_case; an absent key leaves a field alone, null clears it, and unknown keys are ignored.
 */
export interface Field {
  read: (value: unknown, name: string) => unknown;
  required?: boolean;
  /** The value of a new record that doesn't name the field, and of one whose field is cleared. */
  initial?: unknown;
  /** Other names the field may arrive under. */
  from?: string[];
  /** Set when the record is created and never afterwards. */
  fixed?: boolean;
}

export type Fields = Record<string, Field>;
export type Body = Record<string, unknown>;
type Options = Omit<Field, 'read'>;

const spelled = (name: string) => [
  name,
  name.replace(/_([a-z0-9])/g, (_, letter: string) => letter.toUpperCase()),
  name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`),
];

/** The value of the first of these names that the body holds, in either spelling. */
export function pick(body: Body, ...names: string[]): unknown {
  for (const key of names.flatMap(spelled)) if (Object.hasOwn(body, key)) return body[key];
  return undefined;
}

const field =
  (what: string, fits: (value: unknown) => boolean) =>
  (options: Options & { max?: number } = {}) => ({
    ...options,
    read: (value: unknown, name: string) => {
      if (!fits(value)) throw badRequest(`"${name}" must be ${what}.`);
      const { max } = options;
      if (max !== undefined && (value as string | unknown[]).length > max)
        throw badRequest(
          `"${name}" may hold ${max} ${typeof value === 'string' ? 'characters' : 'entries'} at most.`,
        );
      return value;
    },
  });

const isRecord = (value: unknown): value is Body =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
const isTexts = (value: unknown) => Array.isArray(value) && value.every((entry) => typeof entry === 'string');

export const text = field('text', (value) => typeof value === 'string');
export const flag = field('true or false', (value) => typeof value === 'boolean');
export const record = field('an object', isRecord);
export const list = field('a list', Array.isArray);
export const texts = field('a list of texts', isTexts);
export const anything = field('a value', () => true);

/** A number, also when it arrives as text. */
export const number = (options: Options = {}): Field => ({
  ...options,
  read: (value, name) => {
    const found = typeof value === 'string' && value.trim() ? Number(value) : value;
    if (typeof found !== 'number' || !Number.isFinite(found)) throw badRequest(`"${name}" must be a number.`);
    return found;
  },
});

export const time = (options: Options = {}): Field => ({
  ...options,
  read: (value, name) => {
    const moment = new Date(typeof value === 'string' || typeof value === 'number' ? value : Number.NaN);
    if (Number.isNaN(moment.getTime())) throw badRequest(`"${name}" must be a date.`);
    return moment.toISOString();
  },
});

export const oneOf = (words: readonly string[], options: Options = {}): Field => ({
  ...options,
  read: (value, name) => {
    if (!words.includes(value as string)) throw badRequest(`"${name}" must be one of ${words.join(', ')}.`);
    return value;
  },
});

const isBlank = (value: unknown) => value === undefined || value === null || value === '';

/** The fields of a new record: every one of them, with its initial value where the body names none. */
export function readNew(fields: Fields, body: Body): Body {
  const row: Body = {};
  for (const [name, rule] of Object.entries(fields)) {
    const value = pick(body, name, ...(rule.from ?? []));
    if (rule.required && isBlank(value)) throw badRequest(`"${name}" is missing.`);
    row[name] = value === undefined || value === null ? (rule.initial ?? null) : rule.read(value, name);
  }
  return row;
}

/** The fields that a change names. */
export function readChanges(fields: Fields, body: Body): Body {
  const row: Body = {};
  for (const [name, rule] of Object.entries(fields)) {
    const value = pick(body, name, ...(rule.from ?? []));
    if (value === undefined || rule.fixed) continue;
    if (rule.required && isBlank(value)) throw badRequest(`"${name}" can't be empty.`);
    row[name] = value === null ? (rule.initial ?? null) : rule.read(value, name);
  }
  return row;
}
