/*
 * Pins down the rules behind the form card and the report table with small inputs and exact
 * results. The form half covers which problem a value has, when a conditional field shows, and
 * what a form starts with or sums up to. The table half covers search and the order of sorted
 * rows. Cases run the functions directly, without rendering a card.
 */
import { expect, test } from 'vitest';
import { formProblems, initialFormValues, isShown, readFormFields, summaryOf } from './form-rules.pure';
import { arrangeRows, sortBy } from './report-table.pure';

/**
 * The spread comes last, so a case can replace the type 'text'. The result is the whole list of
 * fields: `formProblems` takes it as it is, other tests pick out the first.
 */
const fieldOf = (field: object) => readFormFields([{ name: 'a', type: 'text', ...field }]);

// Each case holds a field, its value and the expected message. An unticked checkbox, an empty
// selection and 0 satisfy `required`. For '' a length rule speaks before "Required", and a pattern
// is tried on '' but not on undefined. The last field depends on `b`, which has no value, so it is
// hidden and its `required` doesn't count.
test.each([
  [{ required: true }, undefined, 'Required'],
  [{ required: true, validation: { custom_message: 'Say it' } }, '', 'Say it'],
  [{ required: true, validation: { min_length: 3 } }, '', 'Minimum 3 characters'],
  [{ required: true, type: 'checkbox' }, false, undefined],
  [{ required: true, type: 'multi_select' }, [], undefined],
  [{ required: true, type: 'number' }, 0, undefined],
  [{ validation: { pattern: '\\d' } }, '', 'Invalid format'],
  [{ validation: { pattern: '\\d' } }, undefined, undefined],
  [{ validation: { pattern: '^a', max_length: 2 } }, 'abc', 'Maximum 2 characters'],
  [{ validation: { pattern: '(' } }, 'x', expect.stringContaining('can’t be used')],
  [{ type: 'email' }, 'ada@shop', 'Please enter a valid email address'],
  [{ type: 'email' }, '', undefined],
  [{ required: true, conditions: [{ field: 'b', operator: 'not_empty' }] }, '', undefined],
])('a field %j with the value %j: %s', async (field, value, problem) => {
  // Hides vitest's `test` within this callback. Being async, it turns the SyntaxError that `new
  // RegExp('(')` throws into a rejected promise, which `formProblems` has to report as a message.
  const test = async (pattern: string, text: string) => new RegExp(pattern).test(text);
  // `toEqual` rather than `toBe`, because one expected value is a `stringContaining` matcher,
  // which `toBe` wouldn't apply.
  expect((await formProblems(fieldOf(field), { a: value }, test)).a).toEqual(problem);
});

// The columns are the operator, the value in the condition, the value of `b`, and whether the
// field shows. `equals` keeps 1 and '1' apart but compares lists by content, false counts as not
// empty, and an operator nobody knows leaves the field visible.
test.each([
  ['equals', 1, '1', false],
  ['equals', ['x'], ['x'], true],
  ['not_equals', 1, undefined, true],
  ['contains', 'ell', 'hello', true],
  ['contains', 1, 1, false],
  ['not_empty', null, false, true],
  ['not_empty', null, '', false],
  ['some_day', null, null, true],
])('a field that shows when another %s %j, which is %j: %s', (operator, value, other, shown) => {
  const [field] = fieldOf({ conditions: [{ field: 'b', operator, value }] });
  expect(isShown(field!, { b: other })).toBe(shown);
});

test('a form opens again with what was sent, but for its secrets', () => {
  const fields = readFormFields([
    { name: 'city', type: 'text', default_value: 'Rome' },
    { name: 'code', type: 'password' },
    { name: 'food', type: 'multi_select' },
  ]);
  // A slider stands somewhere before anybody has moved it.
  const sliders = readFormFields([
    { name: 'guests', type: 'slider', min: 5 },
    { name: 'tip', type: 'slider', min: 5, default_value: '7' },
    { name: 'age', type: 'slider', max: 20, default_value: 50 },
  ]);
  // Without a default a slider starts at its `min`, the text '7' becomes a number, and 50 is
  // brought down to the `max` of 20.
  expect(initialFormValues(sliders)).toEqual({ guests: 5, tip: 7, age: 20 });
  const options = [{ value: 'a' }, { value: 2 }];
  const choices = readFormFields([
    { name: 'one', type: 'radio', options, default_value: 2 },
    { name: 'gone', type: 'select', options, default_value: 'b' },
    { name: 'some', type: 'multi_select', options, default_value: 'a' },
    { name: 'on', type: 'toggle', default_value: 'true' },
    { name: 'many', type: 'number', default_value: '0' },
    { name: 'none', type: 'number', default_value: '' },
  ]);
  // 'b' is none of the options and '' is no number, so `gone` and `none` get no value. The number
  // 2 matches its option as the text '2', and a lone 'a' becomes a list because the field takes
  // several.
  expect(initialFormValues(choices)).toEqual({ one: '2', some: ['a'], on: true, many: 0 });
  const sent = { city: 'Oslo', code: '••••••', food: ['a', 'b'] };
  // What was sent wins over the default 'Rome'. The password is left out although `sent` has an
  // entry for it.
  expect(initialFormValues(fields, sent)).toEqual({ city: 'Oslo', food: ['a', 'b'] });
  expect(fields.map((field) => summaryOf(field, sent))).toEqual(['Oslo', '••••••', 'a, b']);
});

