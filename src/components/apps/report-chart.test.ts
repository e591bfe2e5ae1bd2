/*
 * Checks the pure report helpers with small tables of figures: costs go through barsOf, and its
 * bars go on to countLine, so that the widths and the sentence above them are tested as a pair.
 * The other tests cover number formatting, file names and the wording of ages.
 */
import { expect, test } from 'vitest';
import { writtenAgo } from '@/common/text/relative-time.pure';
import { barsOf, countLine, exportName, formatCell } from './report-chart.pure';

/**
 * Turns bare costs into one-column rows; null stands for a missing figure.
 */
const bars = (...costs: (number | null)[]) =>
  barsOf({ chart: { labelKey: 'name', valueKey: 'cost' }, rows: costs.map((cost) => ({ name: 'A', cost })) });

// In [-5, 10] the top is 10, and -5 / 10 = -0.5 is raised to 0. With [-5, -2] the top stays at 0,
// which gives 0 without dividing.
test.each([
  [[1200, 0, null], [1, 0, null], '1 of 3 rows have no figure yet — those are drawn hollow, not at zero.'],
  [[null, null], [null, null], 'None of the 2 rows has a figure yet.'],
  [[0, 0], [0, 0], '2 rows.'],
  [[-5, 10], [0, 1], '2 rows.'],
  [[-5, -2], [0, 0], '2 rows.'],
  [[], [], 'Nothing to chart.'],
])('%j is drawn as %j', (costs, fractions, line) => {
  const drawn = bars(...costs);
  expect([drawn.map(({ fraction }) => fraction), countLine(drawn)]).toEqual([fractions, line]);
});

test('a year stays a year among figures', () => {
  // Grouping starts at five digits, hence 2024 without a comma.
  const shown = [2024, 12_400.5, 0.000_15].map((value) => formatCell(value, {}));
  expect(shown).toEqual(['2024', '12,400.5', '0.00015']);
});

test('a report’s file name and age', () => {
  expect(exportName({ id: 'x', title: ' Sales  in May! ' })).toBe('Sales-in-May.csv');
  expect(exportName({ id: 'x', title: '✓' })).toBe('report.csv');
  // Halves round up: 90 minutes is 1.5 hours and reads as 2.
  const minutes = [0.4, 0.5, 90, 60 * 36];
  expect(minutes.map((ago) => writtenAgo(0, ago * 60_000))).toEqual([
    'written just now',
    'written 1 minute ago',
    'written 2 hours ago',
    'written 2 days ago',
  ]);
});
