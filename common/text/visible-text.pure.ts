/** Characters that turn or hide what stands beside them, so that a line could read as another one than it is. */
const INVISIBLE = /[\u00ad\u061c\u200b-\u200f\u202a-\u202e\u2060-\u2069\ufeff]/g;

/** A text in which nothing hides, for somebody who decides by it. */
export const visibleText = (text: string) =>
  text.replace(INVISIBLE, (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`);

/** The same of what is typed: each line end is an Enter, and one at the very end can't be seen otherwise. */
export const visibleLines = (text: string) => visibleText(text).replace(/\r\n?|\n/g, '⏎\n');
