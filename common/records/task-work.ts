import { flag, listIn, type Read, record, text } from './schema';

const TaskWorker = record({
  /** The step it does; null for one who plans or answers. */
  stepId: text(),
  role: text(),
  agentType: text(),
  /** On this computer, where it can be stopped. */
  here: flag(),
});

/**
 * What goes on with a task at this moment. The daemon finds it out and gives it with every task that it hands out; a row's
 * own status only says how far its work has come, also when nobody is left who does it.
 */
export const TaskWork = record({
  /** The agents on it and on the steps of its plan, on this computer and on others. */
  workers: listIn(TaskWorker),
  /** What waits for the owner's answer: for each question the step it was asked for, null in the task's own talk. */
  questions: listIn(text()),
  /** Whoever was to plan it failed or was stopped, and left no plan or half of one. */
  brokenOff: flag(),
});

export type TaskWorker = Read<typeof TaskWorker>;
export type TaskWork = Read<typeof TaskWork>;

export const NO_WORK: TaskWork = { workers: [], questions: [], brokenOff: false };

/** What of it concerns one step of the plan. */
export const workOfStep = ({ workers, questions }: TaskWork, id: string): TaskWork => ({
  workers: workers.filter(({ stepId }) => stepId === id),
  questions: questions.filter((stepId) => stepId === id),
  brokenOff: false,
});
