import { type DefaultTreeAdapterTypes, parse } from 'parse5';
import type { EditRefusal } from '@/common/design/design-records';
import { type DesignEdit, type ElementAddress, fingerprintOf } from '@/common/design/frame-messages';
import { type PageOutline, sameElements, withNews } from '@/common/design/page-outline.pure';
import { extensionOf } from '@/common/files/extensions.pure';
import { djb2, fnv1a } from '@/common/text/hash.pure';

/**
 * Writes changes that were made on the shown page into its source. The file is somebody's handwork under review, so it is
 * never printed anew from a tree: only the characters of the one attribute or the one text are replaced.
 */

type Document = DefaultTreeAdapterTypes.Document;
type Element = DefaultTreeAdapterTypes.Element;
type ParentNode = DefaultTreeAdapterTypes.ParentNode;

const EDITABLE_ATTRS: ReadonlySet<string> = new Set(['src', 'alt', 'href', 'title', 'poster']);
const ADDRESSES: ReadonlySet<string> = new Set(['src', 'href', 'poster']);
/** What they say or point to runs, or changes the whole page. A page in a frame is a stranger and may ask for anything. */
const CODE: ReadonlySet<string> = new Set([
  'base',
  'link',
  'meta',
  'script',
  'style',
  'template',
  'noscript',
  'iframe',
  'object',
  'embed',
  'noembed',
  'noframes',
  'xmp',
  'plaintext',
]);

export interface EditResult {
  html: string;
  /** How many edits changed something. */
  applied: number;
  refused: EditRefusal[];
  changed: boolean;
  /** Nobody has written the page since it was shown, if it is known how. */
  isAsShown?: boolean;
  /** What it was shown as, with these edits. */
  shown?: PageOutline;
}

interface Splice {
  start: number;
  end: number;
  text: string;
}

export const isEditablePage = (path: string) => /^html?$/.test(extensionOf(path));

const elementsIn = (node: ParentNode) =>
  node.childNodes.filter((child): child is Element => 'tagName' in child);

function elementAt(document: Document, address: ElementAddress): Element | undefined {
  const root = elementsIn(document).find(({ tagName }) => tagName === 'html');
  if (address === '') return root;
  return address
    .split('.')
    .reduce<Element | undefined>(
      (at, place) => (at && /^\d+$/.test(place) ? elementsIn(at)[Number(place)] : undefined),
      root,
    );
}

/** The element's fingerprint, as the inspector makes it. */
const textOf = (element: Element) =>
  fingerprintOf(element.childNodes.map((child) => ('value' in child ? child.value : '')).join(''));

/** Whether a page may point there. Browsers overlook blanks and control characters inside an address. */
export function isSafeUrl(text: string): boolean {
  const address = text.replace(/[\0-\x20]+/g, '');
  const scheme = /^[a-z][a-z\d+.-]*(?=:)/i.exec(address)?.[0].toLowerCase();
  if (scheme === 'data') return /^data:image\/(?:png|jpeg|gif|webp|svg\+xml|avif);/i.test(address);
  return !scheme || ['http', 'https', 'mailto', 'tel'].includes(scheme);
}

/** Some editors begin a file with it. Browsers pass over it; to the parser it would be the page's first text. */
const BYTE_ORDER_MARK = '\uFEFF';

const digest = (text: string) => text && fnv1a(text).toString(36) + (djb2(text) >>> 0).toString(36);

/** What the page consists of, by which its elements are known again once others have written it. */
export const outlineOf = (source: string): PageOutline => outlineOfTree(parse(withoutMark(source)));

function outlineOfTree(document: Document): PageOutline {
  const lines: string[] = [];
  const waiting = elementsIn(document).map((element) => ({ element, depth: 0 }));
  for (let one = waiting.pop(); one; one = waiting.pop()) {
    const { element, depth } = one;
    const attrs = element.attrs.map(({ name, value }) => `${name}=${value}`).sort();
    const text = element.childNodes.map((child) => ('value' in child ? child.value : '')).join('');
    const own = [attrs.join('\n'), text.replace(/\s+/g, ' ').trim()].map((part) => digest(part) || '-');
    lines.push([depth, element.tagName, ...own].join(' '));
    for (const child of elementsIn(element).reverse()) waiting.push({ element: child, depth: depth + 1 });
  }
  return lines;
}

