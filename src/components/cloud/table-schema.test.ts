/*
 * Pins down how typed text becomes what is sent to the database and how stored values become field
 * text. Most tests hand column descriptions and a row to the pure functions and compare plain
 * results; no database is involved. The tests of zoned times set the time zone of the process, and
 * the one for copied numbers replaces a method of Number, so each of them undoes this at its end.
 * Tests of naming a new table and of reading query answers close the file.
 */
import { expect, test, vi } from 'vitest';
import type { TableColumn } from '@/common/records/database';
import {
  copiedNumber,
  datesLeftOut,
  FIRST_COLUMNS,
  formColumns,
  isValidTable,
  nameOf,
  refusalInWords,
  resultColumns,
  rowsOf,
  typedChanges,
  typedProblem,
  typedValues,
} from './table-schema.pure';

/**
 * Each column stands for another rule of the form: `id` is required and has no default, `born` is
 * a time by its type, and `made_at` is one by its name alone, as its type is integer. Changing one
 * of them shifts the names expected below.
 */
const COLUMNS: TableColumn[] = [
  { column_name: 'id', data_type: 'bigint', is_nullable: 'NO' },
  { column_name: 'name', data_type: 'text', is_nullable: 'YES' },
  { column_name: 'born', data_type: 'date', is_nullable: 'YES' },
  { column_name: 'made_at', data_type: 'integer', is_nullable: 'NO', column_default: '0' },
  { column_name: 'data', data_type: 'jsonb', is_nullable: 'YES' },
];

test.each([
  ['an existing row, simply', 'simple', false, 'name data'],
  ['an existing row in full', 'advanced', false, 'name born made_at data'],
  ['a new row whose key nobody else makes', 'simple', true, 'id name data'],
] as const)('the form of %s asks for what can be filled in', (_, mode, isNew, names) => {
  // In the last case `id` is asked for although it is the key, because the rule for required
  // columns without a default comes first. `made_at` is required too, but its default of 0 lets it
  // fall through to the simple mode, which hides it by its `_at`.
  const shown = formColumns(COLUMNS, mode, isNew);
  expect(shown.map((column) => column.column_name).join(' ')).toBe(names);
});

test('a short form names the dates that it doesn’t ask for, but for those that fill themselves in', () => {
  const time = 'timestamp with time zone';
  const columns: TableColumn[] = [
    ...COLUMNS,
    { column_name: 'starts_at', data_type: time, is_nullable: 'YES' },
    { column_name: 'since', data_type: time, is_nullable: 'YES', column_default: 'now()' },
  ];
  const leftOut = (mode: 'simple' | 'advanced') => datesLeftOut(columns, formColumns(columns, mode, true));
  // `made_at` is missing from the short form as well, yet isn't named: only the data type counts
  // here, and that is integer. `since` drops out by its default.
  expect(leftOut('simple').map((column) => column.column_name)).toEqual(['born', 'starts_at']);
  expect(leftOut('advanced')).toEqual([]);
});

test('only what was changed is sent, and clearing a field counts', () => {
  const row = { id: 1, name: 'Ada', born: null, data: '{"n": 12345678901234567890}' };
  // `id` is left out of the values, and `typedChanges` goes by the keys of the values, so it can't
  // be sent. The long number in `data` has more digits than a JavaScript number holds exactly,
  // which is why it is kept and compared as text.
  const values = typedValues(COLUMNS.slice(1), row);
  expect(typedChanges(COLUMNS, values, row)).toEqual({});
  expect(typedChanges(COLUMNS, { ...values, name: '', born: '1815-12-10' }, row)).toEqual({
    name: '',
    born: '1815-12-10',
  });
  // Without a row each field is compared with a blank one, so what was left empty isn't sent.
  expect(typedChanges(COLUMNS, { ...typedValues(COLUMNS, null), name: 'Bo' }, null)).toEqual({ name: 'Bo' });
  // As it is written in much of Europe; a text stays as it is, but for what a spreadsheet puts behind it.
  const typed = { name: '1.2.1990\n', born: '1.2.1990', weight: '12,5', price: '$12,50' };
  // `price` loses its currency sign before its comma is read as a decimal mark: "$12,50" becomes
  // "12,50", then "12.50".
  const columns = [
    ...COLUMNS,
    { column_name: 'weight', data_type: 'numeric(6,2)', is_nullable: 'YES' },
    { column_name: 'price', data_type: 'money', is_nullable: 'YES' },
  ];
  expect(typedChanges(columns, typed, null)).toEqual({
    name: '1.2.1990',
    born: '1990-02-01',
    weight: '12.5',
    price: '12.50',
  });
});

