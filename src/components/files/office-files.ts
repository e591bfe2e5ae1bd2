import { strFromU8, unzipSync } from 'fflate';
import { NOT_SHOWN, type Sheet, TOO_LARGE } from './preview-content';

/**
 * What workbooks and Word documents say, without how they look. Both are packed folders of XML. A library that reads all
 * of either format weighs more than the rest of the page; here nothing is calculated, run or fetched.
 */

/** A small file can unpack to one that fills the memory. */
const MOST_UNPACKED = 24 * 1024 * 1024;
const MOST_COLUMNS = 100;

type Parts = (name: string) => string | undefined;

function unpack(bytes: Uint8Array, wanted: (name: string) => boolean): Parts {
  let size = 0;
  let files: Record<string, Uint8Array>;
  try {
    files = unzipSync(bytes, {
      filter({ name, originalSize }) {
        if (!wanted(name)) return false;
        size += originalSize;
        if (size > MOST_UNPACKED) throw new Error(TOO_LARGE);
        return true;
      },
    });
  } catch (error) {
    throw size > MOST_UNPACKED ? error : new Error(NOT_SHOWN);
  }
  return (name) => (Object.hasOwn(files, name) ? strFromU8(files[name]!) : undefined);
}

const parse = (xml: string | undefined) => new DOMParser().parseFromString(xml || '<none/>', 'text/xml');
/** The names of these formats are their own; the prefixes in front of them are up to whoever wrote the file. */
const all = (node: Document | Element, name: string) => [...node.getElementsByTagNameNS('*', name)];
const children = (node: Element, name: string) =>
  [...node.children].filter((child) => child.localName === name);
const attribute = (node: Element | undefined, name: string) =>
  [...(node?.attributes ?? [])].find(({ localName }) => localName === name)?.value;

/** One sheet of a workbook, the first unless another is named, and at most so many rows of it. */
export async function openWorkbook(bytes: Uint8Array, mostRows: number, wanted?: string): Promise<Sheet> {
  if (bytes[0] !== 0xd0 || bytes[1] !== 0xcf) return readWorkbook(bytes, mostRows, wanted);
  const { readOldWorkbook } = await import('./old-workbook');
  return readOldWorkbook(bytes, mostRows, showNumber, wanted);
}

function readWorkbook(bytes: Uint8Array, mostRows: number, wanted?: string): Sheet {
  const book = unpack(bytes, (name) => /^xl\/(?:_rels\/)?workbook\.xml/.test(name));
  const about = parse(book('xl/workbook.xml'));
  const from1904 = /^(?:1|true)$/.test(attribute(all(about, 'workbookPr')[0], 'date1904') ?? '');
  const sheets = all(about, 'sheet');
  const names = sheets.map((sheet) => attribute(sheet, 'name') ?? '');
  const at = Math.max(0, wanted === undefined ? 0 : names.indexOf(wanted));
  const link = attribute(sheets[at], 'id');
  const target = all(parse(book('xl/_rels/workbook.xml.rels')), 'Relationship')
    .find((relation) => relation.getAttribute('Id') === link)
    ?.getAttribute('Target');
  const place = target?.startsWith('/') ? target.slice(1) : `xl/${target}`;
  const part = unpack(bytes, (name) => [place, 'xl/sharedStrings.xml', 'xl/styles.xml'].includes(name));
  const xml = part(place);
  if (xml === undefined) throw new Error(NOT_SHOWN);

  const texts = all(parse(part('xl/sharedStrings.xml')), 'si').map(textOfCell);
  const formats = formatsOf(parse(part('xl/styles.xml'))).map((format) => countedFrom(format, from1904));
  const rows = all(parse(firstRows(xml, mostRows)), 'row').map((row) => {
    const cells: string[] = [];
    for (const cell of children(row, 'c')) {
      const column = columnOf(cell.getAttribute('r')) ?? cells.length;
      if (column >= MOST_COLUMNS) break;
      while (cells.length < column) cells.push('');
      cells[column] = cellText(cell, texts, formats);
    }
    return cells;
  });
  return { names, name: names[at] ?? '', rows: rows.filter((row) => row.some(Boolean)) };
}

/** The sheet without the rows that nobody gets to see: parsing them takes longest. */
function firstRows(xml: string, most: number): string {
  let end = 0;
  for (let count = 0; count < most; count++) {
    const next = xml.indexOf('</row>', end);
    if (next < 0) return xml;
    end = next + '</row>'.length;
  }
  return `${xml.slice(0, end)}</sheetData></worksheet>`;
}

