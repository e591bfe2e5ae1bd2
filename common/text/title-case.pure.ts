/** An identifier as a heading: "before_after" is "Before After". */
export const titleCase = (text: string) =>
  text
    .replaceAll('_', ' ')
    .trim()
    .replace(/(^|\s)(\S)/g, (_, blank: string, first: string) => blank + first.toUpperCase());

/** "1 file", "3 files" */
export const plural = (count: number, one: string, many = `${one}s`) =>
  `${count} ${count === 1 ? one : many}`;

/** "web, mobile or desktop" */
export const orList = (words: readonly string[]) =>
  new Intl.ListFormat('en-GB', { type: 'disjunction' }).format(words);

/** "web, mobile and desktop" */
export const allOf = (words: readonly string[]) => new Intl.ListFormat('en-GB').format(words);

/** "Dr. Amelie Brandt" without what stands before the name. Some write it without a full stop. */
const withoutTitles = (name: string) =>
  name.trim().replace(/^(?:(?:(?:\p{L}{2,}\.-?)+|Dr|Mrs?|Ms|Mme|Mlle|Prof)\s+)+(?=\p{L})/u, '');

/** How somebody is greeted. */
export const firstName = (name: string) => withoutTitles(name).split(/\s+/)[0]!;

/** One or two letters that stand for a person, out of a name or an email address. */
export function initialsFor(name: string | null | undefined): string {
  const words =
    withoutTitles((name ?? '').split('@', 1)[0]!).match(/[\p{L}\p{N}][\p{L}\p{M}\p{N}'’-]*/gu) ?? [];
  const [first, last] = [words[0], words.length > 1 ? words.at(-1) : undefined];
  return ([...(first ?? '?')][0]! + ([...(last ?? '')][0] ?? '')).toUpperCase();
}
