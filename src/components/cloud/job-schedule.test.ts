/*
 * Checks the texts and tones of scheduled jobs, along with the relative time labels they are built
 * from. Everything is measured from one fixed moment, so the results don't depend on when the
 * tests run. The plans are made by small factories that start from a healthy daily entry, and each
 * case changes only what it is about.
 */
import { expect, test } from 'vitest';
import type { ScheduleEntry, SchedulePlan } from '@/common/apps/schedule';
import { agoLabel, untilLabel } from '@/common/text/relative-time.pure';
import { fireTimeLabel, lastRunLine, nextLine, scheduleHeadline, scheduleTone } from './job-schedule.pure';

/**
 * A Sunday at noon UTC, which is why the expected label below begins with "Sun 1 Mar".
 */
const now = Date.parse('2026-03-01T12:00:00Z');
const SECOND = 1000;
const HOUR = 3600 * SECOND;

// The third case is 59.75 minutes: under an hour, so minutes are chosen, and then rounded to 60
// instead of becoming "1 hour".
test.each([
  [30 * SECOND, 'in under a minute', '30 s ahead'],
  [90 * SECOND, 'in 2 minutes', 'halves go up'],
  [HOUR - 15 * SECOND, 'in 60 minutes', 'the unit is chosen before the count is rounded'],
  [23.7 * HOUR, 'in 24 hours', 'the same for hours'],
  [-SECOND, 'now', 'past'],
])('%i ms from now is "%s": %s', (ahead, words) => expect(untilLabel(now + ahead, now)).toBe(words));

test('a last run is told by its age and outcome', () => {
  // 36 hours are 1.5 days, and halves go up, hence "2 days ago".
  const run = { at: new Date(now - 36 * HOUR).toISOString(), ok: false, status: null, error: null };
  expect(lastRunLine(run, now).text).toBe('Ran on demand 2 days ago — failed: it did not answer');
  expect(lastRunLine({ ...run, status: 500 }, now).text).toContain('the job answered 500');
  expect(lastRunLine({ ...run, ok: true }, now)).toMatchObject({ tone: 'passed' });
  expect(lastRunLine(null, now).tone).toBe('idle');
  // A moment that lies ahead, as with clocks that differ a little, isn't told as a negative age.
  expect(agoLabel(now + HOUR, now)).toBe('just now');
});

test('a plan is summed up by what needs its owner first', () => {
  const entry = (more: Partial<ScheduleEntry>): ScheduleEntry => ({
    path: '/api/report',
    expression: '0 7 * * *',
    description: 'Daily at 07:00 UTC',
    valid: true,
    next: ['2026-03-02T07:00:00.000Z'],
    source: 'vercel.json',
    ...more,
  });
  const plan = (...entries: ScheduleEntry[]): SchedulePlan => ({
    entries,
    configured: null,
    mismatch: false,
    notes: [],
  });
  // Invalid and without times, so it affects the tone but adds nothing to the next run.
  const broken = entry({ valid: false, next: [] });
  const earlier = entry({ next: ['2026-03-01T13:00:00.000Z'] });
  const facts = [
    plan(),
    plan(entry({})),
    plan(entry({ source: 'config' })),
    plan(entry({}), earlier, broken),
  ];
  expect(facts.map((one) => [scheduleHeadline(one), scheduleTone(one)])).toEqual([
    ['No schedule yet', 'idle'],
    ['Daily at 07:00 UTC', 'passed'],
    ['Daily at 07:00 UTC', 'attention'],
    ['2 schedules', 'failed'],
  ]);
  // The 13:00 run comes from the second entry, so it is time and not the order of entries that
  // decides.
  expect(nextLine(facts[3]!, now)).toBe('Sun 1 Mar, 13:00 UTC · in 1 hour');
  expect(fireTimeLabel('soon')).toBe('soon');
});
