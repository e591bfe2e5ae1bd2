import { plural } from './title-case.pure';

/**
 * Times told from now. Each place on screen has its own wording, which is why there are several functions;
 * none is to be written again elsewhere.
 */
export type TimeValue = string | number | Date | null | undefined;

const ZONED = /(?:z|[+-]\d{2}(?::?\d{2})?)$/i;
const DATE_AND_TIME = /^\d{4}-\d{2}-\d{2}[T ]\d{2}:\d{2}/;

/** Milliseconds of a time as the cloud sends it: texts without a zone are UTC. NaN when unreadable. */
export function readTime(value: TimeValue): number {
  if (value === null || value === undefined || value === '') return Number.NaN;
  if (typeof value !== 'string') return Number(value);
  const text = value.trim();
  if (!DATE_AND_TIME.test(text)) return Date.parse(text);
  const iso = text.replace(' ', 'T');
  // Databases write a whole hour's offset as "+02", which no date parser reads.
  return Date.parse(ZONED.test(iso) ? iso.replace(/([+-]\d{2})$/, '$1:00') : `${iso}Z`);
}

/** "3h ago", for lists. */
export function timeAgo(value: TimeValue, now = Date.now()): string {
  const time = readTime(value);
  if (Number.isNaN(time)) return '—';
  const seconds = Math.floor((now - time) / 1000);
  if (seconds < 60) return 'just now';
  const minutes = Math.floor(seconds / 60);
  if (minutes < 60) return `${minutes}m ago`;
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return `${hours}h ago`;
  const days = Math.floor(hours / 24);
  if (days < 30) return `${days}d ago`;
  const months = Math.floor(days / 30);
  return months < 12 ? `${months}mo ago` : `${Math.floor(months / 12)}y ago`;
}

/** "3h", beside a row of the command palette. */
export function paletteAge(value: TimeValue, now = Date.now()): string {
  const seconds = (now - readTime(value)) / 1000;
  if (Number.isNaN(seconds)) return '';
  if (seconds < 45) return 'just now';
  const minutes = Math.max(1, Math.round(seconds / 60));
  if (minutes < 60) return `${minutes}m`;
  const hours = Math.round(minutes / 60);
  return hours < 24 ? `${hours}h` : `${Math.round(hours / 24)}d`;
}

/** "3h ago" for today, the weekday for what was before. */
export function activityAge(value: TimeValue, now = Date.now()): string {
  const time = readTime(value);
  if (Number.isNaN(time)) return '';
  const minutes = (now - time) / 60_000;
  if (minutes < 1) return 'just now';
  if (minutes < 60) return `${Math.round(minutes)}m ago`;
  if (minutes < 24 * 60) return `${Math.round(minutes / 60)}h ago`;
  return new Date(time).toLocaleDateString('en', { weekday: 'short' });
}

/** "3h ago", to the second, for what was published; after a month the date. */
export function ageLabel(value: TimeValue, now = Date.now()): string {
  const time = readTime(value);
  if (Number.isNaN(time)) return '';
  const seconds = Math.max(0, Math.round((now - time) / 1000));
  if (seconds < 60) return `${seconds}s ago`;
  const minutes = Math.round(seconds / 60);
  if (minutes < 60) return `${minutes}m ago`;
  const hours = Math.round(minutes / 60);
  if (hours < 24) return `${hours}h ago`;
  const days = Math.round(hours / 24);
  return days < 30 ? `${days}d ago` : new Date(time).toLocaleDateString();
}

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** "5 minutes", for a length of a minute or more. */
function inWords(length: number): string {
  const [unit, name] = length < HOUR ? [MINUTE, 'minute'] : length < DAY ? [HOUR, 'hour'] : [DAY, 'day'];
  const count = Math.round(length / unit);
  return `${count} ${name}${count === 1 ? '' : 's'}`;
}

/** "in 5 minutes", for the next run of a job. */
export function untilLabel(value: TimeValue, now = Date.now()): string {
  const left = readTime(value) - now;
  if (Number.isNaN(left)) return '';
  if (left <= 0) return 'now';
  return left < MINUTE ? 'in under a minute' : `in ${inWords(left)}`;
}

/** "5 minutes ago", for its last run. */
export function agoLabel(value: TimeValue, now = Date.now()): string {
  const passed = now - readTime(value);
  if (Number.isNaN(passed)) return '';
  return passed < MINUTE ? 'just now' : `${inWords(passed)} ago`;
}

/** "written 2 hours ago", for a report; from half a minute on it counts as one. */
export function writtenAgo(value: TimeValue, now = Date.now()): string {
  const minutes = Math.round((now - readTime(value)) / MINUTE);
  if (Number.isNaN(minutes)) return '';
  if (minutes < 1) return 'written just now';
  const hours = Math.round(minutes / 60);
  const [count, unit] =
    minutes < 60 ? [minutes, 'minute'] : hours < 24 ? [hours, 'hour'] : [Math.round(hours / 24), 'day'];
  return `written ${plural(count, unit)} ago`;
}

/** "Mar 1, 2026", for what is too long ago to count. */
export function shortDate(value: TimeValue, locale?: string): string {
  const time = readTime(value);
  if (Number.isNaN(time)) return '—';
  return new Date(time).toLocaleDateString(locale, { year: 'numeric', month: 'short', day: 'numeric' });
}

/** "3h ago", for a stored file; after a week the date. */
export function objectAge(value: TimeValue, now = Date.now(), locale?: string): string {
  const passed = now - readTime(value);
  if (passed < MINUTE) return 'just now';
  if (passed < HOUR) return `${Math.floor(passed / MINUTE)}m ago`;
  if (passed < DAY) return `${Math.floor(passed / HOUR)}h ago`;
  if (passed < 7 * DAY) return `${Math.floor(passed / DAY)}d ago`;
  return shortDate(value, locale);
}

/** The same for an app's user, who can't have joined just now in a future that another clock told. */
export const userAge = (value: TimeValue, now = Date.now(), locale?: string): string =>
  readTime(value) > now ? shortDate(value, locale) : objectAge(value, now, locale);
