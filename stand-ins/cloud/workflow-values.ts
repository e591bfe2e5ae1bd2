import { isRecord, parseExactly } from '@/common/daemon/json.pure';
import { anyPattern } from '@/common/text/any-pattern.pure';
import { toNumberText } from '@/common/text/number-text.pure';
import { typedDate } from '@/common/text/year-first.pure';
import { escapeHtml } from './pages/frame';

/** References to data of a running workflow, and the comparisons that decide its way. */

export interface WorkflowData {
  input: unknown;
  env: Record<string, string>;
  /** Outputs of the nodes that already ran, by node name. */
  outputs: Record<string, unknown>;
}

const REFERENCE = /\{\{\s*(\$[^{}]*?)\s*\}\}/g;

/** The names of a path such as `a.b[0]['c d']`. */
const steps = (path: string) =>
  [...path.matchAll(/\[\s*(?:'([^']*)'|"([^"]*)"|(\d+))\s*\]|([^.[\]]+)/g)].map(
    ([, single, double, index, plain]) => single ?? double ?? index ?? plain!.trim(),
  );

function follow(value: unknown, names: string[]): unknown {
  let found = value;
  for (const name of names) {
    // A database puts out a list also for a single row.
    if (Array.isArray(found) && found.length === 1 && !Object.hasOwn(found, name)) [found] = found;
    if (typeof found !== 'object' || found === null || !Object.hasOwn(found, name)) return undefined;
    // A mapping also puts out what it found no value for.
    found = (found as Record<string, unknown>)[name] ?? null;
  }
  return found;
}

function lookUp(reference: string, data: WorkflowData): unknown {
  const [head, ...rest] = steps(reference.slice(1));
  if (head === 'input') return follow(data.input, rest);
  if (head === 'env') return data.env[rest[0] ?? ''];
  const [name, output, ...fields] = rest;
  return head === 'node' && output === 'output' ? follow(data.outputs[name ?? ''], fields) : undefined;
}

export const valueAsText = (value: unknown) =>
  value === undefined || value === null ? '' : typeof value === 'string' ? value : JSON.stringify(value);

/** Puts values in the place of references. A text that is one reference alone keeps the value's type. */
export function resolve(value: unknown, data: WorkflowData): unknown {
  if (Array.isArray(value)) return value.map((entry) => resolve(entry, data));
  if (typeof value === 'object' && value !== null)
    return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, resolve(entry, data)]));
  if (typeof value !== 'string') return value;
  const [only] = value.trim().matchAll(REFERENCE);
  if (only && only[0] === value.trim()) return lookUp(only[1]!, data);
  return value.replace(REFERENCE, (_, reference: string) => valueAsText(lookUp(reference, data)));
}

/** JSON with references in it, which stay texts. Undefined when it isn't JSON. */
export function readJson(text: string): unknown {
  const quoted = text.replace(/"(?:[^"\\]|\\.)*"|\{\{\s*\$(?:[^{}'"]|'[^']*'|"[^"]*")*\}\}/g, (part) =>
    part.startsWith('"') ? part : JSON.stringify(part),
  );
  return parseExactly(quoted);
}

/** The same, filled in as JSON: what comes from outside is one value there and can't add others. */
const resolveJson = (text: string, data: WorkflowData) => resolve(readJson(text), data);

