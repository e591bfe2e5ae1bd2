import { anyRecord, anything, id, number, optional, type Read, record, textOr } from './schema';

/** What agents of the cloud can ask for. */
export const AI_REQUEST_TYPES = [
  'approval',
  'input',
  'choice',
  'file_upload',
  'confirmation',
  'information',
  'auth',
  'decision',
  'verification',
  'sensitive',
  'error',
  'info',
] as const;
export type AiRequestType = (typeof AI_REQUEST_TYPES)[number];

/** What a question is once nobody waits for an answer any more. */
export const SETTLED_STATUSES = ['responded', 'acted', 'expired', 'cancelled'] as const;
export type AiRequestStatus = 'pending' | (typeof SETTLED_STATUSES)[number];

/**
 * A question to the owner, as every page shows it: from the backend for AI tasks, or from the daemon's memory
 * for agents on this computer. Its id tells which of them takes the answer.
 */
export const AiRequest = record({
  id: id(),
  /** What the card belongs to: a task, a conversation or a run. */
  task_id: textOr(''),
  /** One that this build doesn't know reads as a question. */
  type: textOr('input'),
  priority: textOr('normal'),
  title: textOr(''),
  message: textOr(''),
  options: anything(),
  status: textOr('pending'),
  metadata: optional(anyRecord()),
  response: anything(),
  created_at: textOr(''),
  updated_at: textOr(''),
  timeout_seconds: optional(number()),
});

export type AiRequest = Read<typeof AiRequest>;
