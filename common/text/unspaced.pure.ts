/** Signs of languages that write their words without blanks between them, for a class of a regular expression. */
export const UNSPACED_SIGNS = String.raw`\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\p{scx=Thai}\p{scx=Lao}\p{scx=Khmer}\p{scx=Myanmar}\uff01-\uff1f`;
