import { isDeepStrictEqual } from 'node:util';
import { isRecord } from '@/common/daemon/json.pure';
import { blocksToMarkdown } from '@/common/memory/blocks-markdown.pure';
import { commonPlaces } from '@/common/text/common-places.pure';
import { withoutEscapes } from '@/common/text/escaped-signs.pure';
import type { KnowsItem } from '@/common/text/list-numbers.pure';
import {
  ADDRESS,
  LINK,
  markdownToBlocks,
  parseInline,
  readMarkdown,
  type WrittenBlock,
} from './markdown-blocks';

type Block = Record<string, unknown>;

/** A block by itself, without those inside it. */
interface Placed {
  block: Block;
  depth: number;
  /** What an item was written with. */
  number?: number;
}

interface Known extends Placed {
  /** How far its markdown is moved in, if that can be told. */
  indent?: number;
  /** What it is once it has been markdown: mostly one block, which may hold less. */
  reads: string[];
  type?: string;
}

/**
 * A document after somebody rewrote it as markdown. A block whose words stayed is taken as it was: its pictures, links and
 * colours are more than markdown becomes here. One that was rewritten keeps its kind, its depth and its links.
 */
export function reviseBlocks(
  before: readonly unknown[],
  markdown: string,
  isItem = itemsOf(before),
): unknown[] {
  const known = [...withIndents(flatten(before, 0), before, isItem)];
  /** The lines in which nothing is written yet: they stay the last ones, also where something is added. */
  const end: Known[] = [];
  while (known.length > 1 && known.at(-1)!.reads.length === 0 && known.at(-1)!.depth === 0)
    end.unshift(known.pop()!);
  const written = readMarkdown(markdown, isItem);
  const staying = findStaying(
    known,
    written.map(({ block }) => JSON.stringify(block)),
  );
  const used = new Set(staying.values());
  const placed: (Placed & { indent: number })[] = [];
  /** Where in the old document we are. */
  let from = 0;
  /** The first block of this kind between those that stay before and behind it. */
  const findReplaced = (type: string, at: number): number => {
    let next = at + 1;
    while (next < written.length && !((staying.get(next) ?? -1) >= from)) next++;
    for (let index = from; index < (staying.get(next) ?? known.length); index++)
      if (known[index]!.type === type && !used.has(index)) return index;
    return -1;
  };
  for (let at = 0; at < written.length; ) {
    const { block, indent, number } = written[at]!;
    const same = staying.get(at);
    const index = same ?? findReplaced(block.type, at);
    const old = known[index];
    placed.push({
      block: same === undefined ? rewrite(written[at]!, old?.block) : old!.block,
      depth: old && (old.indent ?? indent) === indent ? old.depth : depthOf(indent, placed),
      indent,
      number,
    });
    at += same === undefined ? 1 : old!.reads.length;
    if (!old) continue;
    used.add(index);
    from = Math.max(from, index + 1);
    // An empty line is no word, and has its place in the document.
    for (let more = index + 1; known[more]?.reads.length === 0; more++)
      placed.push({ ...known[more]!, indent });
  }
  return nest([...placed, ...end]);
}

const flatten = (blocks: readonly unknown[], depth: number): Known[] =>
  blocks.filter(isRecord).flatMap((whole) => {
    const block = { ...whole, children: [] };
    // By itself, the first item of a list that goes on from another would be a date.
    const alone = { ...block, props: { ...propsOf(block), start: undefined } };
    const text = blocksToMarkdown([alone]);
    const reads = markdownToBlocks(text, () => whole.type === 'numberedListItem');
    const inner = Array.isArray(whole.children) ? flatten(whole.children, depth + 1) : [];
    const type = markdownToBlocks(text)[0]?.type;
    return [{ block, depth, reads: reads.map((read) => JSON.stringify(read)), type }, ...inner];
  });

const NUMBER = /^\d+[.)]\s+/;

/** Tells the lines that are items of the document's lists from those that begin with a number, such as a date. */
function itemsOf(blocks: readonly unknown[]): KnowsItem {
  const items = new Set<string>();
  const others = new Set<string>();
  const read = (block: Block) => {
    const lines = blocksToMarkdown([{ ...block, children: [] }]).split('\n');
    if (block.type === 'numberedListItem') items.add(lines[0]!.replace(NUMBER, ''));
    else if (block.type === 'paragraph') for (const line of lines) others.add(line);
    if (Array.isArray(block.children)) block.children.filter(isRecord).forEach(read);
  };
  blocks.filter(isRecord).forEach(read);
  return (line) => (others.has(line) ? false : items.has(line.replace(NUMBER, '')) || undefined);
}

