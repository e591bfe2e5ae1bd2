import { Cron } from 'croner';

export type IntervalUnit = 'minutes' | 'hours' | 'days';

/** How many of a unit the next larger one holds. */
const WHOLE = { minutes: 60, hours: 24, days: 1 };
const MS = { minutes: 60_000, hours: 3_600_000, days: 86_400_000 };

/** The cron expression of "every 15 minutes"; nothing where an interval makes no sense. */
function intervalToCron(value: number, unit: string): string | undefined {
  if (!Number.isInteger(value) || value <= 0) return undefined;
  if (unit === 'minutes') return `*/${value} * * * *`;
  if (unit === 'hours') return `0 */${value} * * *`;
  return unit === 'days' ? `0 0 */${value} * *` : undefined;
}

/** Cron begins anew with each hour, day and month: "every 45 minutes" would be due at 0:45, then at 1:00. */
const dividesEvenly = (value: number, unit: IntervalUnit): boolean =>
  value <= WHOLE[unit] && WHOLE[unit] % value === 0 && !(unit !== 'days' && value === WHOLE[unit]);

export const intervalMs = (value: number, unit: IntervalUnit): number => value * MS[unit];

/** Every whole interval after a moment, which makes the times independent of when the app was started. */
export function nextInterval(ms: number, since: number, now: number): Date {
  const passed = Math.floor((now - since) / ms);
  return new Date(since + (passed + 1) * ms);
}

/** At midnight, every so many days after the first. Days in which the clocks change are longer or shorter. */
function nextMidnight(days: number, since: number, now: number): Date {
  const midnight = (time: number, later = 0) => {
    const day = new Date(time);
    return new Date(day.getFullYear(), day.getMonth(), day.getDate() + later);
  };
  const passed = Math.round((midnight(now).getTime() - midnight(since).getTime()) / MS.days);
  return midnight(since, (Math.floor(passed / days) + 1) * days);
}

/** When a job that was made at a moment has its next turn; nothing where its interval makes no sense. */
export function nextTurn(
  { value, unit, since }: { value: number; unit: IntervalUnit | null; since: number },
  now = Date.now(),
): Date | undefined {
  const expression = unit && intervalToCron(value, unit);
  if (!expression) return undefined;
  if (dividesEvenly(value, unit)) return new Cron(expression).nextRun(new Date(now)) ?? undefined;
  return unit === 'days'
    ? nextMidnight(value, since, now)
    : nextInterval(intervalMs(value, unit), since, now);
}
