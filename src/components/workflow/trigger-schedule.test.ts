/*
 * Checks the road from a person's choice to cron text, from cron text to words, and when a
 * schedule is refused. The first table feeds cron straight to describeTriggerSchedule. The second
 * checks scheduleCron and scheduleName on the same choice, so a change that moves one without the
 * other shows up. The last test asks scheduleProblem for null or a reason.
 */
import { expect, test } from 'vitest';
import { describeTriggerSchedule } from './schedule-words.pure';
import {
  FIRST_CHOICE,
  type ScheduleChoice,
  scheduleCron,
  scheduleName,
  scheduleProblem,
} from './trigger-schedule.pure';

// Weekdays may come as numbers or names, in lists and ranges: `7,tue` is told as Sunday and
// Tuesday, since 7 means Sunday as 0 does.
test.each([
  ['*/1 * * * *', 'Every minute'],
  ['*/15 * * * *', 'Every 15 minutes'],
  ['0 * * * *', 'Every hour'],
  ['15 */3 * * *', 'Every 3 hours at :15'],
  ['0 9 * * *', 'Daily at 09:00'],
  ['5 9 */1 * *', 'Every day at 09:05'],
  ['0 9 */7 * *', 'Every 7 days from the 1st of each month at 09:00'],
  ['* * * * *', 'Every minute'],
  ['0,30 * * * *', 'Every hour at :00 and :30'],
  ['0 8,12,18 * * *', 'Daily at 08:00, 12:00 and 18:00'],
  ['*/10 9 * * *', 'Every 10 minutes from 09:00 to 09:59'],
  ['0 9 * * 1-5', 'Monday to Friday at 09:00'],
  ['0 9 * * 7,tue', 'Every Sunday and Tuesday at 09:00'],
  ['0 9-17 * * MON-FRI', 'Monday to Friday, every hour from 09:00 to 17:00'],
  ['0 9-17/4 1,15 * *', 'Monthly on days 1 and 15 at 09:00, 13:00 and 17:00'],
  ['*/15 * * 6-8 *', 'In June to August, every 15 minutes'],
  // What the words can't hold stands as it is written.
  ...['*/5 */2 * * *', '0 9 1 * 1', '0 9 L * *', '0 9 * *', '@daily'].map((cron) => [cron, cron]),
  ['  ', 'No schedule set'],
])('the schedule %s is told as "%s"', (cron, words) => {
  expect(describeTriggerSchedule(cron)).toBe(words);
});

test.each<[Partial<ScheduleChoice>, string, string]>([
  [{ unit: 'minutes', interval: 15 }, '*/15 * * * *', 'Every 15 minutes'],
  [{ unit: 'minutes' }, '*/1 * * * *', 'Every 1 minute'],
  [{ unit: 'hours', interval: 2, minute: 5 }, '5 */2 * * *', 'Every 2 hours at :05'],
  [{ minute: 5 }, '5 9 */1 * *', 'Every day at 09:05'],
  [{ unit: 'weekdays', hour: 8 }, '0 8 * * 1-5', 'Monday to Friday at 08:00'],
  [{ interval: 7, weekday: 3 }, '0 9 * * 3', 'Every Wednesday at 09:00'],
  [{ custom: true, cron: ' 0 1 1 * * ' }, '0 1 1 * *', 'Schedule (0 1 1 * *)'],
  [{ custom: true }, '0 9 */1 * *', 'Every day at 09:00'],
])('%o runs at %s', (choice, cron, name) => {
  const chosen = { ...FIRST_CHOICE, ...choice };
  expect([scheduleCron(chosen), scheduleName(chosen)]).toEqual([cron, name]);
});

test('a schedule that would start nothing is refused with the reason', () => {
  expect(scheduleProblem('0 9 * * 1-5', 'Europe/Paris')).toBeNull();
  // 30 February is well-formed cron that no date meets, so it parses and then has no next run. `at
  // nine` already fails in parsing.
  expect(scheduleProblem('0 9 30 2 *')).toContain('no next time');
  expect(scheduleProblem('at nine')).toContain('no schedule');
  // The cron is valid here: scheduleProblem tries it again without the zone, finds nothing wrong,
  // and so names the zone as the reason.
  expect(scheduleProblem('0 9 * * *', 'Mars')).toContain('no time zone');
});
