/*
 * Checks the day groups Today, Yesterday and Earlier against a fixed moment, and which file names
 * the documents and other filters let through.
 */
import { expect, test } from 'vitest';
import type { TaskArtifact } from '@/common/records/ai-agent-task';
import { filterArtifacts, groupByDay } from './artifact-days.pure';

/**
 * The parts are local time, like the moment given to groupByDay, so 23:59 and 00:01 fall on
 * different calendar days in any time zone.
 */
const at = (day: number, hour: number, minute = 0) => new Date(2026, 2, day, hour, minute).toISOString();
const made = (name: string, created_at?: string) => ({ name, created_at }) as TaskArtifact;

test('Files stand under the day they were made on, the newest first', () => {
  const files = [
    made('undated.ts'),
    made('late.md', at(4, 23, 59)),
    made('early.html', at(5, 0, 1)),
    made('noon.csv', at(5, 12)),
    made('old.txt', at(3, 9)),
  ];
  const groups = groupByDay(files, new Date(2026, 2, 5, 18));
  expect(groups.map(({ label, items }) => [label, ...items.map(({ name }) => name)])).toEqual([
    ['Today', 'noon.csv', 'early.html'],
    ['Yesterday', 'late.md'],
    ['Earlier', 'old.txt', 'undated.ts'],
  ]);
  const named = (filter: 'documents' | 'other') => filterArtifacts(files, filter).map(({ name }) => name);
  expect(named('documents')).toEqual(['late.md', 'noon.csv']);
  // Neither early.html nor undated.ts turns up under these two filters.
  expect(named('other')).toEqual(['old.txt']);
});
