/*
 * Checks the two rules of the board that need no page: which column a task is shown in and in what
 * order, and which columns take a card that is put down. Tasks are made by reading plain records
 * through the schema, with only the fields that matter to a case. The first test compares a whole
 * board at once, the second runs one card against every column.
 */
import { expect, test } from 'vitest';
import { ProjectTask } from '@/common/records/project-task';
import { readAs } from '@/common/records/schema';
import { boardOf, COLUMNS, mayStandIn } from './board.pure';

/**
 * The exclamation mark quiets the type checker only; a record that the schema refuses would show
 * up later, in the test itself.
 */
const task = (id: string, fields: object) => readAs(ProjectTask, { id, ...fields })!;

// 'critical' is no known priority and ranks as normal, like a missing one, so 'parked' and 'odd'
// keep their given order between 'urgent' and 'low'. 'archived' has no column, so 'old' is left
// out.
test('each task stands in one column, the urgent ones on top', () => {
  const board = boardOf(
    [
      task('plan', { status: 'todo', approval_state: 'awaiting' }),
      task('parked', { status: 'todo', approval_state: 'declined' }),
      task('odd', { status: 'todo', priority: 'critical' }),
      task('low', { status: 'todo', priority: 'low' }),
      task('urgent', { status: 'todo', priority: 'urgent' }),
      task('moved', { status: 'working' }),
      task('old', { status: 'archived' }),
      task('unplanned', { status: 'accepted', approval_state: 'awaiting' }),
      task('done at once', { status: 'ready', approval_state: 'awaiting' }),
      task('put off, then done', { status: 'ready', approval_state: 'declined' }),
      task('done, then planned', { status: 'ready', approval_state: 'awaiting', subtaskTotal: 1 }),
    ],
    new Map([['moved', 'ready']]),
  );
  // Drops empty columns and reduces tasks to their ids, so the expectation names only what is
  // shown.
  const shown = Object.entries(board).flatMap(([column, tasks]) =>
    tasks.length > 0 ? [[column, tasks.map(({ id }) => id)]] : [],
  );
  // The order of ids within a column counts here, the order of the columns doesn't.
  expect(Object.fromEntries(shown)).toEqual({
    awaiting: ['plan', 'done, then planned'],
    todo: ['urgent', 'parked', 'odd', 'low'],
    ready: ['moved', 'done at once', 'put off, then done'],
    accepted: ['unplanned'],
  });
});

test.each([
  ['without a plan', {}, COLUMNS.slice(1)],
  ['half done', { subtaskTotal: 2, subtaskDone: 1 }, COLUMNS.slice(1)],
  ['carried out', { subtaskTotal: 2, subtaskDone: 2 }, ['ready', 'accepted']],
  [
    'carried out, with somebody at work on it again',
    { subtaskTotal: 2, subtaskDone: 2, status: 'working' },
    ['working', 'ready', 'accepted'],
  ],
  [
    'with a step that failed',
    { subtaskTotal: 2, subtaskDone: 1, status: 'failed' },
    ['backlog', 'todo', 'failed', 'ready', 'accepted'],
  ],
])('a card is taken only where it stays: %s', (_, counts, expected) => {
  // The row's fields are spread last, so a status given there replaces 'ready'. The filter keeps
  // the order of COLUMNS, and the expected lists have to follow it.
  const carried = task('boat', { status: 'ready', ...counts });
  expect(COLUMNS.filter((column) => mayStandIn(column, carried))).toEqual(expected);
});
