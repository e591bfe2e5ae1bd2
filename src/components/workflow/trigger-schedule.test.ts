import { expect, test } from 'vitest';
import {
  describeTriggerSchedule,
  FIRST_CHOICE,
  type ScheduleChoice,
  scheduleCron,
  scheduleName,
  scheduleProblem,
} from './trigger-schedule.pure';

test.each([
  ['*/1 * * * *', 'Every minute'],
  ['*/15 * * * *', 'Every 15 minutes'],
  ['0 * * * *', 'Every hour'],
  ['15 */3 * * *', 'Every 3 hours at :15'],
  ['0 9 * * *', 'Daily at 09:00'],
  ['5 9 */1 * *', 'Every day at 09:05'],
  ['0 9 */7 * *', 'Every 7 days from the 1st of each month at 09:00'],
  ['0 9 * * 1-5', 'Monday to Friday at 09:00'],
  ['0 9 * * 7,2', 'Every Sunday, Tuesday at 09:00'],
  // What the words can't hold stands as it is written.
  ...['*/15 * * * 1-5', '0 9 * 6 *', '0 9 1 * 1', '0,30 9 * * *', '0 9 * *'].map((cron) => [cron, cron]),
  ['  ', 'No schedule set'],
])('the schedule %s is told as "%s"', (cron, words) => {
  expect(describeTriggerSchedule(cron)).toBe(words);
});

test.each<[Partial<ScheduleChoice>, string, string]>([
  [{ unit: 'minutes', interval: 15 }, '*/15 * * * *', 'Every 15 minutes'],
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
  expect(scheduleProblem('0 9 30 2 *')).toContain('no next time');
  expect(scheduleProblem('at nine')).toContain('no schedule');
  expect(scheduleProblem('0 9 * * *', 'Mars')).toContain('no time zone');
});
