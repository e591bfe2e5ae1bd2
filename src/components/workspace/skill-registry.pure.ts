/** What matches a skill of the registry with one that is installed, whatever blanks and capitals its name has. */
export const skillSlug = (name: string): string => name.toLowerCase().replace(/\s+/g, '-');

export const isSecretName = (name: string): boolean => /key|secret|token|password/i.test(name);

const MOST_BUTTONS = 7;

/** The pages that the bar offers: those around the current one. */
export function pageNumbers(page: number, pages: number): number[] {
  const shown = Math.min(pages, MOST_BUTTONS);
  const first = Math.min(Math.max(page - 3, 1), pages - shown + 1);
  return Array.from({ length: shown }, (_, index) => first + index);
}
