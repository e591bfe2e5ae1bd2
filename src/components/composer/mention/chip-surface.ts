import { type Mention, textPieces } from '@/common/mentions/mention-tokens.pure';
import { type HighlightKind, highlightsWithin } from './inline-highlight.pure';
import { FILLER, MARKER, readSurface, surfacePlace, textOffset } from './surface-offsets.pure';

/** The visible half of a mention field: it draws a text and tells where the caret is, and decides nothing. */

export interface MentionChipSpot {
  element: HTMLElement;
  token: string;
  mention: Mention;
}

type Wanted = { run: string } | { token: string; mention: Mention };

/** Runs and chips take turns, so that the caret has a place on either side of every chip. */
function wantedNodes(text: string): Wanted[] {
  const nodes: Wanted[] = [];
  let run = '';
  for (const piece of textPieces(text)) {
    if (!piece.mention) run += piece.text;
    else {
      nodes.push({ run: run || FILLER }, { token: piece.text, mention: piece.mention });
      run = '';
    }
  }
  // The last line only shows once something stands on it.
  if (run.endsWith('\n')) run += FILLER;
  if (nodes.length > 0) nodes.push({ run: run || FILLER });
  else if (run) nodes.push({ run });
  return nodes;
}

/** Changes only what differs: marks of the spell checker and running animations stay. */
export function drawSurface(surface: HTMLElement, text: string): MentionChipSpot[] {
  const { ownerDocument: page } = surface;
  const chips: MentionChipSpot[] = [];
  let node: ChildNode | null = surface.firstChild;
  for (const wanted of wantedNodes(text)) {
    if ('run' in wanted) {
      if (node?.nodeType === 3) {
        changeRun(node as Text, wanted.run);
        node = node.nextSibling;
      } else surface.insertBefore(page.createTextNode(wanted.run), node);
      continue;
    }
    const { token, mention } = wanted;
    let element = node as HTMLElement | null;
    if (element?.nodeType === 1 && element.getAttribute(MARKER) === token) node = element.nextSibling;
    else {
      element = page.createElement('span');
      element.className = 'mention-pill';
      element.contentEditable = 'false';
      element.setAttribute(MARKER, token);
      if (node?.nodeType === 1) {
        const replaced = node;
        node = node.nextSibling;
        replaced.replaceWith(element);
      } else surface.insertBefore(element, node);
    }
    chips.push({ element, token, mention });
  }
  while (node) {
    const extra: ChildNode = node;
    node = node.nextSibling;
    extra.remove();
  }
  highlight(surface);
  return chips;
}

function changeRun(run: Text, text: string): void {
  const old = run.data;
  if (old === text) return;
  let start = 0;
  while (start < old.length && old[start] === text[start]) start++;
  let end = 0;
  const rest = Math.min(old.length, text.length) - start;
  while (end < rest && old[old.length - 1 - end] === text[text.length - 1 - end]) end++;
  run.replaceData(start, old.length - start - end, text.slice(start, text.length - end));
}

export { readSurface };

/** The selected stretch of the text; nothing while the selection lies elsewhere. */
export function selectionIn(surface: HTMLElement): [from: number, to: number] | null {
  const selection = surface.ownerDocument.getSelection();
  if (!selection?.rangeCount) return null;
  const range = selection.getRangeAt(0);
  if (!surface.contains(range.startContainer) || !surface.contains(range.endContainer)) return null;
  return rangeIn(surface, range);
}

export const rangeIn = (surface: HTMLElement, range: AbstractRange): [from: number, to: number] => [
  textOffset(surface, range.startContainer, range.startOffset),
  textOffset(surface, range.endContainer, range.endOffset),
];

export function select(surface: HTMLElement, from: number, to = from): void {
  const [start, end] = [surfacePlace(surface, from), surfacePlace(surface, to)];
  const selection = surface.ownerDocument.getSelection();
  selection?.setBaseAndExtent(start.node, start.offset, end.node, end.offset);
}

