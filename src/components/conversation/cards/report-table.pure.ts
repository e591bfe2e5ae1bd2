import { isRecord, recordOf } from '@/common/daemon/json.pure';
import { withoutGaps } from '@/common/text/number-text.pure';
import { searchText } from '@/common/text/search-text.pure';
import { yearsFirst } from '@/common/text/year-first.pure';
import { cardAnything, cardFlag, cardNumber, type cardRecord, cardRecords, cardText } from './card-data.pure';

/** How the tables of a report are searched and sorted. */

/** The fields of a section that is a table. */
export const reportTableFields = {
  headers: cardRecords(
    { key: cardText, label: cardText, sortable: cardAnything, align: cardText, width: cardAnything },
    'key',
    'label',
  ),
  rows: cardRecords({ cells: recordOf, status: cardText }),
  sortable: cardFlag,
  searchable: cardFlag,
  max_visible_rows: cardNumber,
};
export type ReportTable = ReturnType<ReturnType<typeof cardRecord<typeof reportTableFields>>>;

export interface ReportRow {
  cells: Readonly<Record<string, unknown>>;
}

/** What a cell says to search and sorting. */
function cellText(value: unknown): string {
  if (value === null || value === undefined) return '';
  if (typeof value !== 'object') return String(value);
  if (isRecord(value) && value.type === 'link') return linkText(value);
  return isRecord(value) && 'value' in value ? cellText(value.value) : JSON.stringify(value);
}

/** A link without a name of its own shows its address. */
export const linkText = ({ label, url }: Readonly<Record<string, unknown>>) =>
  cardText(label) || cardText(url);

const cell = ({ cells }: ReportRow, key: string) => cellText(Object.hasOwn(cells, key) ? cells[key] : null);

/** One number: with its sign, its currency before it, as in "S/ 5", "kr 5" or "US$5", commas between its thousands and its unit behind it. */
const FIGURE =
  /^([-−+]?)(\p{L}{0,3}[\p{Sc}/]\s?|\p{L}{2,3}\.?\s)?([-−+]?)(\d{1,3}(?:,\d{3})+|\d+)(\.\d+)?(\D*)$/u;

/** As German writes figures: "49,90", "1.250" and "1.234,5". */
const WITH_COMMA = /\d,\d{1,2}(?!\d)|\d\.\d{3}(?!\d)/;
/** As English does: "49.90", "0.125" and "1,234.567". */
const WITH_POINT = /\.(?:\d{1,2}|\d{4,})(?!\d)|(?<!\d)0\.|,\d{3}\./;

/** The figures of a column are all written in one way: here with points before the fraction. */
const withPoints = (texts: readonly string[]) =>
  texts.some((text) => WITH_COMMA.test(text)) && !texts.some((text) => WITH_POINT.test(text))
    ? texts.map((text) => text.replace(/[.,]/g, (mark) => (mark === ',' ? '.' : ',')))
    : texts;

/** What each text amounts to. Null where one is no figure, or in another unit than the rest. */
function figuresOf(texts: readonly string[]): number[] | null {
  const units = new Set<string>();
  const figures = withPoints(texts.map(withoutGaps)).map((text) => {
    if (!text) return Number.NEGATIVE_INFINITY;
    const [, sign, currency = '', innerSign, whole = '', decimals = '', unit = ''] = FIGURE.exec(text) ?? [];
    // Letters may be those of a train or a street, too.
    units.add(currency.replace(/[\p{Sc}\s]/gu, '') + unit.trim());
    const size = Number.parseFloat(whole.replaceAll(',', '') + decimals);
    return /[-−]/.test(`${sign}${innerSign}`) ? -size : size;
  });
  return units.size > 1 || figures.some(Number.isNaN) ? null : figures;
}

export interface TableSort {
  key: string;
  descending: boolean;
}

/** The rows that hold the searched text, also where no column shows it, in the order that was chosen. */
export function arrangeRows<T extends ReportRow>(
  rows: readonly T[],
  search: string,
  sort: TableSort | null,
): readonly T[] {
  const wanted = searchText(search);
  const found = wanted
    ? rows.filter(({ cells }) =>
        Object.values(cells).some((value) => searchText(cellText(value)).includes(wanted)),
      )
    : rows;
  if (!sort) return found;
  const direction = sort.descending ? -1 : 1;
  const texts = yearsFirst(found.map((row) => cell(row, sort.key).trim()));
  const figures = figuresOf(texts);
  const compare = (a: number, b: number) =>
    figures
      ? Math.sign(figures[a]! - figures[b]!) || 0
      : texts[a]!.localeCompare(texts[b]!, undefined, { numeric: true });
  return found
    .map((_, at) => at)
    .sort((a, b) => direction * compare(a, b))
    .map((at) => found[at]!);
}

/** The same column again turns the order round. */
export const sortBy = (key: string, sort: TableSort | null): TableSort => ({
  key,
  descending: sort?.key === key && !sort.descending,
});