/** "AB12" stands in the column with the index 27. */
function columnOf(place: string | null): number | undefined {
  const letters = /^[A-Z]{1,3}/.exec(place ?? '')?.[0];
  if (!letters) return undefined;
  return [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1;
}

/** Without the reading aids that stand above Asian letters. */
const textOfCell = (node: Element) =>
  all(node, 't')
    .filter(({ parentElement }) => parentElement?.localName !== 'rPh')
    .map(({ textContent }) => textContent)
    .join('');

/** How a cell shows its number; nothing for a date that no calendar has. */
type Format = (value: number) => string | undefined;

/** Sums of decimals carry a long tail that no program shows. */
const withoutTail = (value: number) => (Number.isInteger(value) ? value : Number(value.toPrecision(12)));

const percentOf: Format = (value) => `${Number((value * 100).toPrecision(6))}%`;

/** With so many digits at least, as postal codes have them. */
const withDigits =
  (least: number): Format =>
  (value) =>
    String(withoutTail(value)).replace(/\d+/, (whole) => whole.padStart(least, '0'));

/** What these formats have by their number alone. */
const AMOUNTS: Readonly<Record<string, string>> = { 1: '0', 2: '0.00', 3: '#,##0', 4: '#,##0.00' };
/** Text in quotes or behind a backslash, a currency or colour in brackets, room as wide as a sign, and plain signs. */
const AROUND = String.raw`((?:"[^"]*"|\\.|\[[^\]<>=]*\]|[_*].|[^\d#?@.,;"\\[\]_*/])*)`;
const AMOUNT = new RegExp(String.raw`^${AROUND}(#,##)?0(?:\.(0+))?${AROUND}(?:;|$)`);

/** Writes numbers with the decimals that a format gives them, and with what stands around them, such as a currency. */
function amountIn(code: string): Format | undefined {
  const found = AMOUNT.exec(code);
  if (!found) return undefined;
  const [before, behind] = [found[1]!, found[4]!].map((signs) =>
    signs
      .replace(/"([^"]*)"|\\(.)|\[\$([^\]-]*)[^\]]*\]|\[[^\]]*\]|[_*]./g, '$1$2$3')
      .replaceAll(' ', '\u00a0'),
  );
  const decimals = found[3]?.length ?? 0;
  const { format } = new Intl.NumberFormat('en', {
    minimumFractionDigits: decimals,
    maximumFractionDigits: decimals,
    // Without a fraction, "1,950" is less than two to half of all readers.
    useGrouping: found[2] !== undefined && decimals > 0,
    signDisplay: 'negative',
  });
  return (value) =>
    format(withoutTail(value))
      .replace(/[\d.,]+/, (digits) => `${before}${digits}${behind}`)
      .trim();
}

/** What the numbers of a cell mean, by the cell's style: a date is stored as a count of days. */
function formatsOf(styles: Document): Format[] {
  const own = new Map(
    all(styles, 'numFmt').map((format) => [
      format.getAttribute('numFmtId'),
      format.getAttribute('formatCode'),
    ]),
  );
  const [cells] = all(styles, 'cellXfs');
  return (cells ? children(cells, 'xf') : []).map((style) => {
    const id = style.getAttribute('numFmtId');
    return formatFor(own.get(id) ?? AMOUNTS[id ?? ''] ?? '', Number(id));
  });
}

function formatFor(whole: string, number = 0): Format {
  const written = whole.replace(/"[^"]*"|\\./g, '');
  const code = written.replace(/\[[^\]]*\]/g, '');
  // Added up, they go on behind the 24th hour.
  if ((number >= 45 && number <= 47) || /\[[hms]+\]/i.test(written)) return hoursIn;
  if ((number >= 18 && number <= 21) || (/[hs]/i.test(code) && !/[dy]/i.test(code)))
    return (days) => hoursIn(days % 1);
  if ((number >= 14 && number <= 22) || /[dmy]/i.test(code)) return dateOf;
  if (number === 9 || number === 10 || code.includes('%')) return percentOf;
  const [zeros] = /^0{2,}(?=;|$)/.exec(code) ?? [];
  return zeros ? withDigits(zeros.length) : (amountIn(whole) ?? withDigits(1));
}

function cellText(cell: Element, texts: readonly string[], formats: readonly Format[]): string {
  const type = cell.getAttribute('t');
  if (type === 'inlineStr') return textOfCell(cell);
  const value = children(cell, 'v')[0]?.textContent ?? '';
  if (type === 's') return texts[Number(value)] ?? '';
  if (type === 'b') return value === '1' ? 'TRUE' : 'FALSE';
  const number = Number(value);
  if (type === 'str' || type === 'e' || value === '' || !Number.isFinite(number)) return value;
  const format = formats[Number(cell.getAttribute('s') ?? Number.NaN)] ?? withDigits(1);
  return withOwnMarks(format(number) ?? value);
}

const showNumber = (value: number, code: string, from1904: boolean) =>
  withOwnMarks(countedFrom(formatFor(code), from1904)(value) ?? String(value));

