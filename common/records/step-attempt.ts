import { count, optional, type Read, record, text, textOr } from './schema';

/** One try at a step of a task's plan. */
export const StepAttempt = record({
  subtask_id: textOr(''),
  attempt: count(),
  status: textOr('unknown'),
  /** What was said about it when it came back. */
  reason: optional(text()),
  agent_type: optional(text()),
  started_at: optional(text()),
  ended_at: optional(text()),
});

export type StepAttempt = Read<typeof StepAttempt>;
