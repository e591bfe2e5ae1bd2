import { anything, count, flagOrNull, id, number, oneOf, type Read, record, text, textOr } from './schema';

/** A piece of work that ran on one of the user's computers, kept so that what became of it is known later and elsewhere. */
export const JobRun = record({
  id: id(),
  runKey: textOr(''),
  projectId: text(),
  conversationId: text(),
  taskId: text(),
  webAppId: text(),
  agentType: text(),
  cwd: text(),
  status: oneOf('queued', 'running', 'completed', 'failed', 'interrupted'),
  /** The turn's options, to run it again. */
  optsSnapshot: anything(),
  startedAt: textOr(''),
  updatedAt: textOr(''),
  endedAt: text(),
  error: text(),
});

/** What a published job answered when it was called. */
export const JobAnswer = record({ ok: flagOrNull(), status: number(), error: text() });

export type JobAnswer = Read<typeof JobAnswer>;
export type JobRun = Read<typeof JobRun>;

/** How many rows a closing of what was left open has closed. */
export const Reconciliation = record({ reconciled: count() });
