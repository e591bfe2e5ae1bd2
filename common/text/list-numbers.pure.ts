import { splitAtFences } from './fences.pure';

const LINE = /^([\s>]*)(?:(\d{1,9})[.)](?:\s+|$))?/;
/** Moved in as far as this, a line is code. */
const CODE_INDENT = 4;

/** What is known of a line: whether it is an item. */
export type KnowsItem = (line: string) => boolean | undefined;

interface List {
  /** How far in the words of its items begin. What stands as far in belongs to them. */
  words: number;
  /** The last number above the gap behind which it may go on. */
  before?: number;
  /** Its items since then. */
  items: { at: number; number: number; isKnown?: boolean }[];
  holdsMore?: boolean;
}

/**
 * The lines whose number is a word of theirs, as in "17. mai" above "3. juni": as items they would get numbers that nobody
 * wrote. Those of a list count up, or are all 1. It begins with 1, goes on from the one before it, or has more than a line.
 * What was a list before stays one, however its lines were numbered since.
 */
export function linesWithWordNumbers(markdown: string, isItem?: KnowsItem): ReadonlySet<number> {
  const found = new Set<number>();
  const close = (list: List): List => {
    const { words, before, items } = list;
    if (isList(list)) return { words, before: items[0]!.number + items.length - 1, items: [] };
    for (const { at } of items) found.add(at);
    return { words, before, items: [] };
  };
  let open: List[] = [];
  let isBehindGap = false;
  let at = -1;
  for (const { code, text } of splitAtFences(markdown))
    for (const [index, line] of text.split('\n').entries()) {
      at++;
      isBehindGap ||= code || !line.trim();
      // Code may begin in the line of its item.
      if (!line.trim() || (code && index > 0)) continue;
      const [start = '', { length: indent } = '', digits] = LINE.exec(line) ?? [];
      const outer = open.filter(({ words }) => words <= indent);
      for (const list of outer) list.holdsMore = true;
      let others = open.slice(outer.length);
      if (isBehindGap) others = others.map(close);
      isBehindGap = code;
      if (digits && indent < (outer.at(-1)?.words ?? 0) + CODE_INDENT) {
        const [list = { words: 0, items: [] }, ...inner]: List[] = others;
        inner.forEach(close);
        list.words = start.length;
        const number = Number(digits);
        if (code) list.before = number;
        else list.items.push({ at, number, isKnown: isItem?.(line.trim()) });
        others = [list];
      }
      open = [...outer, ...others];
    }
  open.forEach(close);
  return found;
}

function isList({ before, items, holdsMore }: List): boolean {
  const [first] = items;
  if (!first) return false;
  const known = items.find(({ isKnown }) => isKnown !== undefined);
  if (known) return known.isKnown!;
  const countsUp = items.every(({ number }, index) => number === first.number + index);
  if (!countsUp) return items.every(({ number }) => number === 1);
  if (first.number <= 1) return true;
  return before === undefined ? items.length > 1 || holdsMore === true : first.number === before + 1;
}

/** For readers of markdown to whom every number at the beginning of a line is that of an item. */
export function plainNumbers(markdown: string): string {
  const plain = linesWithWordNumbers(markdown);
  if (plain.size === 0) return markdown;
  const write = (line: string, at: number) => (plain.has(at) ? line.replace(/[.)]/, '\\$&') : line);
  return markdown.split('\n').map(write).join('\n');
}
