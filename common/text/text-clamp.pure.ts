/**
 * Somebody else's text for a place inside a message or prompt, such as a window's title or a file's name: with line
 * breaks it could go on as a paragraph of whoever writes there. Blanks stay as they are, because paths have them.
 */
export const inOneLine = (text: string) => text.replace(/[\p{Cc}\u2028\u2029]+/gu, ' ').trim();

/** The beginning of a text. Half of a sign such as an emoji would show as a question mark, and databases refuse it. */
export const beginningOf = (text: string, length: number) =>
  text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '');

/** At most so many characters, an ellipsis at the end of what was cut included. */
export const cutText = (text: string, limit: number) =>
  text.length > limit ? `${beginningOf(text, limit - 1)}…` : text;

/** The same of a text in one line; nothing for what is no text. */
export const clamp = (value: unknown, limit: number) =>
  typeof value === 'string' ? cutText(value.replace(/\s+/g, ' ').trim(), limit) : '';
