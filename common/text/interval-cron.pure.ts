export type IntervalUnit = 'minutes' | 'hours' | 'days';

/** How many of a unit the next larger one holds. */
const WHOLE = { minutes: 60, hours: 24, days: 1 };
const MS = { minutes: 60_000, hours: 3_600_000, days: 86_400_000 };

/** The cron expression of "every 15 minutes"; nothing where an interval makes no sense. */
export function intervalToCron(value: number, unit: string): string | undefined {
  if (!Number.isInteger(value) || value <= 0) return undefined;
  if (unit === 'minutes') return `*/${value} * * * *`;
  if (unit === 'hours') return `0 */${value} * * *`;
  return unit === 'days' ? `0 0 */${value} * *` : undefined;
}

/** Cron begins anew with each hour, day and month: "every 45 minutes" would be due at 0:45, then at 1:00. */
export const dividesEvenly = (value: number, unit: IntervalUnit): boolean =>
  value <= WHOLE[unit] && WHOLE[unit] % value === 0 && !(unit !== 'days' && value === WHOLE[unit]);

export const intervalMs = (value: number, unit: IntervalUnit): number => value * MS[unit];
