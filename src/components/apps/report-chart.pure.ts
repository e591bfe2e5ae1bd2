import type { ReportCell, ReportColumn, ReportView } from '@/common/apps/reports';
import { plural } from '@/common/text/title-case.pure';

export interface ReportBar {
  label: string;
  value: number | null;
  /** Of the whole width. None where there is no figure, which is not the same as 0. */
  fraction: number | null;
}

/** One bar for each row, measured by the largest. */
export function barsOf({ chart, rows }: Pick<ReportView, 'chart' | 'rows'>): ReportBar[] {
  if (!chart) return [];
  const values = rows.map((row) => {
    const value = row[chart.valueKey];
    return typeof value === 'number' ? value : null;
  });
  const top = Math.max(0, ...values.map((value) => value ?? 0));
  return rows.map((row, i) => {
    const value = values[i] ?? null;
    const fraction = value === null ? null : top === 0 ? 0 : Math.min(1, Math.max(0, value / top));
    return { label: String(row[chart.labelKey] ?? '—'), value, fraction };
  });
}

/** How much of the chart is known. */
export function countLine(bars: readonly ReportBar[]): string {
  const missing = bars.filter(({ value }) => value === null).length;
  const total = bars.length;
  if (total === 0) return 'Nothing to chart.';
  if (missing === 0) return `${plural(total, 'row')}.`;
  if (missing === total) return `None of the ${missing} rows has a figure yet.`;
  return `${missing} of ${total} rows have no figure yet — those are drawn hollow, not at zero.`;
}

export function formatCell(value: ReportCell, { unit }: Pick<ReportColumn, 'unit'>): string {
  if (typeof value !== 'number') return value ?? '';
  // A price per word is small, but not nothing.
  const isTiny = value !== 0 && Math.abs(value) < 0.01;
  const figure = value.toLocaleString(undefined, {
    ...(isTiny ? { maximumSignificantDigits: 3 } : { maximumFractionDigits: 2 }),
    // Four digits may be a year.
    useGrouping: 'min2',
  });
  return unit ? `${figure}${unit === '%' ? '' : ' '}${unit}` : figure;
}

/** The name of the file that a report is saved as. */
export function exportName({ title, id }: Pick<ReportView, 'title' | 'id'>): string {
  const name = (title || id)
    .replace(/[^\w. -]/g, '')
    .trim()
    .replace(/\s+/g, '-')
    .slice(0, 60);
  return `${name || 'report'}.csv`;
}
