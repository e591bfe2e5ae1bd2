/*
 * Checks the labels for ages against one fixed noon in UTC that each case hands over as the
 * present.
 */
import { expect, test } from 'vitest';
import { timeAgo } from './relative-time.pure';

const now = Date.parse('2026-03-01T12:00:00Z');

// The offset puts 13:00+02 at 11:00 UTC, hence one hour.
test.each([
  ['2026-03-01 11:58:30', '1m ago'],
  ['2026-03-01T13:00:00+02', '1h ago'],
  ['2026-03-01T12:30:00Z', 'just now'],
  [new Date(now - 29 * 86_400_000), '29d ago'],
  [now - 370 * 86_400_000, '1y ago'],
  ['soon', '—'],
  ['', '—'],
])('%s is %s', (value, label) => {
  expect(timeAgo(value, now)).toBe(label);
});
