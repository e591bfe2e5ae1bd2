import { isOpenableUrl } from './open-links';

const MARKS = 'a, b, strong, i, em, u, s, del, ins, sub, sup, code';
const WHOLE_BLOCKS = 'h1, h2, h3, h4, h5, h6, pre, ul, ol, table, thead, tbody, tr';
const COMES_ALONG = `${MARKS}, ${WHOLE_BLOCKS}, span`;
const PARTS = 'p, li, dl, dt, dd, blockquote, th, td, br, hr, img, input[type=checkbox]';
const KEPT = `${MARKS}, ${WHOLE_BLOCKS}, ${PARTS}`;
const FIELDS = 'textarea, input:not([type=checkbox], [type=radio])';
const SECRETS = '[type=password], .bm-masked';
const WITHOUT_WORDS = 'br, hr, img, input';
/** What only adorns a page has no words for those who can't see it. */
const ADORNS = 'img:not([alt]), img[alt=""]';
/** Without a style the columns of a copied table would touch. */
export const CELL_PADDING = '6';
const ATTRIBUTES = ['start', 'colspan', 'rowspan', 'align', 'dir', 'type', 'checked', 'alt'];

/**
 * What is copied from a page goes into letters and documents with its headings, lists and links. The browser would add
 * the colours of the page, and in the dark look that is pale text on black.
 */
export function copyWithoutLook(): () => void {
  const onCopy = (event: ClipboardEvent) => {
    const selection = getSelection();
    if (event.defaultPrevented || !event.clipboardData || !selection || selection.isCollapsed) return;
    if (event.target instanceof Element && event.target.closest(`${FIELDS}, [contenteditable]`)) return;
    // Only the browser's own copy has what was written into a field among the words. It would tell a hidden key as well.
    const fields = document.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>(FIELDS);
    const filled = [...fields].filter((field) => field.value && selection.containsNode(field));
    if (filled.length > 0 && !filled.some((field) => field.matches(SECRETS))) return;
    // Elsewhere "12\u00a0€" is no number, and a command with such a space isn't found. The browser's own copy does the same.
    event.clipboardData.setData('text/plain', selection.toString().replaceAll('\u00a0', ' '));
    event.clipboardData.setData('text/html', structureOf(selection.getRangeAt(0)));
    event.preventDefault();
  };
  // Behind those of tables and editors, which copy in forms of their own.
  window.addEventListener('copy', onCopy);
  return () => window.removeEventListener('copy', onCopy);
}

/** The HTML of what lies in a range, without any style. */
function structureOf(range: Range): string {
  let around: Node | null = range.commonAncestorContainer;
  // A word of a link is a link, and two items are a list; a word of an item is only a word.
  while (around instanceof Text || (around instanceof Element && around.matches(COMES_ALONG)))
    around = around.parentNode;
  const holder = document.createElement('div');
  holder.append(...[...(around?.childNodes ?? [])].flatMap((node) => copyOf(node, range)));
  return holder.innerHTML;
}

function copyOf(node: Node, range: Range): Node[] {
  if (!range.intersectsNode(node)) return [];
  if (node instanceof Text) return wordsOf(node, range);
  // What is written into a field can't be marked from outside, and lies below it all the same.
  if (!(node instanceof HTMLElement) || node.matches(`${ADORNS}, ${FIELDS}, select`)) return [];
  const { display, userSelect, visibility } = getComputedStyle(node);
  if (display === 'none' || userSelect === 'none' || visibility === 'hidden') return [];
  // Of what is folded in, only the heading is seen.
  const seen = node.matches('details:not([open])')
    ? node.querySelectorAll(':scope > summary')
    : node.childNodes;
  const parts = [...seen].flatMap((child) => copyOf(child, range));
  const isKept = node.matches(KEPT) && !leadsNowhere(node) && !isOnlyPlaced(node);
  const isAround = parts.length === 1 && parts[0] instanceof HTMLDivElement;
  if (!isKept && (isAround || /^(inline|contents)/.test(display))) return parts;
  const copy = document.createElement(isKept ? node.localName : 'div');
  copy.append(...parts);
  // A selection often ends at the very beginning of the next line.
  const isEmpty = /^[ \t\n]*$/.test(copy.textContent) && !copy.querySelector(WITHOUT_WORDS);
  if (isEmpty && !copy.matches(`th, td, ${WITHOUT_WORDS}`))
    return parts.filter((part) => part instanceof Text);
  // In a document the end of its last line would be another, empty one.
  const end = copy.localName === 'code' && copy.lastChild;
  if (end instanceof Text) end.data = end.data.replace(/\n$/, '');
  for (const name of isKept ? ATTRIBUTES : [])
    if (node.hasAttribute(name)) copy.setAttribute(name, node.getAttribute(name)!);
  if (copy instanceof HTMLTableElement && node instanceof HTMLTableElement) {
    copy.setAttribute('cellpadding', CELL_PADDING);
    keepColumns(copy, node, range);
  }
  if (copy instanceof HTMLAnchorElement) copy.href = node.getAttribute('href')!;
  if (copy instanceof HTMLImageElement && node instanceof HTMLImageElement) {
    copy.src = node.src;
    copy.width = node.width;
  }
  return [copy];
}

/** Who marks several rows may begin with any cell of the first. It stays in its column, above those of the next rows. */
function keepColumns({ rows: [first, second] }: HTMLTableElement, { rows }: HTMLTableElement, range: Range) {
  const cells = [...([...rows].find((row) => range.intersectsNode(row))?.cells ?? [])];
  if (!first || !second || first.cells.length === cells.length) return;
  for (const cell of cells) if (!range.intersectsNode(cell)) first.insertCell(0);
}

/** Pages of Brimlet and files beside a text are found by nobody else. */
const leadsNowhere = (node: Element) => node.matches('a') && !isOpenableUrl(node.getAttribute('href'));

/** Messages and cards lie in lists, too, which show neither dots nor numbers. */
function isOnlyPlaced(node: Element): boolean {
  const list = node.matches('ul, ol, li') ? node.closest('ul, ol') : null;
  return list !== null && getComputedStyle(list).listStyleType === 'none';
}

function wordsOf(text: Text, range: Range): Node[] {
  const from = text === range.startContainer ? range.startOffset : 0;
  const words = text.data.slice(from, text === range.endContainer ? range.endOffset : undefined);
  const holder = text.parentElement!;
  if (holder.closest('pre') || !/^(pre|break)/.test(getComputedStyle(holder).whiteSpace))
    return [new Text(words)];
  // Only a style would keep these lines and spaces.
  return words
    .split('\n')
    .flatMap((line, at) => [
      ...(at > 0 ? [document.createElement('br')] : []),
      new Text(line.replace(/ (?= )/g, '\u00a0')),
    ]);
}
