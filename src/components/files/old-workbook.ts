import { read, utils, type WorkBook } from '@e965/xlsx';
import { NOT_SHOWN, type Sheet } from './preview-content';

/** Workbooks as they were written until 2007: bytes all through, which takes a library to read. */
export function readOldWorkbook(bytes: Uint8Array, mostRows: number, wanted?: string): Sheet {
  let book: WorkBook;
  try {
    book = read(bytes, { type: 'array', sheetRows: mostRows });
  } catch {
    throw new Error(NOT_SHOWN);
  }
  const { SheetNames: names, Sheets: sheets } = book;
  const name = names.find((one) => one === wanted) ?? names[0] ?? '';
  const rows = sheets[name]
    ? utils.sheet_to_json<string[]>(sheets[name], { header: 1, raw: false, defval: '' })
    : [];
  return { names, name, rows: rows.filter((row) => row.some(Boolean)) };
}
