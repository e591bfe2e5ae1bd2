import { anything, id, optional, type Read, record, text } from './schema';

/** Somebody who uses what a project publishes. */
export const EndUser = record({
  id: id(),
  name: optional(text()),
  email: optional(text()),
  image: optional(text()),
  emailVerified: anything(),
  createdAt: optional(text()),
});

export type EndUser = Read<typeof EndUser>;
