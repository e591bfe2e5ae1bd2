/** Where a task or a step of a plan can stand. */
const STATUSES = [
  'backlog',
  'todo',
  'working',
  'checking',
  'failed',
  'ready',
  'accepted',
  'archived',
] as const;
export type TaskStatus = (typeof STATUSES)[number];

type Word = string | null | undefined;

/** Some rows have words of older versions. */
export const anyStatusOf = (...words: (TaskStatus | 'done' | 'completed' | 'blocked' | 'cancelled')[]) => {
  const all: ReadonlySet<Word> = new Set(words);
  return (status: Word): boolean => all.has(status);
};

/** Its agent has done it. */
export const isFinished = anyStatusOf('ready', 'accepted', 'archived', 'done', 'completed');
/** The owner has put it away, whatever was still to be done. */
export const isClosed = anyStatusOf('accepted', 'archived');
export const OPEN_STATUSES = STATUSES.filter((status) => !isClosed(status));
/** So its row says; `work` knows whether anybody is left who does it. */
export const isInProgress = anyStatusOf('working', 'checking');
export const hasBrokenOff = anyStatusOf('failed', 'blocked', 'cancelled');
