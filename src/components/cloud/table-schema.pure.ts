import {
  COLUMN_TYPES,
  type ColumnType,
  IDENTIFIER,
  type NewColumn,
  PROTECTED_TABLES,
} from '@/common/apps/project-database.pure';
import type { TableColumn, TableSummary } from '@/common/records/database';
import { decimalMark, toNumberText, withPlainDigits } from '@/common/text/number-text.pure';
import { typedDate } from '@/common/text/year-first.pure';
import { inWords, textForm } from '@/src/components/records/cell-format.pure';
import { toLocalTime } from '@/src/components/records/record-body.pure';

/** What the pages know about a project's tables: their columns, and what is sent to change them. */

export type TableViewMode = 'simple' | 'advanced';

export type TableRow = Record<string, unknown>;

export const isNullable = ({ is_nullable }: TableColumn) =>
  is_nullable === true || is_nullable === 'YES' || is_nullable === 'yes';

/** Rows are told apart by their `id`. */
export const isKey = ({ column_name }: TableColumn) => column_name === 'id';

export const rowIdOf = ({ id }: TableRow): string | undefined =>
  id === null || id === undefined ? undefined : String(id);

export const tableColumnLabel = ({ column_name }: TableColumn, mode: TableViewMode) =>
  mode === 'simple'
    ? inWords(column_name.replace(/(?<=[a-z])[A-Z]/g, (start) => ` ${start.toLowerCase()}`))
    : column_name;

const isOwn = ({ table_name }: TableSummary) => !PROTECTED_TABLES.includes(table_name.toLowerCase());

/** What the apps made comes before the accounts of their users. */
export const ownFirst = (tables: readonly TableSummary[]) => [
  ...tables.filter(isOwn),
  ...tables.filter((table) => !isOwn(table)),
];

const IS_TIME = /timestamp|date/i;
const IS_ZONED = /^timestamp.* with time zone$/;
const IS_NUMBER = /^(?:(?:small|big)int|integer|numeric(?:\(.+\))?|real|double precision)$/;
const NAMES_A_TIME = /_at$/i;

/** What a spreadsheet of this computer reads as the same number: of "6.95" a German one makes a day in June. */
export const copiedNumber = (value: unknown, { data_type }: TableColumn) =>
  IS_NUMBER.test(data_type ?? '') ? textForm(value).replace('.', decimalMark()) || undefined : undefined;

/**
 * What is asked for in the form of a row. The database fills in keys and times, which are asked for all the same when a
 * new row can't do without them.
 */
export function formColumns(
  columns: readonly TableColumn[],
  mode: TableViewMode,
  isNew: boolean,
): TableColumn[] {
  return columns.filter((column) => {
    if (isNew && !isNullable(column) && !column.column_default) return true;
    if (isKey(column)) return false;
    if (mode === 'advanced') return true;
    return !IS_TIME.test(column.data_type ?? '') && !NAMES_A_TIME.test(column.column_name);
  });
}

/** The dates and times that a form leaves to the advanced view and that nobody fills in, such as that of a booking. */
export const datesLeftOut = (columns: readonly TableColumn[], shown: readonly TableColumn[]) =>
  columns.filter(
    (column) => !shown.includes(column) && IS_TIME.test(column.data_type ?? '') && !column.column_default,
  );

export type TypedValues = Partial<Record<string, string>>;

/** What a field begins with: a time with a zone as clocks here show it, for that is also how it is typed. */
function fieldText(value: unknown, type?: string | null): string {
  const text = textForm(value);
  const local = IS_ZONED.test(type ?? '') ? toLocalTime(text).replace('T', ' ') : '';
  const seconds = /T\d\d:\d\d(:\d\d(?:\.\d+)?)/.exec(text)?.[1] ?? '';
  return local ? local + (seconds === ':00' ? '' : seconds) : text;
}

export const typedValues = (columns: readonly TableColumn[], row: TableRow | null): TypedValues =>
  Object.fromEntries(
    columns.map(({ column_name: name, data_type }) => [name, fieldText(row?.[name], data_type)]),
  );

/** What is sent of a form: of a new row all that was filled in, of another what differs now. */
export function typedChanges(
  columns: readonly TableColumn[],
  values: TypedValues,
  row: TableRow | null,
): Record<string, string> {
  const types = new Map(columns.map(({ column_name, data_type }) => [column_name, data_type ?? '']));
  const changed = Object.entries(values)
    .filter(([name, value = '']) => value !== fieldText(row?.[name], types.get(name)))
    .map(([name, value = '']) => [name, asStored(value, types.get(name) ?? '')]);
  return Object.fromEntries(changed);
}

const takesNumber = (type: string) => IS_NUMBER.test(type) || type === 'money';

/** Money may be typed with its sign, as it shows. */
const numberOf = (typed: string, type: string) =>
  toNumberText(type === 'money' ? typed.replace(/\p{Sc}/gu, '') : typed, decimalMark());

/** A day, also as the tables show it, with or without a time, that names no zone. */
const LOCAL_TIME =
  /^(\d{4}([-/.])\d{1,2}\2\d{1,2}|[a-z]+ \d{1,2},? \d{4}|\d{1,2} [a-z]+ \d{4})(?:(?:T|,? )(\d{1,2}:[\d:.]+) ?([ap]m)?)?$/i;

