/*
 * Checks which rows talkDays marks as the start of a day and how writtenDay words them, with the
 * clock fixed at noon on January 4, 2027 and the locale fixed to en-US.
 */
import { expect, test } from 'vitest';
import { talkDays, writtenDay } from './talk-days.pure';

test('a talk of several days says where each begins', () => {
  // Months count from 0, so 11 is December. Times are built in local time, as talkDays reads them,
  // so the days hold in whichever zone the test runs.
  const row = (key: string, day: number, hour: number, month = 0, year = 2027) => ({
    key,
    at: new Date(year, month, day, hour).toISOString(),
  });
  const now = new Date(2027, 0, 4, 12).getTime();
  const days = (...rows: Parameters<typeof talkDays>[0]) =>
    [...talkDays(rows, now)].map(([key, day]) => [key, writtenDay(day, now, 'en-US')]);

  expect(days(row('a', 4, 9), row('b', 4, 10))).toEqual([]);
  const old = [row('a', 30, 8, 11, 2026), row('b', 30, 9, 11, 2026)];
  expect(
    days(...old, { key: 'step', at: undefined }, row('c', 2, 7), row('d', 4, 9), row('e', 4, 10)),
  ).toEqual([
    ['a', 'Wednesday, December 30, 2026'],
    ['c', 'Saturday, January 2'],
    ['d', 'Today'],
  ]);
  // An answer that came late stands under its question, above what was asked meanwhile.
  expect(days(row('a', 1, 9), row('answer', 3, 9), row('b', 2, 9)).map(([, day]) => day)).toEqual([
    'Friday, January 1',
    'Sunday, January 3',
    'Saturday, January 2',
  ]);
});
