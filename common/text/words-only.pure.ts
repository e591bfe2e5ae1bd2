import { anyPattern } from './any-pattern.pure';
import { BLANKS } from './blanks.pure';
import { ESCAPED } from './escaped-signs.pure';

/** What a line begins or ends with, or consists of: fences, headings, quotes, list items, tables and their rules. */
const AROUND_LINES = [
  /^[ \t]*(?:`{3,}|~{3,})[^`\n]*$/gm,
  /^[ \t]*\|?[ \t]*:?-{2,}:?[ \t]*(?:\|[ \t]*:?-*:?[ \t]*)*$/gm,
  /^[ \t>]*(?:#{1,6}[ \t]+|[-*+][ \t]+(?:\[[ x]\][ \t]+)?)?/gm,
  /^\|[ \t]*|[ \t]*\|[ \t]*$/gm,
  // It breaks the line.
  /(?<!\\)\\(?=\n)/g,
];

/** Marks stand close to their text: "5 * 3" has none. */
const AROUND_WORDS = anyPattern('gsu', [
  /(?<ticks>`+)(.+?)\k<ticks>/su,
  BLANKS,
  // A single star stands around whole words: "5*3*2" has none. Neither behind a price nor before a comma do stars begin
  // anything: "35 €*, 18 €*".
  /(?<![\p{Sc}%]\*{0,2})(?<stars>\*{2,3}|~~|(?<![\p{LC}\p{N}])\*)(?![\s,;]|(?<=\*)\*)(.+?)(?<![\s\\])\k<stars>(?!(?<=[^*]\*)[\p{LC}\p{N}])/su,
  // So do underscores: "MAX_SIZE" has none.
  /(?<![\p{L}\p{N}_])(?<lines>_{1,3})(?![\s_])(.+?)(?<!\s)\k<lines>(?![\p{L}\p{N}_])/su,
  // Links may have brackets in pairs, as notes and the addresses of encyclopedias do.
  /!?\[((?:[^[\]]|\[[^[\]]*\])*)\]\((?:[^()\s]|\([^()\s]*\))*\)/su,
  ESCAPED,
]);

const unmarked = (text: string): string =>
  text.replace(AROUND_WORDS, (whole, _ticks, code, _stars, starred, _lines, underlined, link, escaped) => {
    const words = starred ?? underlined ?? link;
    return code ?? escaped ?? (words === undefined ? whole : unmarked(words));
  });

/** More than any place shows that has room for words only. */
const MOST_READ = 1_000;

/** A markdown text where there is room for its words only: in one line, without its marks. */
export function wordsOnly(markdown: string, mostRead = MOST_READ): string {
  const lines = AROUND_LINES.reduce((text, marks) => text.replace(marks, ''), markdown.slice(0, mostRead));
  return unmarked(lines).replace(/\s+/g, ' ').trim();
}

/** A title that an agent wrote, which is shown and read aloud as it stands. One of several lines is a text and keeps its marks. */
export const plainTitle = (title: string): string =>
  title.length > MOST_READ || title.trim().includes('\n') ? title : wordsOnly(title) || title;