/** It is meant as clocks here show it, and so do the tables. The database would take it for one in Greenwich. */
function withZone(typed: string): string {
  const [, day, , clock = '0:00', half = ''] = LOCAL_TIME.exec(typed) ?? [];
  const time = new Date(day ? `${day} ${clock} ${half}` : Number.NaN);
  // Whether there is such a day, the database says.
  if (Number.isNaN(time.getTime())) return typed;
  const parts = new Intl.DateTimeFormat('en', { timeZoneName: 'longOffset' }).formatToParts(time);
  const zone = parts.find(({ type }) => type === 'timeZoneName')?.value.replace('GMT', '');
  return `${typed} ${zone ?? ''}`.trim();
}

/** As the database reads it: for it "1.2.2026" would be the second of January, and "12,50" nothing, or a thousand dollars. */
function asStored(typed: string, type: string): string {
  if (IS_TIME.test(type)) {
    // What is copied from a table has narrow spaces in it.
    const time = typedDate(withPlainDigits(typed)).replace(/\s+/g, ' ');
    return IS_ZONED.test(type) ? withZone(time) : time;
  }
  if (takesNumber(type)) return numberOf(typed, type) ?? typed;
  // What is pasted from a spreadsheet brings a line break along. With it, no search for the words would find them.
  return typed.replace(/\n+$/, '');
}

/** Why a row can't be sent as it stands. What is stored may stay, whatever it is. */
export function typedProblem(
  columns: readonly TableColumn[],
  values: TypedValues,
  row: TableRow | null,
  mode: TableViewMode,
): string | null {
  for (const column of columns) {
    const typed = values[column.column_name] ?? '';
    if (!typed.trim() || (row && typed === fieldText(row[column.column_name], column.data_type))) continue;
    const problem = typeProblem(typed, column.data_type ?? '');
    if (problem) return `${tableColumnLabel(column, mode)}: ${problem}`;
  }
  return null;
}

/** The database also takes their beginnings. */
const TRUTHS = ['true', 'false', 'yes', 'no', 'on', 'off', '1', '0'];

function typeProblem(typed: string, type: string): string | null {
  if (type === 'boolean') {
    const isKnown = TRUTHS.some((truth) => truth.startsWith(typed.trim().toLowerCase()));
    return isKnown ? null : `“${typed}” is neither true nor false.`;
  }
  if (!takesNumber(type)) return null;
  const number = numberOf(typed, type);
  if (!type.includes('int')) return number ? null : `“${typed}” is no number. Write it like 1000 or 12.5.`;
  return number && !number.includes('.') ? null : `“${typed}” is no whole number. Write it like 1000.`;
}

/** Only the database knows what it fills in by itself: what is missing then, by the name that its field has. */
export function refusalInWords(
  refusal: string,
  columns: readonly TableColumn[],
  mode: TableViewMode,
): string {
  const missing = /^null value in column "([^"]+)"/.exec(refusal)?.[1];
  const column = columns.find(({ column_name }) => column_name === missing);
  return column ? `${tableColumnLabel(column, mode)} is required.` : refusal;
}

const TYPE_LABELS: Record<ColumnType, string> = {
  text: 'Text',
  varchar: 'Short text',
  integer: 'Integer',
  bigint: 'Big integer',
  numeric: 'Decimal',
  boolean: 'Boolean',
  uuid: 'UUID',
  date: 'Date',
  timestamp: 'Timestamp',
  timestamptz: 'Timestamp + timezone',
  jsonb: 'JSON',
};

export const TYPE_CHOICES = (Object.keys(COLUMN_TYPES) as ColumnType[]).map((value) => ({
  value,
  label: TYPE_LABELS[value],
}));

export const FIRST_COLUMNS: readonly NewColumn[] = [
  { name: 'id', type: 'uuid', nullable: false, primary_key: true },
  { name: 'created_at', type: 'timestamptz', nullable: false, primary_key: false, default_kind: 'now' },
];

/** Whether a column of this type can begin as the time at which its row is made. */
export const holdsTime = (type: ColumnType) => ['timestamp', 'timestamptz', 'date'].includes(type);

/** What was typed, as a name that needs no quotes anywhere. */
export const nameOf = (typed: string) =>
  typed
    .toLowerCase()
    .replace(/[^a-z0-9_]/g, '_')
    .replace(/^[0-9]+/, '');

export function isValidTable(name: string, columns: readonly NewColumn[]): boolean {
  const names = columns.map((column) => column.name.toLowerCase());
  return (
    columns.length > 0 &&
    [name, ...names].every((one) => IDENTIFIER.test(one)) &&
    new Set(names).size === names.length
  );
}

/** The rows in the answer to a query; null when it holds none to show. */
export function rowsOf(data: unknown): TableRow[] | null {
  const rows = Array.isArray(data) ? data : (data as { rows?: unknown } | null)?.rows;
  if (Array.isArray(rows)) return rows as TableRow[];
  return data === null || data === undefined ? [] : null;
}

/** The columns of a query's answer, in the order in which they are first met. */
export const resultColumns = (rows: readonly TableRow[]) => [
  ...new Set(rows.slice(0, 50).flatMap(Object.keys)),
];
