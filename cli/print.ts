import { cutText } from '@/common/text/text-clamp.pure';

/** Lines of text, without the parts that are missing. */
export const lines = (...parts: (string | false | null | undefined)[]) => parts.filter(Boolean).join('\n');

/** One line for each row, its cells under one another; or what to say when there is none. */
export function table(rows: readonly (string | number | null | undefined)[][], empty: string): string {
  if (rows.length === 0) return empty;
  const texts = rows.map((row) => row.map((cell) => String(cell ?? '')));
  const width = (column: number) => Math.max(...texts.map((row) => row[column]?.length ?? 0));
  const widths = texts[0]!.map((_, column) => width(column));
  return texts
    .map((row) =>
      row
        .map((cell, i) => cell.padEnd(widths[i]!))
        .join('  ')
        .trimEnd(),
    )
    .join('\n');
}

const MAX_CELL = 80;

function cell(value: unknown): string {
  if (value === null || value === undefined) return 'null';
  const text = (typeof value === 'object' ? JSON.stringify(value) : String(value)).replace(/\s+/g, ' ');
  return cutText(text, MAX_CELL);
}

/** Records of any kind below the names of their fields, with long values cut. */
export function recordTable(rows: readonly Record<string, unknown>[], empty: string): string {
  const names = [...new Set(rows.flatMap(Object.keys))];
  const below = rows.map((row) => names.map((name) => cell(row[name])));
  return rows.length > 0 ? table([names, ...below], empty) : empty;
}

/** Names in front of their values, without those that have none. */
export function facts(values: Record<string, string | number | null | undefined>): string {
  const known = Object.entries(values).filter(
    ([, value]) => value !== undefined && value !== null && value !== '',
  );
  return table(
    known.map(([name, value]) => [`${name}:`, value]),
    '',
  );
}