const withoutMark = (source: string) =>
  source.startsWith(BYTE_ORDER_MARK) ? source.slice(BYTE_ORDER_MARK.length) : source;

/**
 * Each edit lands or is refused for itself. `shown` is the page that they were made on, if it is known: others may have
 * written the file since.
 */
export function applyEdits(source: string, edits: readonly DesignEdit[], shown?: PageOutline): EditResult {
  if (source.startsWith(BYTE_ORDER_MARK)) {
    const { html, ...result } = applyEdits(withoutMark(source), edits, shown);
    return { html: BYTE_ORDER_MARK + html, ...result };
  }
  const document = parse(source, { sourceCodeLocationInfo: true });
  const now = shown && outlineOfTree(document);
  const isAsShown = !now || (now.length === shown.length && now.every((line, i) => line === shown[i]));
  const places = isAsShown ? undefined : sameElements(shown, now);
  const isWrittenOnce = startTagsWrittenOnce(document);
  const changes = edits.map((edit) => {
    const nodeId = places ? places.get(edit.nodeId) : edit.nodeId;
    return {
      edit,
      ...(nodeId === undefined
        ? refuse('The page has changed since you opened it — this element can’t be told for sure any more.')
        : changeOf(source, document, { ...edit, nodeId }, isWrittenOnce)),
    };
  });

  // From the end backwards, so that none moves the place of another.
  const order = changes
    .flatMap((change) => change.splices.map((splice) => ({ ...splice, change })))
    .sort((one, other) => other.start - one.start || other.end - one.end);
  for (const [i, later] of order.entries()) {
    const earlier = order[i + 1];
    if (!earlier || earlier.end <= later.start) continue;
    // Whoever sent them sees another page than the file has; which one is right can't be told.
    for (const { change } of [later, earlier]) change.clashes = true;
  }

  let html = source;
  for (const { start, end, text, change } of order)
    if (!change.clashes) html = html.slice(0, start) + text + html.slice(end);
  const shownNow = (): PageOutline => {
    if (!places) return outlineOf(html);
    const landed = changes.filter(({ splices, clashes }) => splices.length > 0 && !clashes);
    const written = landed.map(({ edit: { nodeId } }) => [nodeId, places.get(nodeId)!] as const);
    return withNews(shown!, outlineOf(html), new Map(written));
  };
  return {
    html,
    applied: changes.filter(({ splices, clashes }) => splices.length > 0 && !clashes).length,
    refused: changes.flatMap(({ edit: { nodeId }, reasons, clashes }) =>
      [...reasons, ...(clashes ? [CLASH] : [])].map((reason) => ({ nodeId, reason })),
    ),
    changed: html !== source,
    ...(shown && { isAsShown, shown: shownNow() }),
  };
}

const CLASH = 'Two changes touched the same markup; none of that pair was written.';

interface Change {
  splices: Splice[];
  reasons: string[];
  clashes?: boolean;
}

const refuse = (reason: string): Change => ({ splices: [], reasons: [reason] });