const OWN_MARKS = new Intl.NumberFormat().formatToParts(12_345.6);
const ownMark = (part: 'decimal' | 'group') => OWN_MARKS.find(({ type }) => type === part)?.value ?? '';

/** "1,250.50 €" as this computer writes it: "1.250,50 €" where it is a German one. */
const withOwnMarks = (text: string) =>
  text.replace(/(?<=\d)[.,](?=\d)/g, (mark) => ownMark(mark === '.' ? 'decimal' : 'group'));

/** Days since the end of 1899. */
function dateOf(days: number): string | undefined {
  const date = new Date(Math.round((days - 25_569) * 86_400) * 1000);
  if (Number.isNaN(date.getTime())) return undefined;
  const text = date.toISOString();
  return Number.isInteger(days) ? text.slice(0, 10) : `${text.slice(0, 10)} ${text.slice(11, 16)}`;
}

const DAYS_UNTIL_1904 = 1_462;

/** Workbooks that began on an old Mac count their days from 1904. */
const countedFrom = (format: Format, from1904: boolean): Format =>
  from1904 && format === dateOf ? (days) => dateOf(days + DAYS_UNTIL_1904) : format;

/** What has no day, such as when a shop opens or how long somebody worked. */
function hoursIn(days: number): string {
  const seconds = Math.round(Math.abs(days) * 86_400);
  const parts = [Math.floor(seconds / 3_600), Math.floor(seconds / 60) % 60, seconds % 60];
  const shown = parts.slice(0, parts[2] ? 3 : 2).map((part) => String(part).padStart(2, '0'));
  return `${days < 0 ? '-' : ''}${shown.join(':')}`;
}

export type WordBlock =
  | { kind: 'heading'; level: number; text: string }
  | { kind: 'paragraph' | 'item' | 'numbered'; text: string }
  | { kind: 'table'; rows: string[][] };

export function readWordDocument(bytes: Uint8Array): WordBlock[] {
  const part = unpack(bytes, (name) =>
    /^word\/(?:document|styles|numbering|footnotes|endnotes)\.xml$/.test(name),
  );
  const xml = part('word/document.xml');
  if (xml === undefined) throw new Error(NOT_SHOWN);
  const written = parse(xml);
  // What somebody took away or moved elsewhere, and what older programs read a second time.
  for (const name of ['del', 'moveFrom', 'Fallback']) for (const gone of all(written, name)) gone.remove();
  // A table of contents and what is filled in stand in frames of their own, also around a cell or row.
  for (const framed of all(written, 'sdtContent')) framed.parentElement?.replaceWith(...framed.children);
  // From the last one: each is put directly behind the paragraph that holds it.
  for (const box of all(written, 'txbxContent').reverse()) {
    let around = box.parentElement;
    while (around && around.localName !== 'p') around = around.parentElement;
    around?.after(...box.children);
  }
  const notes = numberNotes(written, part);
  const looks = all(parse(part('word/styles.xml')), 'style');
  const styles = new Map(
    looks.map((style) => [attribute(style, 'styleId'), attribute(children(style, 'name')[0], 'val')]),
  );
  const [body] = all(written, 'body');
  const numberOf = wordNumbers(parse(part('word/numbering.xml')), looks);
  return [...(body?.children ?? [])].flatMap((node) => wordBlocks(node, styles, numberOf)).concat(notes);
}

const LETTERS = 'abcdefghijklmnopqrstuvwxyz';
const ROMAN = {
  m: 1000,
  cm: 900,
  d: 500,
  cd: 400,
  c: 100,
  xc: 90,
  l: 50,
  xl: 40,
  x: 10,
  ix: 9,
  v: 5,
  iv: 4,
  i: 1,
};

function inRoman(count: number): string {
  let rest = count;
  return Object.entries(ROMAN)
    .map(([sign, value]) => {
      const times = Math.floor(rest / value);
      rest %= value;
      return sign.repeat(times);
    })
    .join('');
}

function writeCount(count: number, format = 'decimal'): string {
  // Behind z comes aa, then bb.
  const letter = (LETTERS[(count - 1) % 26] ?? '').repeat(Math.ceil(count / 26));
  const small = /Letter$/.test(format) ? letter : /Roman$/.test(format) ? inRoman(count) : String(count);
  return format.startsWith('upper') ? small.toUpperCase() : small;
}

