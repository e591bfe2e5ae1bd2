import { splitAtFences } from './fences.pure';

const LINE = /^([\s>]*)(?:(\d{1,9})[.)](?:\s+|$))?/;
/** Moved in as far as this, a line is code. */
const CODE_INDENT = 4;

/** What is known of a line: whether it is an item. */
export type KnowsItem = (line: string) => boolean | undefined;

interface List {
  /** How far in the words of its items begin. What stands as far in belongs to them. */
  wordsAt: number;
  /** Its numbered lines since the last gap. */
  lines: { at: number; number: number; isKnown?: boolean }[];
  /** Whether more belongs to one of them than its own line. */
  holdsMore?: boolean;
  /** The number of the last item above the gap: it may go on from there. */
  lastAbove?: number;
}

/**
 * The lines whose number is a word of theirs, as in "17. mai" above "3. juni": as items they would get numbers that nobody
 * wrote. Those of a list count up, or are all 1. It begins with 1, goes on from the one before it, or has more than a line.
 * What was a list before stays one, however its lines were numbered since.
 */
export function linesWithWordNumbers(markdown: string, isItem?: KnowsItem): ReadonlySet<number> {
  const found = new Set<number>();
  /** Decides on its lines so far, and answers what may go on behind the gap. */
  const settle = (list: List): List => {
    const { wordsAt, lastAbove, lines } = list;
    if (isList(list)) return { wordsAt, lastAbove: lines[0]!.number + lines.length - 1, lines: [] };
    for (const { at } of lines) found.add(at);
    return { wordsAt, lastAbove, lines: [] };
  };
  /** Each lies in an item of the one before it. */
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
      const around = open.filter(({ wordsAt }) => wordsAt <= indent);
      for (const list of around) list.holdsMore = true;
      let others = open.slice(around.length);
      if (isBehindGap) others = others.map(settle);
      isBehindGap = code;
      if (digits && indent < (around.at(-1)?.wordsAt ?? 0) + CODE_INDENT) {
        // The next item of the outermost of them, or the first of a new list.
        const [list = { wordsAt: 0, lines: [] }, ...inner]: List[] = others;
        inner.forEach(settle);
        list.wordsAt = start.length;
        const number = Number(digits);
        if (code) list.lastAbove = number;
        else list.lines.push({ at, number, isKnown: isItem?.(line.trim()) });
        others = [list];
      }
      open = [...around, ...others];
    }
  open.forEach(settle);
  return found;
}

function isList({ lastAbove, lines, holdsMore }: List): boolean {
  const [first] = lines;
  if (!first) return false;
  const known = lines.find(({ isKnown }) => isKnown !== undefined);
  if (known) return known.isKnown!;
  const countsUp = lines.every(({ number }, index) => number === first.number + index);
  if (!countsUp) return lines.every(({ number }) => number === 1);
  if (first.number <= 1) return true;
  return lastAbove === undefined ? lines.length > 1 || holdsMore === true : first.number === lastAbove + 1;
}

/** For readers of markdown to whom every number at the beginning of a line is that of an item. */
export function plainNumbers(markdown: string): string {
  const plain = linesWithWordNumbers(markdown);
  if (plain.size === 0) return markdown;
  const write = (line: string, at: number) => (plain.has(at) ? line.replace(/[.)]/, '\\$&') : line);
  return markdown.split('\n').map(write).join('\n');
}