/** Whoever moves an item in or out changes nothing else about it. */
function withIndents(
  known: readonly Known[],
  blocks: readonly unknown[],
  isItem: KnowsItem,
): readonly Known[] {
  const lines = readMarkdown(blocksToMarkdown(blocks), isItem);
  const reads = known.flatMap((one) => one.reads);
  if (reads.length !== lines.length || lines.some(({ block }, at) => JSON.stringify(block) !== reads[at]))
    return known;
  let at = 0;
  return known.map((one) => {
    const indent = lines[at]?.indent;
    at += one.reads.length;
    return { ...one, indent };
  });
}

/** By their places in the new text, the blocks whose words are still there: in order first, then those that were moved. */
function findStaying(known: readonly Known[], next: readonly string[]): Map<number, number> {
  const parts = known.flatMap(({ reads }, index) => reads.map((text, part) => ({ text, part, index })));
  const places = new Map(
    commonPlaces(
      parts.map(({ text }) => text),
      next,
    ),
  );
  const staying = new Map<number, number>();
  const taken = new Set<number>();
  const take = (place: number, index: number) => {
    staying.set(place, index);
    for (const more of known[index]!.reads.keys()) taken.add(place + more);
  };
  for (const [from, place] of places) {
    const { part, index } = parts[from]!;
    const isWhole = known[index]!.reads.every((_, more) => places.get(from + more) === place + more);
    if (part === 0 && isWhole) take(place, index);
  }
  const kept = new Set(staying.values());
  for (const place of next.keys()) {
    const isHere = ({ reads }: Known, index: number) =>
      reads.length > 0 &&
      !kept.has(index) &&
      reads.every((text, more) => text === next[place + more] && !taken.has(place + more));
    const moved = taken.has(place) ? -1 : known.findIndex(isHere);
    if (moved < 0) continue;
    take(place, moved);
    kept.add(moved);
  }
  return staying;
}

const BOX = /^\[([ xX])\] /;
const MEDIA = new RegExp(String.raw`^!?\[([^\]]*)\]${ADDRESS}$`);

/** A written block as the editor has it, in the place of an old one if there was one. */
function rewrite({ block, lines, words }: WrittenBlock, old: Block | undefined): Block {
  const { type, props, content } = block;
  if (type === 'codeBlock') return { ...old, ...block, props: { ...propsOf(old), ...props } };
  const was = old ? blocksToMarkdown([old]) : '';
  if (type === 'table' && !Array.isArray(content)) {
    const rows = content.rows.map(({ cells }) => ({
      cells: cells.map((cell) => readRuns(markdownIn(cell), was)),
    }));
    // One without a head doesn't get one.
    const look: Block = isRecord(old?.content) ? old.content : { ...content };
    const widths = Array.isArray(look.columnWidths) ? look.columnWidths : [];
    const columnWidths = content.columnWidths.map((_, column) => widths[column] ?? null);
    return {
      ...old,
      ...block,
      props: { ...props, ...propsOf(old) },
      content: { ...look, columnWidths, rows },
    };
  }
  // "1986. A good year" was a paragraph and no item, so its number is a word of it.
  const text = old?.type === 'paragraph' ? lines : words.trim();
  const [, caption, url] = MEDIA.exec(text) ?? [];
  if (old && propsOf(old).url) {
    return url
      ? { ...old, props: { ...propsOf(old), url, caption } }
      : { ...block, content: reviseRuns([], text) };
  }
  const box = type === 'bulletListItem' ? BOX.exec(text) : null;
  const { checked: _, ...kept } = propsOf(old);
  const kind = old && old.type !== 'checkListItem' ? old.type : type;
  return {
    ...old,
    ...block,
    type: box ? 'checkListItem' : kind,
    props: {
      ...props,
      ...kept,
      ...('level' in props && { level: props.level }),
      ...(box && { checked: box[1] !== ' ' }),
    },
    content: reviseRuns(old?.content, box ? text.slice(box[0].length) : text),
  };
}

const propsIn = (value: unknown): Block => (isRecord(value) ? value : {});
const propsOf = (block: Block | undefined): Block => propsIn(block?.props);
const markdownIn = (content: unknown) => blocksToMarkdown([{ type: 'paragraph', content }]);

/**
 * The runs of a rewritten text. The words before and behind the change stay as they were: their links, colours and lone
 * signs are more than markdown becomes here.
 */
