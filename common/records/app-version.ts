import { flag, id, optional, optionalText, type Read, record, text } from './schema';

/** One saved version of an app's code. */
export const AppVersion = record({
  /** A commit, or another name of the version. */
  ref: id(),
  message: optionalText(),
  branch: optionalText(),
  createdAt: optionalText(),
  /** Where it can be seen. */
  url: optional(text()),
  /** It is what customers see. */
  deployed: optional(flag()),
});

export type AppVersion = Read<typeof AppVersion>;