/** Selects and scrolls there; browsers do so only for what they wrote themselves. */
export function goTo(surface: HTMLElement, from: number, to = from): void {
  select(surface, from, to);
  if (surface.scrollHeight <= surface.clientHeight) return;
  const { node, offset } = surfacePlace(surface, to);
  const range = surface.ownerDocument.createRange();
  range.setStart(node, offset);
  // The sign behind the caret tells its line, also where a new one begins.
  if (node.nodeType === 3 && offset < (node as Text).length) range.setEnd(node, offset + 1);
  const line = [...range.getClientRects()].at(-1);
  if (!line) return;
  const { top, bottom } = surface.getBoundingClientRect();
  surface.scrollTop += Math.max(0, line.bottom - bottom) - Math.max(0, top - line.top);
}

/**
 * Takes the caret past what can't be seen beside a chip, so that the arrow key that is being pressed moves it by
 * something that can.
 */
export function passFillers(surface: HTMLElement, direction: 'left' | 'right', extend: boolean): void {
  const selection = surface.ownerDocument.getSelection();
  if (!selection || !(extend || selection.isCollapsed)) return;
  for (;;) {
    const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
    if (!anchorNode || !focusNode || !surface.contains(focusNode)) return;
    const at = textOffset(surface, focusNode, focusOffset);
    selection.modify(extend ? 'extend' : 'move', direction, 'character');
    const isStuck = selection.focusNode === focusNode && selection.focusOffset === focusOffset;
    if (isStuck) return;
    if (textOffset(surface, selection.focusNode!, selection.focusOffset) !== at) {
      selection.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset);
      return;
    }
  }
}

/** The ranges that each surface has coloured, in lists that all of a page share. */
const coloured = new WeakMap<HTMLElement, [highlight: Highlight, range: Range][]>();

/** From here on only what can be seen is coloured: with every key the browser moves each coloured range. */
const LONG_TEXT = 10_000;

const isLong = (surface: HTMLElement): boolean => surface.textContent.length > LONG_TEXT;

/** Colours what has come into view; a short text is coloured already. */
export function highlightView(surface: HTMLElement): void {
  if (isLong(surface)) highlight(surface);
}

/** Markdown marks get their colour without a change to the surface itself. */
function highlight(surface: HTMLElement): void {
  if (typeof CSS === 'undefined' || !('highlights' in CSS)) return;
  clearHighlights(surface);
  const view = isLong(surface) ? viewOf(surface) : null;
  const ranges: [Highlight, Range][] = [];
  for (const node of surface.childNodes) {
    if (node.nodeType !== 3) continue;
    const run = node as Text;
    const [first, last] = view ? seenPart(run, view) : [0, run.length];
    for (const { kind, from, to } of highlightsWithin(run.data, first, last)) {
      const range = surface.ownerDocument.createRange();
      range.setStart(node, from);
      range.setEnd(node, to);
      const list = highlightList(kind);
      list.add(range);
      ranges.push([list, range]);
    }
  }
  coloured.set(surface, ranges);
}

interface Stretch {
  top: number;
  bottom: number;
}

/** What shows of the field, and as much again on either side, for whoever scrolls. */
function viewOf(surface: HTMLElement): Stretch {
  const { top, bottom } = surface.getBoundingClientRect();
  const shown = { top: Math.max(top, 0), bottom: Math.min(bottom, window.innerHeight) };
  const around = Math.max(shown.bottom - shown.top, 0);
  return { top: shown.top - around, bottom: shown.bottom + around };
}

/** Lines follow each other downwards, so that a few looks find the first and the last one in view. */
function seenPart(run: Text, { top, bottom }: Stretch): [from: number, to: number] {
  const range = run.ownerDocument.createRange();
  const firstWhere = (isReached: (line: DOMRect) => boolean) => {
    let [low, high] = [0, run.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      range.setStart(run, middle);
      range.setEnd(run, middle + 1);
      if (isReached(range.getBoundingClientRect())) high = middle;
      else low = middle + 1;
    }
    return low;
  };
  return [firstWhere((line) => line.bottom > top), firstWhere((line) => line.top >= bottom)];
}

export function clearHighlights(surface: HTMLElement): void {
  for (const [list, range] of coloured.get(surface) ?? []) list.delete(range);
  coloured.delete(surface);
}

function highlightList(kind: HighlightKind): Highlight {
  const name = `mention-text-${kind}`;
  let list = CSS.highlights.get(name);
  if (!list) {
    list = new Highlight();
    CSS.highlights.set(name, list);
  }
  return list;
}
