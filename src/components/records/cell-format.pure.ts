import { readTime } from '@/common/text/relative-time.pure';
import { cutText } from '@/common/text/text-clamp.pure';

export interface CellText {
  text: string;
  /** The whole value, for the tooltip. */
  title: string;
  muted: boolean;
}

const MAX_CELL = 60;
const DATE_TIME = /^\d{4}-\d{2}-\d{2}[T ]\d{2}:\d{2}(:\d{2}(\.\d+)?)?(?<zone>Z|[+-]\d{2}(:?\d{2})?)?$/;

const WHEN: Intl.DateTimeFormatOptions = {
  year: 'numeric',
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
};

/** How any value of a record reads in a table. `isAsWritten`: nobody knows the zone of a time that names none. */
export function formatCellValue(value: unknown, locale?: string, isAsWritten = false): CellText {
  if (value === null || value === undefined) return { text: '—', title: '', muted: true };
  if (typeof value === 'boolean') return { text: value ? '✓' : '✗', title: String(value), muted: false };
  const title = textForm(value);
  return { text: whenText(value, locale, isAsWritten) ?? cutText(title, MAX_CELL), title, muted: false };
}

function whenText(value: unknown, locale: string | undefined, isAsWritten: boolean): string | undefined {
  const found = typeof value === 'string' ? DATE_TIME.exec(value) : null;
  const time = found ? readTime(found[0]) : Number.NaN;
  if (Number.isNaN(time)) return undefined;
  // What a clock showed somewhere, it may never have shown here, on the day on which clocks change.
  const timeZone = isAsWritten && !found?.groups?.zone ? 'UTC' : undefined;
  return new Date(time).toLocaleString(locale, { ...WHEN, timeZone });
}

/** A value as text, the way it is edited: nothing for a missing one, JSON for what has parts. */
export function textForm(value: unknown): string {
  if (value === null || value === undefined) return '';
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}

/** A stored word as people read it: "cloud_kitchen" is "Cloud kitchen". */
export function inWords(key: string): string {
  const words = key.replace(/[_-]+/g, ' ').trim();
  return words.slice(0, 1).toUpperCase() + words.slice(1);
}