/** Answers with the number that Word writes before an item; none before one with a dot. Each item has to be asked for in turn. */
function wordNumbers(numbering: Document, looks: readonly Element[]): (item: Element) => string {
  const value = (node: Element | undefined, name: string) =>
    attribute(node && children(node, name)[0], 'val');
  const lists = new Map(all(numbering, 'num').map((list) => [attribute(list, 'numId'), list]));
  const levelsOf = new Map(
    all(numbering, 'abstractNum').map((kind) => [attribute(kind, 'abstractNumId'), children(kind, 'lvl')]),
  );
  // Headings mostly have theirs from their style.
  const placeOf = new Map(looks.map((style) => [attribute(style, 'styleId'), all(style, 'numPr')[0]]));
  const counted = new Map<string | undefined, number[]>();
  return (item) => {
    const style = attribute(all(item, 'pStyle')[0], 'val');
    const place = all(item, 'numPr')[0] ?? placeOf.get(style);
    const id = value(place, 'numId');
    const list = lists.get(id);
    const kind = value(list, 'abstractNumId');
    const levels = levelsOf.get(kind) ?? [];
    const ofStyle = levels.findIndex((each) => style && value(each, 'pStyle') === style);
    const depth = Number(value(place, 'ilvl') ?? Math.max(ofStyle, 0));
    const level = levels[depth];
    if (!list || !level || value(level, 'numFmt') === 'bullet') return '';
    // Lists of one kind go on from each other, but for those that begin anew.
    const anew = all(list, 'startOverride');
    const key = anew.length > 0 ? `own ${id}` : kind;
    const own = anew.find(({ parentElement }) => attribute(parentElement!, 'ilvl') === String(depth));
    const counts = (counted.get(key) ?? []).slice(0, depth + 1);
    counts[depth] = (counts[depth] ?? Number(attribute(own, 'val') ?? value(level, 'start') ?? 1) - 1) + 1;
    counted.set(key, counts);
    return (value(level, 'lvlText') ?? '').replace(/%(\d)/g, (_, nth) =>
      writeCount(counts[nth - 1] ?? 1, value(levels[nth - 1], 'numFmt')),
    );
  };
}

/** The names of the styles are the same in every language, unlike what they go by in the text. */
function wordBlocks(
  node: Element,
  styles: Map<string | undefined, string | undefined>,
  numberOf: (item: Element) => string,
): WordBlock[] {
  if (node.localName === 'tbl') {
    const rows = children(node, 'tr').map((row) =>
      children(row, 'tc').map((cell) => all(cell, 'p').map(wordText).join('\n')),
    );
    return [{ kind: 'table', rows }];
  }
  const text = node.localName === 'p' ? wordText(node).trim() : '';
  if (!text) return [];
  const style = attribute(all(node, 'pStyle')[0], 'val');
  const level = /^(?:heading|title)\s*(\d?)/i.exec(styles.get(style) ?? style ?? '');
  const number = numberOf(node);
  const whole = number ? `${number} ${text}` : text;
  if (level) return [{ kind: 'heading', level: Number(level[1]) || 1, text: whole }];
  if (number) return [{ kind: 'numbered', text: whole }];
  return [{ kind: all(node, 'numPr').length > 0 ? 'item' : 'paragraph', text }];
}

/** Writes its number at the place of each note, and answers the notes, which stand below the text. */
function numberNotes(written: Document, part: Parts): WordBlock[] {
  const numbered: WordBlock[] = [];
  for (const kind of ['footnote', 'endnote']) {
    const notes = new Map(
      all(parse(part(`word/${kind}s.xml`)), kind).map((note) => [attribute(note, 'id'), note]),
    );
    for (const place of all(written, `${kind}Reference`)) {
      const note = notes.get(attribute(place, 'id'));
      if (!note) continue;
      place.textContent = `[${numbered.length + 1}]`;
      const words = all(note, 'p').map(wordText).join('\n').trim();
      numbered.push({ kind: 'paragraph', text: `${place.textContent} ${words}` });
    }
  }
  return numbered;
}

const WORD_SIGNS: Readonly<Record<string, string>> = {
  br: '\n',
  cr: '\n',
  tab: '\t',
  noBreakHyphen: '\u2011',
};
const WORD_TEXTS = ['t', 'footnoteReference', 'endnoteReference'];

const wordText = (paragraph: Element) =>
  [...paragraph.getElementsByTagNameNS('*', '*')]
    .filter(({ parentElement }) => parentElement?.localName === 'r')
    .map(
      ({ localName, textContent }) =>
        WORD_SIGNS[localName] ?? (WORD_TEXTS.includes(localName) ? textContent : ''),
    )
    .join('');

/** What stands on each slide of a presentation, a line for each of its paragraphs. */
export function readSlides(bytes: Uint8Array): string[][] {
  const order: string[] = [];
  const part = unpack(bytes, (name) => /^ppt\/slides\/slide\d+\.xml$/.test(name) && order.push(name) > 0);
  if (order.length === 0) throw new Error(NOT_SHOWN);
  const number = (name: string) => Number(/\d+/.exec(name)?.[0]);
  return order
    .sort((a, b) => number(a) - number(b))
    .map((name) =>
      all(parse(part(name)), 'p')
        .map((paragraph) => textOfCell(paragraph).trim())
        .filter(Boolean),
    );
}
