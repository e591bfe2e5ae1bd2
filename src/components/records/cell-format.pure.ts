import { cutText } from '@/common/text/text-clamp.pure';

export interface CellText {
  text: string;
  /** The whole value, for the tooltip. */
  title: string;
  muted: boolean;
}

const MAX_CELL = 60;
const DATE_TIME = /^\d{4}-\d{2}-\d{2}[T ]\d{2}:\d{2}(:\d{2}(\.\d+)?)?(Z|[+-]\d{2}(:?\d{2})?)?$/;

const WHEN: Intl.DateTimeFormatOptions = {
  year: 'numeric',
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
};

/** How any value of a record reads in a table. */
export function formatCellValue(value: unknown, locale?: string): CellText {
  if (value === null || value === undefined) return { text: '—', title: '', muted: true };
  if (typeof value === 'boolean') return { text: value ? '✓' : '✗', title: String(value), muted: false };
  const title = textForm(value);
  const time = typeof value === 'string' && DATE_TIME.test(value) ? new Date(value) : null;
  const text =
    time && !Number.isNaN(time.getTime()) ? time.toLocaleString(locale, WHEN) : cutText(title, MAX_CELL);
  return { text, title, muted: false };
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
