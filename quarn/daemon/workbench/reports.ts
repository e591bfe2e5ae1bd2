import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { ReportCell, ReportColumn, ReportDetail, ReportView } from '@/common/apps/reports';
import { firstText, isRecord, parseExactly, recordOf } from '@/common/daemon/json.pure';
import { toCsv } from '@/common/files/csv.pure';
import { plural } from '@/common/text/title-case.pure';
import { resolveInside } from '@/system/safe-path';
import { readAppFile } from './app-file';

/**
 * The evidence behind a step that looked at data: a table, with a chart where it has one, in a file of the app. A figure that is
 * missing stays missing all the way to the page and the export. Nothing here counts it as 0.
 */

const REPORTS_DIR = 'reports';
const MAX_ROWS = 500;
const MAX_COLUMNS = 20;

export interface ReportEntry {
  id: string;
  /** Null where it can't be told, which is no reason to hide a report. */
  generatedAt: string | null;
}

/** An app's reports, the newest first. */
export async function listReports(folder: string | undefined): Promise<ReportEntry[]> {
  const path = folder && (await resolveInside(folder, REPORTS_DIR));
  const names = path ? await readdir(path).catch(() => []) : [];
  const entries = await Promise.all(
    names
      .filter((name) => name.endsWith('.json') && !name.startsWith('.'))
      .map(async (name) => ({
        id: name.slice(0, -'.json'.length),
        generatedAt: await stat(join(path!, name)).then(
          ({ mtime }) => mtime.toISOString(),
          () => null,
        ),
      })),
  );
  const times = ({ generatedAt }: ReportEntry) => generatedAt ?? '';
  return entries.sort((a, b) => (times(a) < times(b) ? 1 : times(a) > times(b) ? -1 : 0));
}

export const loadReport = async (
  folder: string,
  { id, generatedAt }: ReportEntry,
  maxRows = MAX_ROWS,
): Promise<ReportView> =>
  readReport(id, await readAppFile(folder, join(REPORTS_DIR, `${id}.json`)), generatedAt, maxRows);

export function readReport(
  id: string,
  text: string | undefined,
  generatedAt: string | null = null,
  maxRows = MAX_ROWS,
): ReportView {
  const empty = { columns: [], rows: [], chart: null };
  const view = { id, title: id, description: null, source: null, generatedAt };
  if (!text?.trim()) return { ...view, ...empty, notes: ['This report file is empty.'] };
  const value = parseExactly(text);
  if (value === undefined) {
    const note = 'This report file is not valid JSON, so nothing could be read from it.';
    return { ...view, ...empty, notes: [note] };
  }
  const report = Array.isArray(value) ? { rows: value } : recordOf(value);
  const listed = Array.isArray(report.rows) ? report.rows : [];
  const rows = listed.slice(0, maxRows).filter(isRecord);
  const columns = columnsFrom(report.columns, rows);
  const { chart, note } = chartFrom(report.chart, columns);
  return {
    ...view,
    title: firstText(report.title) ?? id,
    description: firstText(report.description) ?? null,
    source: firstText(report.source) ?? null,
    columns,
    chart,
    rows: rows.map((row) =>
      Object.fromEntries(columns.map(({ key }) => [key, cellFrom(ownValue(row, key))])),
    ),
    notes: [
      listed.length > maxRows &&
        `Showing the first ${maxRows} of ${listed.length} rows. Export to see all of them.`,
      note,
      rows.length === 0 && 'This report has no rows yet.',
    ].filter((one) => typeof one === 'string'),
  };
}

const ownValue = (row: Record<string, unknown>, key: string) => (Object.hasOwn(row, key) ? row[key] : null);

function cellFrom(value: unknown): ReportCell {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null;
  if (typeof value === 'boolean') return value ? 'yes' : 'no';
  if (Array.isArray(value)) return `[${plural(value.length, 'item')}]`;
  return isRecord(value) ? '[object]' : (firstText(value) ?? null);
}

function columnsFrom(declared: unknown, rows: readonly Record<string, unknown>[]): ReportColumn[] {
  const named = (Array.isArray(declared) ? declared : []).slice(0, MAX_COLUMNS).flatMap((entry) => {
    const { key, label, type, unit } = recordOf(entry);
    const known = firstText(key);
    const measure = firstText(unit);
    if (!known) return [];
    const column: ReportColumn = {
      key: known,
      label: firstText(label) ?? known,
      type: type === 'number' ? 'number' : 'text',
    };
    return [measure ? { ...column, unit: measure } : column];
  });
  if (named.length > 0) return named;
  // A column whose first rows lack their figure is still one of figures.
  return [...new Set(rows.flatMap((row) => Object.keys(row)))].slice(0, MAX_COLUMNS).map((key) => ({
    key,
    label: key,
    type: rows.some((row) => typeof ownValue(row, key) === 'number') ? 'number' : 'text',
  }));
}

/** A chart that names what isn't there is said: without a word it would look as if nothing were worth drawing. */
function chartFrom(
  declared: unknown,
  columns: readonly ReportColumn[],
): { chart: ReportView['chart']; note?: string } {
  const { labelKey, x, valueKey, y } = recordOf(declared);
  const label = firstText(labelKey, x);
  const value = firstText(valueKey, y);
  if (label && value) {
    const missing = [label, value].find((name) => !columns.some(({ key }) => key === name));
    if (missing)
      return { chart: null, note: `The chart names a column "${missing}" that this report does not have.` };
    return columns.find(({ key }) => key === value)?.type === 'number'
      ? { chart: { labelKey: label, valueKey: value } }
      : { chart: null, note: `"${value}" is not a number column, so it cannot be charted.` };
  }
  const words = columns.find(({ type }) => type === 'text');
  const figures = columns.find(({ type }) => type === 'number');
  return { chart: words && figures ? { labelKey: words.key, valueKey: figures.key } : null };
}

/** How many rows of the chart have a figure. */
export function knownCount({ chart, rows }: ReportView): Pick<ReportDetail, 'known' | 'missing'> {
  if (!chart) return { known: 0, missing: 0 };
  const known = rows.filter((row) => typeof row[chart.valueKey] === 'number').length;
  return { known, missing: rows.length - known };
}

/** Every row of the report, also those that are too many to show. */
export async function reportCsv(folder: string, entry: ReportEntry): Promise<string> {
  const { columns, rows } = await loadReport(folder, entry, Number.POSITIVE_INFINITY);
  return toCsv([
    columns.map(({ label }) => label),
    ...rows.map((row) => columns.map(({ key }) => row[key]!)),
  ]);
}
