/** The separators in use: tabs, a semicolon where a comma is the decimal sign, and else a comma. */
const SEPARATORS = ['\t', ';', ','];

/** A first line that only names the separator, for programs that would take another. */
const NAMED = /^sep=(.)\r?\n/i;

/** So many lines tell how a table is written. */
const LOOKED_AT = 50;

/**
 * The one that stands equally often in the most lines, outside quotes: above a table there may be a title, and in it other
 * signs. Decimal commas may stand so as well, and then those before them are meant.
 */
function separatorOf(text: string): string {
  // Quotes begin a cell: others stand for inches. The beginning that is looked at may end inside a long text.
  const lines = text.replace(/(^|[\n,;\t]) *"(?:[^"]|"")*(?:"|$)/g, '$1').split(/\r?\n/, LOOKED_AT);
  const alike = (separator: string) => {
    const cells = lines.map((line) => line.split(separator).length).filter((count) => count > 1);
    return Math.max(0, ...cells.map((count) => cells.filter((other) => other === count).length));
  };
  return SEPARATORS.reduce((best, next) => (alike(next) > alike(best) ? next : best));
}

/**
 * The cells of a table written as text, at most so many rows of it. Cells in quotes may hold separators, line breaks
 * and doubled quotes. Blank lines are none of its rows.
 */
export function parseCsv(text: string, mostRows = Number.POSITIVE_INFINITY): string[][] {
  const whole = text.replace(/^\uFEFF/, '');
  const content = whole.replace(NAMED, '');
  const separator = NAMED.exec(whole)?.[1] ?? separatorOf(content.slice(0, 10_000));
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = '';
  let quoted = false;
  const endRow = () => {
    row.push(cell.trim());
    if (row.some(Boolean) || row.length > 1) rows.push(row);
    row = [];
    cell = '';
  };
  for (let at = 0; at < content.length && rows.length < mostRows; at++) {
    const sign = content[at]!;
    if (quoted) {
      if (sign !== '"') cell += sign;
      else if (content[at + 1] === '"') cell += content[++at];
      else quoted = false;
    } else if (sign === '"' && cell.trim() === '') {
      quoted = true;
      cell = '';
    } else if (sign === separator) {
      row.push(cell.trim());
      cell = '';
    } else if (sign === '\n') endRow();
    else if (sign !== '\r') cell += sign;
  }
  if (rows.length < mostRows && (cell || row.length > 0)) endRow();
  return rows;
}

const NEEDS_QUOTES = /[",\r\n]/;

/** A table as text, its cells parted by commas. An absent cell is empty. */
export const toCsv = (rows: readonly (readonly (string | number | null)[])[]): string =>
  rows.map((row) => row.map(csvCell).join(',')).join('\n');

/** A figure with all its places. Not every program that reads tables knows `1.5e-7`. */
function writtenOut(value: number): string {
  const text = String(value);
  const [, sign, first, rest, exponent] = /^(-?)(\d)\.?(\d*)e([+-]\d+)$/.exec(text) ?? [];
  if (!exponent) return text;
  const digits = `${first}${rest}`;
  const whole = Number(exponent) + 1;
  return sign + (whole > 0 ? digits.padEnd(whole, '0') : `0.${'0'.repeat(-whole)}${digits}`);
}

function csvCell(value: string | number | null): string {
  const text = typeof value === 'number' ? writtenOut(value) : (value ?? '');
  return NEEDS_QUOTES.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}
