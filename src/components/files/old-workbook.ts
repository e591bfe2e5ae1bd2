import { type CellObject, read, utils, type WorkBook, type WorkSheet } from '@e965/xlsx';
import { NOT_SHOWN, type Sheet } from './preview-content';

/** How a cell shows its number, by the code of its format. */
type ShowNumber = (value: number, code: string, from1904: boolean) => string;

/** Workbooks as they were written until 2007: bytes all through, which takes a library to read. */
export function readOldWorkbook(
  bytes: Uint8Array,
  mostRows: number,
  showNumber: ShowNumber,
  wanted?: string,
): Sheet {
  let book: WorkBook;
  try {
    book = read(bytes, { type: 'array', sheetRows: mostRows, cellNF: true });
  } catch {
    throw new Error(NOT_SHOWN);
  }
  const { SheetNames: names, Sheets: sheets } = book;
  const name = names.find((one) => one === wanted) ?? names[0] ?? '';
  if (sheets[name]) writeNumbers(sheets[name], showNumber, book.Workbook?.WBProps?.date1904 === true);
  const rows = sheets[name]
    ? utils.sheet_to_json<string[]>(sheets[name], { header: 1, raw: false, defval: '' })
    : [];
  return { names, name, rows: rows.filter((row) => row.some(Boolean)) };
}

/** As in newer workbooks. The library writes the 12th of April as "4/12/27", and some dates as a number of days. */
function writeNumbers(sheet: WorkSheet, showNumber: ShowNumber, from1904: boolean): void {
  for (const cell of Object.values<CellObject>(sheet)) {
    const { t, v, z } = cell;
    if (t !== 'n' || typeof v !== 'number' || typeof z !== 'string') continue;
    cell.w = showNumber(v, z, from1904);
  }
}