/** A text for someone else to read: as JSON where it is that, else with the values put in. */
export function resolveBody(text: unknown, data: WorkflowData): unknown {
  const json = typeof text === 'string' && /^\s*[[{]/.test(text) ? resolveJson(text, data) : undefined;
  return json ?? resolve(text, data);
}

/** A page, in which what its visitor sent stays words. */
export const resolveHtml = (html: string, data: WorkflowData): string =>
  html.replace(REFERENCE, (_, reference: string) => {
    const text = valueAsText(lookUp(reference, data));
    return reference.startsWith('$input') ? escapeHtml(text) : text;
  });

/**
 * An address in which a value from outside stays one part of the path or one value of the query, and leads to no other
 * host than it was written for. A reference that stands for the whole host or address may be anything.
 */
export function resolveUrl(url: string, data: WorkflowData): string {
  return url.replace(REFERENCE, (whole, reference: string, at: number) => {
    const value = valueAsText(lookUp(reference, data));
    const before = url
      .slice(0, at)
      .replace(REFERENCE, 'x')
      .replace(/^\w+:\/\//, '');
    const after = url.slice(at + whole.length);
    if (reference.startsWith('$env') || (!before && /^([/?#:]|$)/.test(after))) return value;
    const afterHost = /\w$/.test(before) && !/[/?#]/.test(before);
    if (afterHost && /^[/?]/.test(value)) return value;
    if (afterHost || /^\.\.?$/.test(value)) throw new Error(`"${value}" can't stand here in an address.`);
    return encodeURIComponent(value);
  });
}

const COMMENT_NAME_TEXT_OR_REFERENCE = anyPattern('gi', [
  /--.*/,
  /\/\*[\s\S]*?\*\//,
  /"[^"]*"/,
  // A text is one value with all that is put into it, such as '%{{$input.body.name}}%' or interval '{{$input.body.days}} days'.
  /(?:\b(interval|date|time|timestamp|timestamptz)\s*)?'((?:\{\{[^{}]*\}\}|''|(?!\{\{[^{}]*\}\})[^'])*)'/,
  /\{\{\s*\$[^{}]*\}\}/,
]);

/**
 * SQL with its references as values that are sent beside it, so that data from outside can never become part
 * of the statement. Its own `$1` and `$2` are the entries of the list that reached the node.
 */
export function bindSql(
  sql: string,
  incoming: unknown,
  data: WorkflowData,
): { sql: string; params: unknown[] } {
  const statement = sql.replace(COMMENT_NAME_TEXT_OR_REFERENCE, ' ');
  const taken = Math.max(0, ...[...statement.matchAll(/\$(\d+)/g)].map(([, number]) => Number(number)));
  const params = Array.isArray(incoming) ? incoming.slice(0, taken) : [];
  if (params.length < taken)
    throw new Error(
      `$${taken} has no value. Let the step before put out a list of values, or write a reference such as {{$input.body.id}}.`,
    );
  const text = sql.replace(COMMENT_NAME_TEXT_OR_REFERENCE, (part, type?: string, quoted?: string) => {
    if (/^["/-]/.test(part) || !part.includes('{{')) return part;
    const written = quoted?.replaceAll("''", "'") ?? part;
    const json = /^\s*(\[|\{(?!\{))/.test(written) ? resolveJson(written, data) : undefined;
    params.push((json === undefined ? resolve(written, data) : JSON.stringify(json)) ?? null);
    return type ? `CAST($${params.length} AS ${type})` : `$${params.length}`;
  });
  return { sql: text, params };
}

/**
 * A value as the database stores it, by the letter of its kind there. Forms send all as text: a field that was left empty holds
 * nothing, "1.249,90" is a number, and of "12.01.2027" the database would make the first of December.
 */
export function storedValue(value: unknown, kind: string): unknown {
  // Of a record in a text, such as the items of an order, the database would keep "[object Object]".
  if (kind === 'S') return [value].flat().some(isRecord) ? JSON.stringify(value) : value;
  if (typeof value !== 'string') return value;
  if (!value.trim()) return null;
  if (kind === 'N' && Number.isNaN(Number(value))) return toNumberText(value) ?? value;
  return kind === 'D' ? typedDate(value) : value;
}

const isEmpty = (value: unknown) =>
  value === undefined ||
  value === null ||
  value === '' ||
  (typeof value === 'object' && Object.keys(value).length === 0);

/** Also of a text that people have written: "1.249,90". */
function numberIn(value: unknown): number {
  const number = Number(value);
  return Number.isNaN(number) && typeof value === 'string' ? Number(toNumberText(value) ?? number) : number;
}

const BY_SIZE = ['greaterThan', 'lessThan'];
const BY_PRESENCE = ['isEmpty', 'isNotEmpty'];

const OPERATORS: Record<string, (value: unknown, other: string) => boolean> = {
  equals: (value, other) => valueAsText(value) === other,
  notEquals: (value, other) => valueAsText(value) !== other,
  contains: (value, other) => valueAsText(value).includes(other),
  greaterThan: (value, other) => numberIn(value) > numberIn(other),
  lessThan: (value, other) => numberIn(value) < numberIn(other),
  isEmpty: (value) => isEmpty(value),
  isNotEmpty: (value) => !isEmpty(value),
};

export interface Comparison {
  field: string;
  operator: string;
  value?: unknown;
}

/** A field where it is: in what reached the node, in what started the workflow, or in the body or the query of either. */
function fieldIn(places: unknown[], names: string[]): unknown {
  const parts = ['body', 'query'].flatMap((part) => places.map((place) => follow(place, [part])));
  return [...places, ...parts].map((place) => follow(place, names)).find((value) => value !== undefined);
}

/** What a step puts out that has only stored something. Code after it takes it for a list, but nobody was looked for. */
export const STORED: readonly unknown[] = [];

/** What a field holds: a value for each row, when several reached the node and it is named without a reference. */
function valuesOf({ field, operator }: Comparison, incoming: unknown, data: WorkflowData): unknown[] {
  if (field.includes('{{')) return [resolve(field, data)];
  // The app shows values by their references, and whoever names a field there writes them without braces.
  if (/^\s*\$(input|env|node)\b/.test(field)) return [lookUp(field.trim(), data)];
  const names = steps(field);
  const isList = Array.isArray(incoming) && follow(incoming, names) === undefined;
  const hasFoundNothing = isList && incoming.length === 0 && incoming !== STORED;
  // Whether there is one is asked of the step that looked for it, not of what it looked for. Only `body.email` means that.
  if (hasFoundNothing && BY_PRESENCE.includes(operator)) return [follow(data.input, names)];
  const rows = isList && incoming.length > 0 ? incoming : [incoming];
  return rows.map((row) => fieldIn([row, data.input], names));
}

/** Compares a field of the data that reached the node, or a reference, with a value. */
export function holds(comparison: Comparison, incoming: unknown, data: WorkflowData): boolean {
  const { field, operator, value } = comparison;
  const compare = OPERATORS[operator];
  if (!compare) throw new Error(`"${operator}" is no comparison.`);
  // Nothing is greater than a word, and "1.000" is one to some: the workflow would go the wrong way and say nothing.
  const other = valueAsText(resolve(value, data));
  const typed = typeof value === 'string' && !value.includes('{{') ? value.trim() : '';
  const isNumber = typed ? toNumberText(typed) !== null : !Number.isNaN(numberIn(other));
  if (BY_SIZE.includes(operator) && !isNumber)
    throw new Error(`"${other.trim()}" is no number. Write it like 1000 or 12.5.`);
  const found = valuesOf(comparison, incoming, data);
  const results = new Set(found.map((left) => compare(left, other)));
  if (results.size > 1)
    throw new Error(
      `What is asked of "${field}" is true for some of the ${found.length} rows and false for others. Let the step before put out one row.`,
    );
  return results.has(true);
}
