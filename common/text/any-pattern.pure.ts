/** Several patterns in one. Where two could begin at the same character, the first of them wins. */
export const anyPattern = (flags: string, patterns: readonly RegExp[]): RegExp =>
  new RegExp(patterns.map(({ source }) => source).join('|'), flags);
