/** Where a task or a step of a plan can stand. */
export type TaskStatus =
  'backlog' | 'todo' | 'working' | 'checking' | 'failed' | 'ready' | 'accepted' | 'archived';

type Word = string | null | undefined;

/** Some rows have words of older versions. */
const anyOf = (...words: (TaskStatus | 'done' | 'blocked' | 'cancelled')[]) => {
  const all: ReadonlySet<Word> = new Set(words);
  return (status: Word): boolean => all.has(status);
};

/** Its agent has done it; what waited for it may start. */
export const isFinished = anyOf('ready', 'accepted', 'archived', 'done');
/** The owner has put it away, whatever was still to be done. */
export const isClosed = anyOf('accepted', 'archived');
/** So its row says; `work` knows whether anybody is left who does it. */
export const isInProgress = anyOf('working', 'checking');
export const hasBrokenOff = anyOf('failed', 'blocked', 'cancelled');
