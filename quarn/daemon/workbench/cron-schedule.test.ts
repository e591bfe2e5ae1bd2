/*
 * Pins down how five-field cron expressions are read, searched for run times and put into words,
 * and how a schedule plan is built from them. Most cases are table rows that go through one shared
 * assertion, so a new case is usually just a new row. Times are written as short UTC texts, turned
 * into dates on the way in and cut back to minutes on the way out. The plan cases share one fixed
 * present time, so the clock has no say in them.
 */
import { expect, test } from 'vitest';
import { describeCron, isValidCron, nextRun, parseCron, upcomingRuns } from './cron-schedule';
import { buildSchedulePlan } from './schedule-plan';

/**
 * Without the Z, a text with a time would be read in the zone of the computer that runs the tests.
 */
const at = (text: string) => new Date(`${text}Z`);
const said = (date: Date | null) => date?.toISOString().slice(0, 16) ?? null;

// The start is exclusive and lists are sorted first: from 09:10, "30,0" gives 09:00, which is
// past, then 09:30. "0-6" names all weekdays but isn't a star, so either day field is enough and
// the 21st matches.
test.each([
  ['0 7 * * *', '2026-08-20T06:00', '2026-08-20T07:00'],
  // The run of this minute has begun already.
  ['0 7 * * *', '2026-08-20T07:00:30', '2026-08-21T07:00'],
  ['30,0 9-11/2 * * *', '2026-08-20T09:10', '2026-08-20T09:30'],
  ['59 23 31 12 *', '2026-12-31T23:59', '2027-12-31T23:59'],
  // Two fields that both name days mean either of them, also when one of them names all.
  ['0 0 1 * 1', '2026-08-20T00:00', '2026-08-24T00:00'],
  ['0 0 1 * 0-6', '2026-08-20T00:00', '2026-08-21T00:00'],
  ['0 0 */2 * *', '2026-08-31T00:00', '2026-09-01T00:00'],
  ['0 0 29 2 *', '2026-01-01T00:00', '2028-02-29T00:00'],
  ['0 0 30 2 *', '2026-01-01T00:00', null],
])('%s after %s runs at %s', (expression, from, next) => {
  expect(said(nextRun(expression, at(from)))).toBe(next);
});

test('several runs follow one another, as many as there are', () => {
  // Each run found is where the search for the next begins, so an inclusive start would repeat the
  // first one.
  const weekly = upcomingRuns('0 7 * * 1', at('2026-08-20T00:00'), 3).map(said);
  expect(weekly).toEqual(['2026-08-24T07:00', '2026-08-31T07:00', '2026-09-07T07:00']);
  expect(upcomingRuns('0 0 30 2 *', at('2026-01-01T00:00'))).toEqual([]);
});

test.each([
  ['0 7 * *', 'expected 5 fields (minute hour day month weekday), got 4'],
  ['0 25 * * *', '"25" is out of range (0-23)'],
  ['0 0 0 * *', '"0" is out of range (1-31)'],
  ['0 0 * * 7', '"7" is out of range (0-6)'],
  ['9-5 * * * *', '"9-5" is out of range (0-59)'],
  ['*/0 * * * *', 'invalid step in "*/0"'],
  ['1-x * * * *', 'invalid range in "1-x"'],
  ['0 0 * * MON', 'invalid value "MON"'],
  ['1,,2 * * * *', 'invalid value ""'],
])('refuses %s', (expression, message) => {
  expect(() => parseCron(expression)).toThrow(message);
  expect(isValidCron(expression)).toBe(false);
});

test.each([
  ['* * * * *', 'Every minute'],
  ['*/1 * * * *', 'Every minute'],
  ['*/15 * * * *', 'Every 15 minutes'],
  ['5 * * * *', 'Hourly at :05'],
  ['0 7 * * *', 'Daily at 07:00 UTC'],
  ['0 7 * * 1', 'Every Monday at 07:00 UTC'],
  ['0 3 1 * *', 'Monthly on day 1 at 03:00 UTC'],
])('%s reads "%s"', (expression, words) => {
  expect(describeCron(expression)).toBe(words);
});

test.each(['0 3 1,15 * 2', '0 */2 * * *', '*/45 * * * *', '0 7 * 6 *', '0 0 */2 * *', 'not a cron'])(
  'puts %s into no words that could mislead',
  (expression) => expect(describeCron(expression)).toBe(expression),
);

const NOW = at('2026-08-20T06:00');
const declaring = (...schedules: unknown[]) =>
  JSON.stringify({ crons: schedules.map((schedule) => ({ path: '/run', schedule })) });
test.each([
  ['what runs is what is set', declaring('0 7 * * *'), ' 0 7 * * * ', { notes: [], mismatch: false }],
  [
    'set, but never wired',
    null,
    '0 7 * * *',
    { entries: [{ source: 'config', path: null }], mismatch: false },
  ],
  ['unreadable', declaring('every morning', ' ', 3), null, { entries: [{ valid: false, next: [] }] }],
  [
    'never',
    declaring('0 0 30 2 *'),
    null,
    { notes: ['"0 0 30 2 *" is valid but has no run time in the next four years.'] },
  ],
  [
    'no file that can be read',
    '{ not json',
    null,
    { entries: [], notes: [expect.stringMatching(/^No schedule/)] },
  ],
])('a plan: %s', (_, vercelJson, configured, plan) => {
  // Only the properties a row names are compared, but arrays must agree in length: the blank and
  // the number in "unreadable" may add no entries.
  expect(buildSchedulePlan({ vercelJson, configured, now: NOW })).toMatchObject(plan);
});
