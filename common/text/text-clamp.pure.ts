/** At most so many characters, an ellipsis at the end of what was cut included. */
export const cutText = (text: string, limit: number) =>
  text.length > limit ? `${text.slice(0, limit - 1)}…` : text;

/** The same of a text in one line; nothing for what is no text. */
export const clamp = (value: unknown, limit: number) =>
  typeof value === 'string' ? cutText(value.replace(/\s+/g, ' ').trim(), limit) : '';