function reviseRuns(before: unknown, text: string): unknown[] {
  const runs = Array.isArray(before) ? before.filter(isRecord) : [];
  const was = markdownIn(runs);
  const now = was.includes('\n') ? text : text.replaceAll('\n', ' ');
  const length = was.trimEnd().length;
  const most = Math.min(length, now.length);
  let [ahead, behind] = [0, 0];
  while (ahead < most && was[ahead] === now[ahead]) ahead++;
  // Up to a space: in the middle of a word nobody can tell what its signs mean.
  while (ahead > 0 && /\S/.test(was[ahead - 1]!)) ahead--;
  while (behind < most - ahead && was[length - 1 - behind] === now.at(-1 - behind)) behind++;
  while (behind > 0 && /\S/.test(was[length - behind]!)) behind--;

  const [head, tail]: [Block[], Block[]] = [[], []];
  let [start, end, from] = [0, length, 0];
  for (const run of runs) {
    const written = markdownIn([run]);
    const to = from + written.length;
    const canBeCut = written === run.text;
    if (to <= ahead || (canBeCut && from < ahead)) {
      start = Math.min(to, ahead);
      head.push(to <= ahead ? run : { ...run, text: written.slice(0, ahead - from) });
    }
    const rest = length - behind;
    if (from >= rest || (canBeCut && to > rest)) {
      end = Math.min(end, Math.max(from, rest));
      tail.push(from >= rest ? run : { ...run, text: written.slice(rest - from) });
    }
    from = to;
  }
  const changed = readRuns(now.slice(start, now.length - (length - end)), was);
  return joinRuns([...head, ...changed, ...tail]);
}

/** Neighbours of one look are one run, as the editor has them. */
function joinRuns(runs: readonly Block[]): Block[] {
  const joined: Block[] = [];
  for (const run of runs) {
    const last = joined.at(-1);
    const isSame = last?.type === 'text' && run.type === 'text' && isDeepStrictEqual(last.styles, run.styles);
    if (isSame) joined.splice(-1, 1, { ...last, text: `${last.text}${run.text}` });
    else joined.push(run);
  }
  return joined;
}

const OPENABLE = ['http:', 'https:', 'mailto:', 'tel:'];

/** The runs of a plain text, with its links. One that leads nowhere a page may open stays text, unless it stood there before. */
function readLinks(text: string, before: string): Block[] {
  const runs: Block[] = [];
  let done = 0;
  const addWords = (words: string) => {
    if (words) runs.push({ type: 'text', text: withoutEscapes(words), styles: {} });
  };
  for (const { 0: all, 1: label = '', 2: href = '', index } of text.matchAll(LINK)) {
    const opens = URL.canParse(href) && OPENABLE.includes(new URL(href).protocol);
    if (!opens && !before.includes(`](${href})`)) continue;
    addWords(text.slice(done, index));
    runs.push({ type: 'link', href, content: readRuns(label, '') });
    done = index + all.length;
  }
  addWords(text.slice(done));
  return runs;
}

const STRUCK = /~~(?!\s)([^~]+)(?<!\s)~~/;

/** In the editor's own text, marks stand within each other, and words are struck out. */
const readRuns = (text: string, before: string): Block[] =>
  parseInline(text).flatMap((run): Block[] => {
    const { code, ...styles } = run.styles;
    const within = (inner: string, more: Block) => readRuns(inner, before).map((each) => styled(each, more));
    if (code) return [{ ...run }];
    if (Object.keys(styles).length > 0) return within(run.text, styles);
    // Every second part is what was struck out.
    return run.text
      .split(STRUCK)
      .flatMap((part, at) => (at % 2 ? within(part, { strike: true }) : readLinks(part, before)));
  });

const styled = (run: Block, more: Block): Block =>
  Array.isArray(run.content)
    ? { ...run, content: run.content.map((each) => styled(each, more)) }
    : { ...run, styles: { ...propsIn(run.styles), ...more } };

/** A line that is moved in belongs to the last one before it that isn't as far. */
function depthOf(indent: number, placed: readonly (Placed & { indent: number })[]): number {
  if (indent === 0) return 0;
  const near = placed.findLast((one) => one.indent <= indent);
  return near ? near.depth + (near.indent < indent ? 1 : 0) : 0;
}

function nest(placed: readonly Placed[]): Block[] {
  const top: Block[] = [];
  /** The last block of each depth, with the list of those inside it. */
  const open: Block[][] = [top];
  for (const { block, depth, number } of placed) {
    const children: Block[] = [];
    const level = Math.min(depth, open.length - 1);
    const siblings = open[level]!;
    siblings.push({ ...block, ...startAt(number, block, siblings.at(-1)), children });
    open.splice(level + 1, open.length, children);
  }
  return top;
}

/** The editor counts a list's items from its first, which says where it begins. */
function startAt(number: number | undefined, block: Block, before: Block | undefined): Block {
  if (number === undefined || block.type !== 'numberedListItem') return {};
  const { start: _, ...props } = propsOf(block);
  const isFirst = before?.type !== block.type;
  return { props: isFirst && number > 1 ? { ...props, start: number } : props };
}