test('options that an agent wrote as bare words can be read and chosen', () => {
  // The null entry stays in as an option with blank value and label, so four options go in and
  // four come out.
  const [field] = fieldOf({ type: 'radio', options: ['Small', 2, { value: 'l', label: 'Large' }, null] });
  expect(field!.options.map(({ value, label }) => [value, label])).toEqual([
    ['Small', 'Small'],
    ['2', '2'],
    ['l', 'Large'],
    ['', ''],
  ]);
});

test('a table is searched in all its cells, and sorted by what they say', () => {
  const rows = [
    { id: 1, cells: { name: 'Cup', stock: { type: 'badge', value: 'Low' } } },
    { id: 2, cells: { name: 'Bowl', link: { type: 'link', label: 'Low', url: 'x' } } },
    { id: 3, cells: { name: 'Pot', hidden: true, stock: null } },
  ];
  // Searches and sorts the rows in one call and reduces the result to ids, so that both the choice
  // of rows and their order can be compared.
  const ids = (...how: [string, Parameters<typeof arrangeRows>[2]]) =>
    arrangeRows(rows, ...how).map(({ id }) => id);
  // 'low' finds the value of a badge and the label of a link, whatever the case. A boolean cell is
  // searched as the text 'true', so 'yes' finds nothing.
  expect([ids('low', null), ids('TRUE', null), ids('yes', null)]).toEqual([[1, 2], [3], []]);
  // The first sort by a column ascends: Bowl, Cup, Pot. Sorting by the same column again reverses
  // it.
  const once = sortBy('name', null);
  expect([ids('', once), ids('', sortBy('name', once))]).toEqual([
    [2, 1, 3],
    [3, 1, 2],
  ]);
  // A different column starts ascending, even if the sort before it was descending.
  expect(sortBy('stock', sortBy('name', once)).descending).toBe(false);
});

// Each pair is a column as given and as expected. The same mark can mean different things: the dot
// groups thousands in '12.400 €' but is a decimal point in '12.5 %'. In dates the other cells
// settle the order: 17/05/2027 can only put the day first, 05/17/2027 only the month. Versions
// compare part by part, so 1.9.9999 comes before 1.10.1021. 'CUZ' and 'LIM' are ordered by their
// text first, and a blank cell leads.
test.each([
  [
    ['0.5', '0.25', -3, 10, '-20'],
    ['-20', -3, '0.25', '0.5', 10],
  ],
  [
    ['$1,200.50', '$950', '', '-$3'],
    ['', '-$3', '$950', '$1,200.50'],
  ],
  [
    ['1.234,56 €', '49,90 €', '-3 €', '900 €', '1.000 €'],
    ['-3 €', '49,90 €', '900 €', '1.000 €', '1.234,56 €'],
  ],
  [
    ['12.400 €', '95 €', '1.250 €'],
    ['95 €', '1.250 €', '12.400 €'],
  ],
  [
    ['+5,5 %', '-3 %', '0 %', '-10 %'],
    ['-10 %', '-3 %', '0 %', '+5,5 %'],
  ],
  [
    ['S/ 1,350.00', 'S/ 800.00', 'S/ 2,437.50'],
    ['S/ 800.00', 'S/ 1,350.00', 'S/ 2,437.50'],
  ],
  [
    ['US$ 1,350', 'US$ 800', '-US$ 5'],
    ['-US$ 5', 'US$ 800', 'US$ 1,350'],
  ],
  [
    ['LIM 3', 'CUZ 12', 'CUZ 4'],
    ['CUZ 4', 'CUZ 12', 'LIM 3'],
  ],
  [
    ['CHF 1.250,00', 'CHF 900,50'],
    ['CHF 900,50', 'CHF 1.250,00'],
  ],
  [
    ["CHF 1'250.50", 'CHF 900.00', 'CHF 12’000.00'],
    ['CHF 900.00', "CHF 1'250.50", 'CHF 12’000.00'],
  ],
  [
    ['kr 1 234,50', 'kr 900,00', '−kr 5,00'],
    ['−kr 5,00', 'kr 900,00', 'kr 1 234,50'],
  ],
  [
    ['12.5 %', '12.25 %', '9 %'],
    ['9 %', '12.25 %', '12.5 %'],
  ],
  [
    ['Room 10', 'Room 9', '8'],
    ['8', 'Room 9', 'Room 10'],
  ],
  [
    ['01.02.2026', '31.1.2026', '05.12.2025 12:00'],
    ['05.12.2025 12:00', '31.1.2026', '01.02.2026'],
  ],
  [
    ['02/06/2027', '17/05/2027', '3/05/2027'],
    ['3/05/2027', '17/05/2027', '02/06/2027'],
  ],
  [
    ['06/02/2027', '05/17/2027', '12/24/2026'],
    ['12/24/2026', '05/17/2027', '06/02/2027'],
  ],
  [
    ['1.10.1021', '1.9.9999'],
    ['1.9.9999', '1.10.1021'],
  ],
  [
    ['2026-10-01', '2026-09-30'],
    ['2026-09-30', '2026-10-01'],
  ],
])('a column of %j is sorted by size', (cells, sorted) => {
  const rows = cells.map((value) => ({ cells: { value } }));
  const found = arrangeRows(rows, '', { key: 'value', descending: false });
  // Compares the cells themselves, so sorting may read '12.400 €' as a number but must hand back
  // the text unchanged.
  expect(found.map((row) => row.cells.value)).toEqual(sorted);
});
