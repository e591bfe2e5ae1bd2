/*
 * Pins the countdown and the one-line summaries with small tables of input and expected text. The
 * clock is worked out from a fixed start, so the results don't depend on when the tests run.
 */
import { expect, test } from 'vitest';
import { requestAnswerSummary, timeLeft } from './request-lifecycle.pure';

const created_at = '2026-01-02T10:00:00.000Z';
const after = (seconds: number) => Date.parse(created_at) + seconds * 1000;

// Seconds are rounded down: at 64.5 half a second remains, which becomes 0 and shows nothing. At
// 900 the difference is negative.
test.each([
  [0, '1:05'],
  [6, '59s'],
  [64.5, null],
  [900, null],
])('%s seconds into a request of 65 seconds: %s', (seconds, shown) => {
  expect(timeLeft({ status: 'pending', timeout_seconds: 65, created_at }, after(seconds))).toBe(shown);
});

test('nothing runs down for an answered request, or without a limit', () => {
  expect(timeLeft({ status: 'responded', timeout_seconds: 65, created_at }, after(0))).toBeNull();
  expect(timeLeft({ status: 'pending', timeout_seconds: null, created_at }, after(0))).toBeNull();
});

// The 81 characters are one more than the limit, so the cut and its dots must appear.
test.each([
  ['approval', { approved: false, message: 'Too dear' }, 'Rejected: Too dear'],
  ['input', { value: 'x'.repeat(81) }, `${'x'.repeat(80)}...`],
  ['input', {}, 'Responded'],
  ['choice', { selected: ['a', 'b'] }, 'a, b'],
  ['decision', { action: 'pick', value: 'use_both', selected: ['a'] }, 'Use both (a)'],
  ['auth', null, 'Responded'],
] as const)('%s answered with %j reads "%s"', (type, response, line) => {
  expect(requestAnswerSummary({ type, response: response as never })).toBe(line);
});
