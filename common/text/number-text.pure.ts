/** Between a number and its fraction, as this computer writes it beside the digits 0 to 9. */
export const decimalMark = () => (0.5).toLocaleString(undefined, { numberingSystem: 'latn' }).charAt(1);

/** Japanese keyboards write digits and marks as wide as their letters: "１，９８０". */
export const withPlainDigits = (typed: string) =>
  typed.replace(/[\uff00-\uffef]/g, (wide) => wide.normalize('NFKC'));

/** "20 000" and "20'000" in one: before three digits a space or an apostrophe can only part thousands. */
export const withoutGaps = (typed: string) =>
  withPlainDigits(typed)
    .trim()
    .replace(/(?<=\d)[\s'’](?=\d{3}(?!\d))/g, '');

/** Thousands behind marks that can't be anything else: "1,000,000" and "1.250,50". */
const GROUPED = /^-?\d{1,3}([.,])\d{3}(?:(?:\1\d{3})+(?:(?!\1)[.,]\d+)?|(?!\1)[.,]\d+)$/;

/**
 * A number as it is sent, with a point: "12,5" is 12.5. Null for what is none, and for "1.250", which is a thousand to some
 * and one to others, unless `ownMark` says that this computer writes its fractions so.
 */
export function toNumberText(typed: string, ownMark?: string): string | null {
  const text = withoutGaps(typed);
  const group = GROUPED.exec(text)?.[1];
  const plain = group ? text.replaceAll(group, '') : text;
  const isUnclear = /^-?[1-9]\d{0,2}[.,]\d{3}$/.test(text) && !(ownMark && text.includes(ownMark));
  return /^-?(\d+|\d*[.,]\d+)$/.test(plain) && !isUnclear ? plain.replace(',', '.') : null;
}
