/**
 * Commands of the `brimlet` tool that the texts for agents speak of, but that don't work yet. An agent believes what it
 * is taught: a command that isn't there costs it a step, and the owner the work behind it. Whoever builds one takes its
 * name off this list, and from then on every agent is taught it. A test names those that were forgotten here.
 */
export const COMING: ReadonlySet<string> = new Set([
  // The library that apps reach the project's data with.
  '@brimlet/app',
]);

/** A text that teaches one of the tool's commands (by its first word, or the name of a guide), once that works. */
export const onceBuilt = (command: string, text: string, untilThen = '') =>
  COMING.has(command) ? untilThen : text;
