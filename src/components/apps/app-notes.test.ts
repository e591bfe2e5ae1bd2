/*
 * Checks how notesOnApp picks, orders and limits the steps about an app. A small builder makes
 * task records through the real schema, so the same kind of record stands for tasks and for steps.
 * The minute given to it decides the order, and 0 leaves the record without a time.
 */
import { expect, test } from 'vitest';
import { ProjectTask } from '@/common/records/project-task';
import { readAs } from '@/common/records/schema';
import { notesOnApp } from './app-notes.pure';

const row = (id: string, minute: number, ...apps: string[]): ProjectTask =>
  readAs(ProjectTask, {
    id,
    title: id,
    status: 'ready',
    updated_at: minute ? `2026-05-04T10:${String(minute).padStart(2, '0')}:00Z` : undefined,
    targets: apps.map((appId) => ({ kind: 'app', appId })),
  })!;

test('an app’s notes are the steps about it, the last touched first; a step without a target follows its task', () => {
  const steps = [row('own', 3, 'shop'), row('other', 9, 'blog'), row('undated', 0, 'shop'), row('silent', 5)];
  const plans = [
    { task: row('task', 1, 'shop', 'blog'), steps },
    { task: row('far', 1, 'blog'), steps: [row('unrelated', 8)] },
  ];
  // "silent" has no target and follows its task to "shop", while "unrelated" follows its own to
  // "blog" and drops out. Minute 5 comes before 3, and the undated step goes last.
  expect(notesOnApp(plans, 'shop').map(({ row: { id } }) => id)).toEqual(['silent', 'own', 'undated']);
  // Thirteen steps are one more than the limit of twelve, so s0, the oldest, is cut and s12 leads.
  const many = Array.from({ length: 13 }, (_, index) => row(`s${index}`, index + 1, 'shop'));
  expect(notesOnApp([{ task: row('task', 1), steps: many }], 'shop').map(({ row: { id } }) => id)).toEqual(
    many
      .slice(1)
      .map(({ id }) => id)
      .reverse(),
  );
});