function changeOf(
  source: string,
  document: Document,
  edit: DesignEdit,
  isWrittenOnce: (element: Element) => boolean,
): Change {
  const element = elementAt(document, edit.nodeId);
  if (!element) return refuse('That element is not in the file any more.');
  const { tagName, sourceCodeLocation: place } = element;
  if (tagName.toLowerCase() !== edit.tag.toLowerCase())
    return refuse(`The page has changed since you opened it — expected <${edit.tag}>, found <${tagName}>.`);
  if (edit.originalText !== null && edit.originalText !== textOf(element))
    return refuse('The page has changed since you opened it — this element says something else now.');
  // Browsers also repeat an element that was closed too early: its tag then stands for several.
  if (!place?.startTag || !isWrittenOnce(element))
    return refuse(
      'This element is implied by the markup rather than written in it, so it cannot be edited here.',
    );
  if (CODE.has(tagName) && (edit.text !== undefined || edit.attrs))
    return refuse('This element is code rather than something one sees, so it cannot be edited here.');

  const { startTag, endTag } = place;
  const splices: Splice[] = [];
  const reasons: string[] = [];
  const known = place.attrs ?? {};
  const inserted = insertionPoint(source, startTag, Object.values(known));
  const write = (name: string, value: string) => `${name}="${escapeValue(value)}"`;

  if (edit.style !== undefined) {
    const { style } = known;
    const text = edit.style && write('style', edit.style);
    if (style) splices.push({ start: style.startOffset, end: style.endOffset, text });
    else if (text) splices.push({ start: inserted, end: inserted, text: ` ${text}` });
  }
  for (const [name, value] of Object.entries(edit.attrs ?? {})) {
    const key = name.toLowerCase();
    const attribute = Object.hasOwn(known, key) ? known[key] : undefined;
    if (!EDITABLE_ATTRS.has(key)) reasons.push(`This surface does not change the "${name}" attribute.`);
    else if (ADDRESSES.has(key) && !isSafeUrl(value))
      reasons.push(`That address is not one a page may point at ("${value.slice(0, 40)}").`);
    else if (attribute && value)
      splices.push({ start: attribute.startOffset, end: attribute.endOffset, text: write(key, value) });
    else if (attribute)
      splices.push({ start: beforeAttribute(source, attribute), end: attribute.endOffset, text: '' });
    else if (value) splices.push({ start: inserted, end: inserted, text: ` ${write(key, value)}` });
  }
  if (edit.text !== undefined) {
    if (!endTag)
      return refuse('This element has no closing tag in the file, so its text cannot be replaced.');
    if (elementsIn(element).length > 0)
      return refuse('This element holds other elements now, so replacing its text would delete them.');
    const lineEnd = source.includes('\r\n') ? '\r\n' : '\n';
    const text = escapeText(edit.text).replace(/\r?\n/g, lineEnd);
    // Of these, browsers pass over a first line that is empty.
    const isPassedOver = /^(?:pre|textarea|listing)$/.test(tagName) && text.startsWith(lineEnd);
    splices.push({
      start: startTag.endOffset,
      end: endTag.startOffset,
      text: isPassedOver ? lineEnd + text : text,
    });
  }
  return { splices, reasons };
}

function startTagsWrittenOnce(document: Document): (element: Element) => boolean {
  const counts = new Map<number, number>();
  const waiting: ParentNode[] = [document];
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    for (const element of elementsIn(node)) {
      const start = element.sourceCodeLocation?.startOffset;
      if (start !== undefined) counts.set(start, (counts.get(start) ?? 0) + 1);
      waiting.push(element);
    }
  }
  return ({ sourceCodeLocation }) => counts.get(sourceCodeLocation?.startOffset ?? -1) === 1;
}

interface Span {
  startOffset: number;
  endOffset: number;
}

/** Behind the last thing in the tag; a slash there closes the tag, unless it ends an unquoted value. */
function insertionPoint(source: string, { endOffset }: Span, attributes: readonly Span[]): number {
  let at = endOffset;
  while (/[\s/>]/.test(source[at - 1]!)) at--;
  return Math.max(at, ...attributes.map((attribute) => attribute.endOffset));
}

/** The blank before an attribute goes with it, but a tag that is written over several lines keeps its lines. */
function beforeAttribute(source: string, { startOffset, endOffset }: Span): number {
  let at = startOffset;
  while (/\s/.test(source[at - 1]!)) at--;
  const blank = source.slice(at, startOffset);
  return /[\r\n]/.test(blank) || !/[\s/>]/.test(source[endOffset]!) ? startOffset : at;
}

const escapeValue = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('"', '&quot;').replaceAll('<', '&lt;');
const escapeText = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
