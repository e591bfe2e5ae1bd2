import { readTime, type TimeValue } from '@/common/text/relative-time.pure';

const dayOf = (time: number) => new Date(time).setHours(0, 0, 0, 0);

/**
 * By their keys, the rows with which another day begins, and when it began. The rows themselves tell only the time of day,
 * and that says enough in a talk of today.
 */
export function talkDays(
  rows: readonly { key: string; at: TimeValue }[],
  now = Date.now(),
): Map<string, number> {
  const days = new Map<string, number>();
  let last = dayOf(now);
  for (const { key, at } of rows) {
    const day = dayOf(readTime(at));
    if (day === last || Number.isNaN(day)) continue;
    days.set(key, day);
    last = day;
  }
  return days;
}

export function writtenDay(day: number, now = Date.now(), locale?: string): string {
  const today = dayOf(now);
  if (day === today) return 'Today';
  const isThisYear = new Date(day).getFullYear() === new Date(today).getFullYear();
  const year = isThisYear ? {} : ({ year: 'numeric' } as const);
  return new Date(day).toLocaleDateString(locale, {
    weekday: 'long',
    month: 'long',
    day: 'numeric',
    ...year,
  });
}
