/*
 * Checks that a turn beyond the last time a Date can hold is undefined.
 */
import { expect, test } from 'vitest';
import { nextTurn } from './interval-cron.pure';

test.each(['minutes', 'hours', 'days'] as const)('a job of endless %s has no next turn', (unit) => {
  expect(nextTurn({ value: 1e14, unit, hour: 9, since: 0 })).toBe(undefined);
});
