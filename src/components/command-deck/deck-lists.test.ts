/*
 * Checks the pure functions behind the deck's tool search and task list, without drawing anything.
 * Both tests run small inputs through a helper that keeps only labels or titles, so they pin which
 * entries come out and in what order.
 */
import { expect, test } from 'vitest';
import { deckToolCatalogue, findTools } from '@/src/components/console/deck-tools.pure';
import { countTasks, shownTasks } from './deck-tasks.pure';

test('tools are found by name, by what they are for and by their group; a project’s only with a project', () => {
  const labels = (search: string, projectId: string | null = 'p/1') =>
    findTools(deckToolCatalogue(projectId), search).map(({ label }) => label);
  expect(labels(' Keys')).toEqual(['Environment & keys']);
  expect(labels('ACCOUNT')).toHaveLength(5);
  expect(labels('decisions')).toEqual(['Project home']);
  expect(labels('', null)[0]).toBe('Apps');
  // The slash in the id has to be encoded, or it would split the path.
  expect(deckToolCatalogue('p/1')[0]!.href).toBe('/projects/p%2F1/home');
});

test('a task stands where its next step is, the last changed on top; a blank search leaves all', () => {
  // Builds only part of a task; the cast lets it stand in for a whole one.
  const task = (
    title: string,
    status: string,
    updatedAt = '2026-01-01',
    approvalState = 'approved',
    workers: object[] = [],
  ) =>
    ({
      title,
      status,
      updatedAt,
      approvalState,
      work: { workers },
      key: `K-${title}`,
      summary: null,
    }) as never;
  const tasks = [
    // Its plan was put off, and its owner did it themselves.
    task('Old', 'ready', '2026-01-01', 'declined'),
    task('Plan', 'todo', '2026-01-02', 'awaiting'),
    task('New', 'todo', '2026-01-01', 'awaiting', [{ stepId: null, role: 'pm' }]),
    task('Broken', 'failed', '2026-01-03'),
    task('Idea', 'backlog'),
    task('Busy', 'checking'),
  ];
  const titles = (filter: 'all' | 'waiting' | 'working', search = '') =>
    shownTasks<{ title: string } & never>(tasks, filter, search).map(({ title }) => title);
  // New also awaits approval, but it has a worker, so it counts as working.
  expect(titles('waiting')).toEqual(['Broken', 'Plan', 'Old']);
  // Both carry the same date, so this also pins that equal dates keep the given order.
  expect(titles('working')).toEqual(['New', 'Busy']);
  expect(titles('all', '  ')).toHaveLength(6);
  // The title is only 'Idea', so this match comes from the key 'K-Idea'.
  expect(titles('all', 'k-idea')).toEqual(['Idea']);
  expect(countTasks(tasks, 'done')).toBe(0);
});
