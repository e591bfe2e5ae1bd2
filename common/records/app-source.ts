import { anything, count, type Read, record, text } from './schema';

/** An app's code as the server has it. */
export const AppSource = record({
  /** A git bundle; none while nothing is there yet. */
  bundleBase64: text(),
  branch: text(),
  head: text(),
  /** Where its history begins, when that isn't its own beginning. */
  shallowBoundaries: anything(),
  /** 1 when the server takes only what is new to it. */
  gitDeltaVersion: count(),
});

export type AppSource = Read<typeof AppSource>;
