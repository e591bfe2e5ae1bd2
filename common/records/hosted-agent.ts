import { count, id, type Read, record, text, textOr } from './schema';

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

export type HostedAgent = Read<typeof HostedAgent>;
