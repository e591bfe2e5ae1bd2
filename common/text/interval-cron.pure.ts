import { Cron } from 'croner';

export type IntervalUnit = 'minutes' | 'hours' | 'days';

/** How many of a unit the next larger one holds. */
const WHOLE = { minutes: 60, hours: 24 };
const MS = { minutes: 60_000, hours: 3_600_000, days: 86_400_000 };

/** Cron begins anew with each hour and day: "every 45 minutes" would be due at 0:45, then at 1:00. */
function evenCron(value: number, unit: 'minutes' | 'hours'): string | undefined {
  if (value === WHOLE[unit] || WHOLE[unit] % value !== 0) return undefined;
  return unit === 'minutes' ? `*/${value} * * * *` : `0 */${value} * * *`;
}

export const intervalMs = (value: number, unit: IntervalUnit): number => value * MS[unit];

/** Every whole interval after a moment, which makes the times independent of when the app was started. */
export function nextInterval(ms: number, since: number, now: number): Date {
  const passed = Math.floor((now - since) / ms);
  return new Date(since + (passed + 1) * ms);
}

/** At an hour, every so many days after the first. Days in which the clocks change are longer or shorter. */
function nextDay(days: number, hour: number, since: number, now: number): Date {
  const at = (time: number, later = 0, hours = 0) => {
    const day = new Date(time);
    return new Date(day.getFullYear(), day.getMonth(), day.getDate() + later, hours);
  };
  const passed = Math.round((at(now).getTime() - at(since).getTime()) / MS.days);
  const last = Math.floor(passed / days) * days;
  const turn = at(since, last, hour);
  return turn.getTime() > now ? turn : at(since, last + days, hour);
}

/** When a job that was made at a moment has its next turn; nothing where its interval makes no sense, or outlasts all calendars. */
export function nextTurn(
  { value, unit, hour, since }: { value: number; unit: IntervalUnit | null; hour: number; since: number },
  now = Date.now(),
): Date | undefined {
  if (!unit || !Number.isInteger(value) || value <= 0) return undefined;
  const expression = unit === 'days' ? undefined : evenCron(value, unit);
  if (expression) return new Cron(expression).nextRun(new Date(now)) ?? undefined;
  const next =
    unit === 'days' ? nextDay(value, hour, since, now) : nextInterval(intervalMs(value, unit), since, now);
  return Number.isNaN(next.getTime()) ? undefined : next;
}
