import type { EditorBlock, TextRun } from '@/common/memory/editor-blocks';
import { anyPattern } from '@/common/text/any-pattern.pure';
import { BLANKS } from '@/common/text/blanks.pure';
import { ESCAPED } from '@/common/text/escaped-signs.pure';
import { type KnowsItem, linesWithWordNumbers } from '@/common/text/list-numbers.pure';

/**
 * Turns the markdown that agents write into the editor's blocks, so that their documents open with their text. Only what
 * agents use is read; everything else stays as the characters it is. Nothing nests, and no editor is loaded for it.
 */

const QUOTE_PROPS = { textColor: 'default', backgroundColor: 'default' };
const TEXT_PROPS = { ...QUOTE_PROPS, textAlignment: 'left' };

/** Its language is any word, such as "c++"; backticks further on make it code within a line. */
const FENCE = /^(`{3,})[ \t]*([^\s`]+)?[^`]*$/;
/** The sign of an item that is nothing but code. */
const CODE_ITEM = /^\s*(?:[-*+]|\d{1,9}[.)])\s+(?=`{3,}[^`]*$)/;
/** A shorter one belongs to the code, which can be markdown itself. */
const isFenceEnd = (line: string, fence: string) => line.startsWith(fence) && /^`+$/.test(line);
const HEADING = /^(#{1,6})\s+(.*)$/;
/** Other lines that are a block by themselves. */
const LINES = [
  { type: 'bulletListItem', pattern: /^[-*+]\s+(.*)$/, props: TEXT_PROPS },
  { type: 'numberedListItem', pattern: /^\d+[.)]\s+(.*)$/, props: TEXT_PROPS },
  { type: 'quote', pattern: /^>\s?(.*)$/, props: QUOTE_PROPS },
] as const;

export const markdownToBlocks = (markdown: string, isItem?: KnowsItem): EditorBlock[] =>
  readMarkdown(markdown, isItem).map(({ block }) => block);

export interface WrittenBlock {
  block: EditorBlock;
  /** How far its first line was moved in. */
  indent: number;
  /** What was written, with the sign that makes it a heading, an item or a quote, and without; a table and code have none. */
  lines: string;
  words: string;
  /** What an item was written with. */
  number?: number;
}

export function readMarkdown(markdown: string, isItem?: KnowsItem): WrittenBlock[] {
  const text = markdown.replaceAll('\r\n', '\n');
  const lines = text.split('\n');
  const dates = linesWithWordNumbers(text, isItem);
  const blocks: WrittenBlock[] = [];
  let paragraph: string[] = [];
  let indent = 0;
  const flush = () => {
    const lines = paragraph.join('\n');
    // A backslash at its end breaks the line, as two spaces do.
    const words = lines.replace(/(?<!\\)\\\n/g, '\n');
    const block = textBlock('paragraph', TEXT_PROPS, words.replaceAll('\n', ' '));
    if (paragraph.length > 0) blocks.push({ block, indent, lines, words });
    paragraph = [];
  };
  const add = (block: EditorBlock, line: string, words?: string) => {
    flush();
    const lines = words === undefined ? '' : line.trim();
    const number = block.type === 'numberedListItem' ? Number.parseInt(lines, 10) : undefined;
    blocks.push({ block, indent: indentOf(line), lines, words: words ?? '', number });
  };

  for (let at = 0; at < lines.length; at++) {
    const whole = lines[at]!.replace(CODE_ITEM, (sign) => ' '.repeat(sign.length));
    const line = whole.trim();
    const [, fence, language = 'text'] = FENCE.exec(line) ?? [];
    if (fence) {
      const code: string[] = [];
      // Below an item, all of it is moved in as far as its fence.
      const inset = new RegExp(`^\\s{0,${indentOf(whole)}}`);
      while (++at < lines.length && !isFenceEnd(lines[at]!.trim(), fence))
        code.push(lines[at]!.replace(inset, ''));
      add(codeBlock(language, code.join('\n')), whole);
    } else if (line.includes('|') && isTableSeparatorLine(lines[at + 1])) {
      const rows: string[][] = [];
      for (at++; lines[at + 1]?.includes('|'); at++) rows.push(splitTableRow(lines[at + 1]!));
      add(tableBlock(splitTableRow(line), rows), whole);
    } else {
      const isDate = dates.has(at) && !line.startsWith('>');
      const found = isDate ? undefined : lineBlock(line);
      if (found) add(found.block, whole, found.words);
      else if (line === '') flush();
      else {
        if (isDate) flush();
        if (paragraph.length === 0) indent = indentOf(whole);
        paragraph.push(line);
      }
    }
  }
  flush();
  return blocks;
}

const indentOf = (line: string) => line.length - line.trimStart().length;

function lineBlock(line: string): Pick<WrittenBlock, 'block' | 'words'> | undefined {
  const [, marks, title] = HEADING.exec(line) ?? [];
  if (marks)
    return { block: textBlock('heading', { ...TEXT_PROPS, level: marks.length }, title!), words: title! };
  for (const { type, pattern, props } of LINES) {
    const words = pattern.exec(line)?.[1];
    if (words !== undefined) return { block: textBlock(type, props, words), words };
  }
  return undefined;
}

/** It may have brackets in pairs, as those of encyclopedias do. */
export const ADDRESS = String.raw`\(((?:[^()\s]|\([^()\s]*\))+)\)`;
/** So may its words, as notes do: "[[1]](…)". */
export const LINK = new RegExp(String.raw`(?<!!)\[((?:[^\][]|\[[^\][]*\])+)\]${ADDRESS}`, 'gu');

/** What stands between two stars: also one in a word, as in "5*3*2", and one behind a backslash. */
const BETWEEN = String.raw`[^*]|(?<=[\p{LC}\p{N}])\*(?=[\p{LC}\p{N}])|(?<=\\)\*`;
/** In bold words, some can be italic. */
const ITALIC = String.raw`(?<![\p{LC}\p{N}\\])\*[^*]+\*`;

/** Marks stand close to their text: "5 * 3" has none. */
const MARKS = anyPattern('gu', [
  /`([^`]+)`/u,
  BLANKS,
  new RegExp(String.raw`\*\*(?![\s,;])((?:${BETWEEN}|${ITALIC})+)(?<!\s)\*\*`, 'u'),
  // Underscores stand around whole words: "MAX_SIZE" has none.
  /(?<![\p{L}\p{N}_])__(?!\s)([^_]+)(?<!\s)__(?![\p{L}\p{N}_])/u,
  // Behind a price, a star begins nothing: "35 €*, 18 €*".
  new RegExp(
    String.raw`(?<![\p{LC}\p{N}\p{Sc}%])\*(?![\s,;])((?:${BETWEEN})+)(?<!\s)\*(?![\p{LC}\p{N}])`,
    'u',
  ),
  /(?<![\p{L}\p{N}_])_(?!\s)([^_]+)(?<!\s)_(?![\p{L}\p{N}_])/u,
  ESCAPED,
  // Its words may have marks of their own.
  LINK,
]);

export function parseInline(text: string): TextRun[] {
  const runs: TextRun[] = [];
  let done = 0;
  for (const match of text.matchAll(MARKS)) {
    const [all, code, stars, underscores, star, underscore] = match;
    const bold = stars ?? underscores;
    const italic = star ?? underscore;
    if ((code ?? bold ?? italic) === undefined) continue;
    if (match.index > done) runs.push(run(text.slice(done, match.index)));
    if (code !== undefined) runs.push(run(code, { code: true }));
    else if (bold !== undefined) runs.push(run(bold, { bold: true }));
    else runs.push(run(italic!, { italic: true }));
    done = match.index + all.length;
  }
  if (done < text.length) runs.push(run(text.slice(done)));
  return runs;
}

/** Every row gets as many cells as the first has: the editor takes no ragged table. */
function tableBlock(header: readonly string[], rows: readonly string[][]): EditorBlock {
  const content = {
    type: 'tableContent' as const,
    columnWidths: header.map(() => null),
    headerRows: 1,
    rows: [header, ...rows].map((row) => ({
      cells: header.map((_, column) => parseInline((row[column] ?? '').trim())),
    })),
  };
  return { type: 'table', props: { textColor: 'default' }, content, children: [] };
}

const run = (text: string, styles: TextRun['styles'] = {}): TextRun => ({ type: 'text', text, styles });

function textBlock(type: EditorBlock['type'], props: EditorBlock['props'], text: string): EditorBlock {
  return { type, props: { ...props }, content: parseInline(text.trim()), children: [] };
}

function codeBlock(language: string, text: string): EditorBlock {
  return { type: 'codeBlock', props: { language }, content: text ? [run(text)] : [], children: [] };
}

/** A bar behind a backslash belongs to the text of its cell: types such as "text | null" are full of them. */
const splitTableRow = (line: string) =>
  line
    .trim()
    .replace(/^\|/, '')
    .replace(/(?<!\\)\|\s*$/, '')
    .split(/(?<!\\)\|/)
    .map((cell) => cell.replaceAll('\\|', '|'));

function isTableSeparatorLine(line: string | undefined): boolean {
  return line !== undefined && splitTableRow(line).every((cell) => /^\s*:?-+:?\s*$/.test(cell));
}
