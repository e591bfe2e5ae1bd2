import { MessageMention } from './mention';
import {
  count,
  flag,
  id,
  listIn,
  maybe,
  numeric,
  optionalText,
  type Read,
  record,
  text,
  textOr,
} from './schema';

/** An agent of the account that works in the cloud. */
export const HostedAgent = record({
  id: id(),
  name: textOr(''),
  /** What people write to address it. */
  handle: text(),
  role: text(),
  description: text(),
  imageUrl: text(),
  provider: text(),
  model: text(),
  variant: textOr('EMPLOYEE'),
  status: text(),
  /** 0 until it was published once. */
  version: count(),
});

/** The cloud's copy of an agent of the local workspace. */
export const SubAgentCopy = record({ id: id(), name: textOr(''), imageUrl: optionalText() });

export type SubAgentCopy = Read<typeof SubAgentCopy>;
export type HostedAgent = Read<typeof HostedAgent>;

/** Whether there is enough credit for such a piece of work. */
export const HostedAccess = record({ allowed: flag(), available_credit: numeric(), reason: optionalText() });

export type HostedAccess = Read<typeof HostedAccess>;

/** One piece of work of a hosted agent. */
export const HostedRun = record({
  id: id(),
  status: textOr('unknown'),
  /** Whom it was asked of. */
  agent_id: text(),
  input: maybe(
    record({
      message: textOr(''),
      /** The talk in which it answers. */
      conversation_id: text(),
      mentions: listIn(MessageMention),
    }),
  ),
  output: text(),
  error: text(),
  created_at: text(),
  project_id: text(),
});

export type HostedRun = Read<typeof HostedRun>;

/** It has begun, or will, and there is no answer yet. */
export const isHostedRunLive = ({ status }: HostedRun) => status === 'queued' || status === 'running';
