import { readTime } from '@/common/text/relative-time.pure';

const dayOf = (time: number) => new Date(time).setHours(0, 0, 0, 0);

/**
 * By their keys, the rows with which another day begins, and which day. The rows themselves tell only the time of day, and
 * that says enough in a talk of today.
 */
export function talkDays(
  rows: readonly { key: string; at: string | undefined }[],
  now = Date.now(),
  locale?: string,
): Map<string, string> {
  const days = new Map<string, string>();
  const today = dayOf(now);
  let last = today;
  for (const { key, at } of rows) {
    const day = dayOf(readTime(at));
    if (day === last || Number.isNaN(day)) continue;
    days.set(key, day === today ? 'Today' : writtenDay(day, today, locale));
    last = day;
  }
  return days;
}

function writtenDay(day: number, today: number, locale?: string): string {
  const isThisYear = new Date(day).getFullYear() === new Date(today).getFullYear();
  const year = isThisYear ? {} : ({ year: 'numeric' } as const);
  return new Date(day).toLocaleDateString(locale, {
    weekday: 'long',
    month: 'long',
    day: 'numeric',
    ...year,
  });
}
