import { anyPattern } from './any-pattern.pure';

/** Its backslashes hide no sign. */
export const WINDOWS_PATH = /(?<![\w\\])(?:[a-zA-Z]:\\|\\\\\w)[^\s`]*/;

/** Signs that markdown says as they are, as in "35 €\*" and "\$5". */
export const ESCAPED = anyPattern('gu', [WINDOWS_PATH, /\\([!-/:-@[-`{-~])/u]);

export const withoutEscapes = (text: string) =>
  text.replace(ESCAPED, (whole, sign?: string) => sign ?? whole);
