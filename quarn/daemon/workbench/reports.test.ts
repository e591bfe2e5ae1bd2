/*
 * Hands JSON text straight to the readers of reports and walkthroughs, so no files are needed.
 * What a reader returns then goes on to `knownCount` or `walkthroughCaption`. Unusable input has
 * to come back as a note, not as an exception.
 */
import { expect, test } from 'vitest';
import { knownCount, readReport } from './reports';
import { readWalkthrough, walkthroughCaption } from './walkthrough';

const read = (value: unknown) => readReport('sales', JSON.stringify(value));

test('a figure that is missing is never 0', () => {
  const costs = [null, 1200, 0, '', ' ', true, [1, 2], { a: 1 }];
  // Eight costs and the row without one make nine rows; `null`, `'x'` and `[1]` are no records and
  // are dropped.
  const view = read([...costs.map((cost) => ({ name: ' A ', cost })), { name: 'B' }, null, 'x', [1]]);
  expect(view.rows.map(({ cost }) => cost)).toEqual([
    null,
    1200,
    0,
    null,
    null,
    'yes',
    '[2 items]',
    '[object]',
    null,
  ]);
  expect(view).toMatchObject({ title: 'sales', chart: { labelKey: 'name', valueKey: 'cost' }, notes: [] });
  // Only 1200 and 0 are numbers. The other seven count as missing, even those shown as words such
  // as "yes".
  expect(knownCount(view)).toEqual({ known: 2, missing: 7 });
});

const ROWS = [{ name: 'A', cost: 1 }];
// Each case gives the input, then the expected column keys, chart and notes.
test.each([
  ['declared columns are all there are', { columns: [{ key: 'name' }], rows: ROWS }, ['name'], null, []],
  ['words alone have no chart', [{ a: 'x', b: 'y' }], ['a', 'b'], null, []],
  [
    'a chart of a column that isn’t there',
    { rows: ROWS, chart: { x: 'name', y: 'price' } },
    ['name', 'cost'],
    null,
    ['The chart names a column "price" that this report does not have.'],
  ],
  [
    'a chart of words',
    { rows: ROWS, chart: { labelKey: 'cost', valueKey: 'name' } },
    ['name', 'cost'],
    null,
    ['"name" is not a number column, so it cannot be charted.'],
  ],
  ['nothing yet', { rows: [] }, [], null, ['This report has no rows yet.']],
  [
    'too many rows',
    Array.from({ length: 600 }, () => ({ a: 1 })),
    ['a'],
    null,
    ['Showing the first 500 of 600 rows. Export to see all of them.'],
  ],
])('%s', (_, value, columns, chart, notes) => {
  const view = read(value);
  expect([view.columns.map(({ key }) => key), view.chart, view.notes]).toEqual([columns, chart, notes]);
});

test('a broken file says so, however long it is', () => {
  // The second text never closes its string, so the parser has to get through 100,000 escaped
  // quotes before it can fail.
  for (const text of ['{oops', `{"id": 1234567890123456789, "said": "${'\\"a'.repeat(100_000)}`])
    expect(readReport('x', text).notes[0]).toContain('not valid JSON');
  expect(readReport('x', ' ').notes[0]).toContain('is empty');
});

test('a walk through an app never leaves it', () => {
  // `cart` gains its leading slash. `//evil.test` starts with one too, but a browser reads it as
  // another host. The 5 is dropped without a note.
  const steps = ['/', { path: 'cart', title: 'The cart' }, { route: 'https://evil.test' }, '//evil.test', 5];
  const found = readWalkthrough(JSON.stringify({ title: ' Placing an order ', steps }));
  expect(found).toMatchObject({
    title: 'Placing an order',
    steps: [
      { route: '/', caption: '/' },
      { route: '/cart', caption: 'The cart' },
    ],
    notes: ['"https://evil.test"', '"//evil.test"'].map(
      (named) => `${named} isn't a page on this app, so it was left out.`,
    ),
  });
  expect(walkthroughCaption(found, 0)).toContain('Press Capture');
  expect(walkthroughCaption(found, 1)).toBe(
    '1 of 2 pages, photographed just now. These are screenshots, not a recording.',
  );
  const long = readWalkthrough(JSON.stringify(Array(17).fill('/')));
  // Of 17 steps 12 are kept, and one note tells of the cut.
  expect([long.steps.length, long.notes]).toEqual([12, [expect.stringContaining('first 12 steps')]]);
  expect(walkthroughCaption(readWalkthrough(undefined), 0)).toContain('`walkthrough.json`');
  // Text that is there but unusable still counts as declared, with exactly one note.
  for (const text of ['', '{oops', '{"steps":[]}'])
    expect(readWalkthrough(text)).toMatchObject({ declared: true, notes: [expect.any(String)] });
});
