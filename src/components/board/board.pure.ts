import type { ProjectTask } from '@/common/records/project-task';
import { BOARD_COLUMNS, isUndecided, STATUS_LABEL } from '@/common/tasks/task-vocabulary.pure';

/** Plans that wait for the owner stand in front of all others, whatever their status is. */
export const AWAITING = 'awaiting';
export const COLUMNS = [AWAITING, ...BOARD_COLUMNS] as const;
export type ColumnId = (typeof COLUMNS)[number];

export const boardColumnLabel = (id: ColumnId) => (id === AWAITING ? 'Awaiting approval' : STATUS_LABEL[id]);

/**
 * A plan that has run out is its owner's to review and accept, and to put off where steps of it failed: from anywhere else
 * its card comes back by itself. One can always put a card down where it was.
 */
export function mayStandIn(column: ColumnId, { status, subtaskTotal, subtaskDone }: ProjectTask): boolean {
  if (column === AWAITING) return false;
  if (subtaskTotal === 0 || [status, 'ready', 'accepted'].includes(column)) return true;
  if (subtaskDone === subtaskTotal) return false;
  return status !== 'failed' || column === 'backlog' || column === 'todo';
}

export interface Priority {
  label: string;
  /** How many of the four bars are lit. */
  bars: number;
  tone: 'danger' | 'attention' | 'quiet' | null;
}

/** The most urgent first. */
const PRIORITIES: Readonly<Record<string, Priority>> = {
  urgent: { label: 'Urgent', bars: 4, tone: 'danger' },
  high: { label: 'High', bars: 3, tone: 'attention' },
  normal: { label: 'Normal', bars: 2, tone: null },
  low: { label: 'Low', bars: 1, tone: 'quiet' },
};
const ORDER = Object.keys(PRIORITIES);

const known = (priority: string | null) =>
  priority && Object.hasOwn(PRIORITIES, priority) ? priority : 'normal';
export const priorityOf = (priority: string | null): Priority => PRIORITIES[known(priority)]!;

/** The tasks of each column, the urgent ones on top. `moved` has those that were just put elsewhere. */
export function boardOf(
  tasks: readonly ProjectTask[],
  moved: ReadonlyMap<string, string>,
): Record<ColumnId, ProjectTask[]> {
  const board = Object.fromEntries(COLUMNS.map((id) => [id, [] as ProjectTask[]])) as Record<
    ColumnId,
    ProjectTask[]
  >;
  for (const task of tasks) {
    const status = moved.get(task.id) ?? task.status;
    const column = isUndecided({ ...task, status }) ? AWAITING : status;
    if (Object.hasOwn(board, column)) board[column as ColumnId].push({ ...task, status });
  }
  const rank = ({ priority }: ProjectTask) => ORDER.indexOf(known(priority));
  for (const column of Object.values(board)) column.sort((a, b) => rank(a) - rank(b));
  return board;
}
