/**
 * A text with mentions and the surface that shows it: text runs, chips that stand for a whole mention, breaks.
 * Everything here turns places in one into places in the other.
 */

/** Gives the caret a place beside a chip; it belongs to no text. */
export const FILLER = '\u200B';
export const MARKER = 'data-mention-marker';

const visible = (text: string) => text.replaceAll(FILLER, '');
const isElement = (node: Node): node is HTMLElement => node.nodeType === 1;
const isText = (node: Node): node is Text => node.nodeType === 3;
const isBlock = (node: Node) => node.nodeName === 'DIV' || node.nodeName === 'P';

/** The text that a node stands for; `written` is what stands before it. */
function textOf(node: Node, written = ''): string {
  if (isText(node)) return visible(node.data);
  if (!isElement(node)) return '';
  const marker = node.getAttribute(MARKER);
  if (marker !== null) return marker;
  if (node.nodeName === 'BR') return '\n';
  let text = isBlock(node) && written !== '' ? '\n' : '';
  for (const child of node.childNodes) text += textOf(child, written + text);
  return text;
}

export function readSurface(surface: Node): string {
  let text = '';
  for (const child of surface.childNodes) text += textOf(child, text);
  return text;
}

/** Where a place in the surface lies in the text. */
export function textOffset(surface: Node, container: Node, offset: number): number {
  const before = surface.ownerDocument!.createRange();
  before.setStart(surface, 0);
  const chip = (isElement(container) ? container : container.parentElement)?.closest(`[${MARKER}]`);
  // Inside a chip is after it.
  if (chip && surface.contains(chip)) before.setEndAfter(chip);
  else before.setEnd(container, offset);
  return readSurface(before.cloneContents()).length;
}

export interface SurfacePlace {
  node: Node;
  offset: number;
}

/** The place of a text offset; within a mention that is right behind its chip. */
export function surfacePlace(surface: Node, offset: number): SurfacePlace {
  let count = 0;
  const after = (node: Node): SurfacePlace => ({
    node: node.parentNode!,
    offset: [...node.parentNode!.childNodes].indexOf(node as ChildNode) + 1,
  });
  const walk = (parent: Node): SurfacePlace | null => {
    for (const node of parent.childNodes) {
      if (isText(node)) {
        const length = visible(node.data).length;
        if (count + length >= offset) return { node, offset: rawOffset(node.data, offset - count) };
        count += length;
      } else if (isElement(node)) {
        const marker = node.getAttribute(MARKER);
        const length = marker !== null ? marker.length : node.nodeName === 'BR' ? 1 : null;
        if (length !== null) {
          count += length;
          if (count >= offset) return after(node);
          continue;
        }
        if (isBlock(node) && count > 0) count += 1;
        const found = walk(node);
        if (found) return found;
      }
    }
    return null;
  };
  return walk(surface) ?? { node: surface, offset: surface.childNodes.length };
}

/** The index in a run behind its n-th visible character. */
function rawOffset(data: string, characters: number): number {
  let index = 0;
  for (let seen = 0; seen < characters; index++) if (data[index] !== FILLER) seen++;
  return index;
}
