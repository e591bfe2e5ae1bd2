/** What the colours of a brand are for. */
export const BRAND_ROLES = ['primary', 'secondary', 'background', 'text'] as const;

export type BrandRole = (typeof BRAND_ROLES)[number];

const WORDS: readonly [BrandRole, RegExp][] = [
  ['primary', /\b(?:primary|brand|main)\b/],
  ['secondary', /\b(?:secondary|accent)\b/],
  ['background', /\b(?:background|surface|canvas|page)\b/],
  ['text', /\b(?:text|foreground|ink|body)\b/],
];

/** The role that a name states. People accept what is suggested to them, so nothing is guessed. */
export function roleFromName(name: string): BrandRole | null {
  const lower = name.toLowerCase();
  return WORDS.find(([, words]) => words.test(lower))?.[0] ?? null;
}