test.each([
  ['24.12.2026 9:30', '2026-12-24 9:30 +01:00'],
  ['2026-07-01', '2026-07-01 +02:00'],
  ['２０２６／１／５ １９：３０', '2026/1/5 19:30 +01:00'],
  ['12/24/2026, 7:30pm', '2026-12-24, 7:30pm +01:00'],
  // Copied from a table.
  ['Jul 24, 2026, 7:30\u202fPM', 'Jul 24, 2026, 7:30 PM +02:00'],
  // What names its zone, or is no time, is the database's to read.
  ['2026-12-24 09:30+09', '2026-12-24 09:30+09'],
  ['2026-12-24T09:30:00Z', '2026-12-24T09:30:00Z'],
  ['tomorrow', 'tomorrow'],
  ['31.11.2026 10:00', '2026-11-31 10:00 +01:00'],
  ['', undefined],
])('a time with a zone that is typed as %j is sent as %j', (starts_at, sent) => {
  // The expected offsets hold for Berlin only: +01:00 in December, +02:00 in July. The offset is
  // that of the typed day, not of the day on which the test runs. For 31 November, `Date` rolls
  // over to 1 December, so the text still gets an offset and goes out with its impossible day.
  vi.stubEnv('TZ', 'Europe/Berlin');
  const columns = [{ column_name: 'starts_at', data_type: 'timestamp with time zone', is_nullable: 'YES' }];
  // Spreading `undefined` adds nothing, so the empty input expects an empty object.
  expect(typedChanges(columns, { starts_at }, null)).toEqual({ ...(sent && { starts_at: sent }) });
  const stored = [{ ...columns[0]!, data_type: 'timestamp without time zone' }];
  // A type without a zone still has its day put year first, but gets no offset.
  expect(typedChanges(stored, { starts_at: '24.12.2026 9:30' }, null)).toEqual({
    starts_at: '2026-12-24 9:30',
  });
  vi.unstubAllEnvs();
});

test('a stored time with a zone is edited as it was typed, and moves into summer as it stands', () => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  const columns = [{ column_name: 'starts_at', data_type: 'timestamp with time zone', is_nullable: 'YES' }];
  const row = { starts_at: '2026-12-24T18:30:00Z' };
  expect(typedValues(columns, row)).toEqual({ starts_at: '2026-12-24 19:30' });
  expect(typedChanges(columns, typedValues(columns, row), row)).toEqual({});
  // The stored time was at +01:00; the new one takes the offset of July, so 19:30 stays 19:30 on
  // the clock.
  expect(typedChanges(columns, { starts_at: '2027-07-01 19:30' }, row)).toEqual({
    starts_at: '2027-07-01 19:30 +02:00',
  });
  // No local time comes of this value, so the field shows the stored text itself.
  const others = { starts_at: 'infinity' };
  expect(typedValues(columns, others)).toEqual(others);
  // Hours and minutes are converted, while the seconds are cut from the stored text. So
  // 18:30:05.123456 keeps all six decimals, of which a `Date` holds three.
  expect(typedValues(columns, { starts_at: '2026-12-24T18:30:05.123456Z' })).toEqual({
    starts_at: '2026-12-24 19:30:05.123456',
  });
  vi.unstubAllEnvs();
});

test.each([
  ['text', '1,250', null],
  ['numeric(6,2)', '12,5', null],
  ['numeric(6,2)', '1,250', 'Year made: “1,250” is no number. Write it like 1000 or 12.5.'],
  ['numeric(6,2)[]', '{12.5,1}', null],
  ['money', '$1,250.00', null],
  ['integer', '', null],
  ['integer', '１２', null],
  ['integer', '1974', null],
  ['integer', '6.5', 'Year made: “6.5” is no whole number. Write it like 1000.'],
  ['boolean', 'Yes', null],
  ['boolean', 'sí', 'Year made: “sí” is neither true nor false.'],
])('a column of type %s gets %j', (data_type, year_made, problem) => {
  // The pattern for numbers must match the whole type, so the array type `numeric(6,2)[]` isn't
  // checked here. "6.5" is read as a number, and is refused for integer because of its point.
  const columns = [{ column_name: 'year_made', data_type, is_nullable: 'YES' }];
  expect(typedProblem(columns, { year_made }, null, 'simple')).toBe(problem);
  // The same text passes when the row already holds it, even "sí" in a boolean column.
  expect(typedProblem(columns, { year_made }, { year_made }, 'simple')).toBeNull();
});

test('a missing value is told by the name of its field', () => {
  const refusal = 'null value in column "name" of relation "cups" violates not-null constraint';
  expect(refusalInWords(refusal, COLUMNS, 'simple')).toBe('Name is required.');
  expect(refusalInWords(refusal, [], 'simple')).toBe(refusal);
});

test('a new table needs names of its own for all it has', () => {
  // First come the underscores, "2024_sales_data", then the digits at the start are cut.
  expect(nameOf('2024 Sales-Data')).toBe('_sales_data');
  const [id, time] = FIRST_COLUMNS;
  // In order: no table name, no columns, two names that are the same in lower case, and a valid
  // table.
  const cases = [
    ['', [id]],
    ['cups', []],
    ['cups', [id, { ...time, name: 'ID' }]],
    ['cups', [id, time]],
  ] as const;
  expect(cases.map(([name, columns]) => isValidTable(name, columns as never))).toEqual([
    false,
    false,
    false,
    true,
  ]);
});

test.each([
  [{ rows: [{ a: 1 }, { b: 2, a: 3 }] }, 2, ['a', 'b']],
  [[{}, {}], 2, []],
  [undefined, 0, []],
  [{ count: 3 }, undefined, undefined],
])('reads the answer %j of a query', (data, count, names) => {
  const rows = rowsOf(data);
  expect([rows?.length, rows ? resultColumns(rows) : undefined]).toEqual([count, names]);
});

test('a number is copied as spreadsheets of this computer write it, and nothing else is touched', () => {
  // Fixes the decimal mark to a comma, whatever the locale of the machine.
  vi.spyOn(Number.prototype, 'toLocaleString').mockReturnValue('0,5');
  const copied = (data_type: string, value: unknown) => copiedNumber(value, { column_name: 'c', data_type });
  expect(copied('numeric', '6.95')).toBe('6,95');
  expect(copied('double precision', -0.5)).toBe('-0,5');
  expect(copied('numeric', null)).toBeUndefined();
  expect(copied('text', '1.2.3')).toBeUndefined();
  vi.restoreAllMocks();
});
