import { Cron } from 'croner';
import { scheduleOf, type WorkflowTrigger } from '@/common/records/workflow';
import { plural } from '@/common/text/title-case.pure';

/** Schedules as people choose them, as cron text, and in words. */

export interface ScheduleChoice {
  unit: 'minutes' | 'hours' | 'days' | 'weekdays';
  interval: number;
  hour: number;
  minute: number;
  /** Of a week's schedule; 0 is Sunday. */
  weekday: number;
  custom: boolean;
  cron: string;
}

export const FIRST_CHOICE: ScheduleChoice = {
  unit: 'days',
  interval: 1,
  hour: 9,
  minute: 0,
  weekday: 1,
  custom: false,
  cron: '',
};

/** Cron counts anew each hour, day and month: other steps would leave an uneven rest there. */
export const INTERVALS: Readonly<Record<ScheduleChoice['unit'], readonly number[]>> = {
  minutes: [1, 2, 3, 5, 10, 15, 20, 30],
  hours: [1, 2, 3, 4, 6, 8, 12],
  days: [1, 7],
  weekdays: [1],
};

export const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];

export function scheduleCron({ unit, interval, hour, minute, weekday, custom, cron }: ScheduleChoice) {
  if (custom && cron.trim()) return cron.trim();
  if (unit === 'minutes') return `*/${interval} * * * *`;
  if (unit === 'hours') return `${minute} */${interval} * * *`;
  if (unit === 'weekdays') return `${minute} ${hour} * * 1-5`;
  // "*/7" of the month's days would start anew on the first.
  return interval === 7 ? `${minute} ${hour} * * ${weekday}` : `${minute} ${hour} */${interval} * *`;
}

export const ownTimeZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone;

const two = (value: string) => value.padStart(2, '0');
const isNumber = (part: string) => /^\d+$/.test(part);
const stepOf = (part: string) => Number(/^\*\/(\d+)$/.exec(part)?.[1] ?? 0);

/** A schedule in words, where they say all of it; any other stands as it is written. */
export function describeTriggerSchedule(cron: string | undefined): string {
  const parts = cron?.trim().split(/\s+/) ?? [];
  if (!cron?.trim()) return 'No schedule set';
  const [minute = '', hour = '', day = '', month, weekday = ''] = parts;
  if (parts.length !== 5 || month !== '*') return cron;
  const everyDay = day === '*' || stepOf(day) === 1;
  if (everyDay && weekday === '*') {
    const [minutes, hours] = [stepOf(minute), stepOf(hour)];
    if (minutes && hour === '*') return minutes === 1 ? 'Every minute' : `Every ${minutes} minutes`;
    if (isNumber(minute) && (hour === '*' || hours)) {
      const every = hours > 1 ? `Every ${hours} hours` : 'Every hour';
      return minute === '0' && hour === '*' ? every : `${every} at :${two(minute)}`;
    }
  }
  if (!isNumber(minute) || !isNumber(hour)) return cron;
  const time = `${two(hour)}:${two(minute)}`;
  if (weekday === '*') {
    if (everyDay) return `${day === '*' ? 'Daily' : 'Every day'} at ${time}`;
    const days = stepOf(day);
    return days ? `Every ${plural(days, 'day')} from the 1st of each month at ${time}` : cron;
  }
  if (!everyDay) return cron;
  if (weekday === '1-5') return `Monday to Friday at ${time}`;
  const named = weekday.split(',').map((one) => (/^[0-7]$/.test(one) ? WEEKDAYS[Number(one) % 7] : null));
  return named.includes(null) ? cron : `Every ${named.join(', ')} at ${time}`;
}

/** The schedule as the canvas says it: "Every 15 min", "Daily 9:05"; what has no short form in more words. */
export function scheduleSummary(trigger: WorkflowTrigger): string | undefined {
  const cron = trigger.type === 'schedule' ? scheduleOf(trigger).cron : undefined;
  if (!cron) return undefined;
  const [minute = '', hour = '', day = '', month, weekday, ...more] = cron.trim().split(/\s+/);
  // A day of the week or a month has no place in these words, and leaving it out would promise more runs than there are.
  if (more.length > 0 || month !== '*' || weekday !== '*') return describeTriggerSchedule(cron);
  const [minutes, hours, days] = [stepOf(minute), stepOf(hour), stepOf(day)];
  if (minutes && hour === '*' && day === '*') return minutes === 1 ? 'Every minute' : `Every ${minutes} min`;
  if (!isNumber(minute)) return cron;
  if (hours && day === '*') return hours === 1 ? 'Every hour' : `Every ${hours}h`;
  if (!isNumber(hour)) return cron;
  const time = `${Number(hour)}:${two(minute)}`;
  if (day === '*' || days === 1) return `Daily ${time}`;
  if (days) return days === 7 ? `Weekly ${time}` : `${days}d ${time}`;
  return cron;
}

export function describeSchedule(trigger: Pick<WorkflowTrigger, 'configuration'>): string {
  const { cron, timezone: zone } = scheduleOf(trigger);
  const words = describeTriggerSchedule(cron);
  const elsewhere = zone && zone !== ownTimeZone() && /\d:\d\d$/.test(words);
  return elsewhere ? `${words} (${zone})` : words;
}

/** What a schedule is called that its owner gave no name. */
export function scheduleName(choice: ScheduleChoice): string {
  const { unit, interval, minute, custom, cron } = choice;
  if (custom && cron.trim()) return `Schedule (${cron.trim()})`;
  if (unit === 'minutes') return `Every ${plural(interval, 'minute')}`;
  if (unit === 'hours') return `Every ${plural(interval, 'hour')} at :${two(String(minute))}`;
  return describeTriggerSchedule(scheduleCron(choice));
}

/** Why a schedule would never start anything; null when it will. */
export function scheduleProblem(cron: string, timezone?: string): string | null {
  try {
    if (new Cron(cron, { timezone: timezone || undefined, paused: true }).nextRun()) return null;
    return 'This schedule has no next time.';
  } catch {
    const zoned = timezone && scheduleProblem(cron) === null;
    return zoned
      ? `“${timezone}” is no time zone. Write one such as Europe/Paris.`
      : 'This is no schedule. Write minute, hour, day, month and weekday, such as 0 9 * * 1-5.';
  }
}

/** Ready-made schedules. */
export const CRON_PRESETS = [
  { cron: '*/15 * * * *', label: 'Every 15 minutes' },
  { cron: '0 * * * *', label: 'Every hour' },
  { cron: '0 9 * * *', label: 'Daily at 9' },
  { cron: '0 9 * * 1-5', label: 'Weekdays at 9' },
  { cron: '0 9 * * 1', label: 'Mondays at 9' },
  { cron: '0 9 1 * *', label: 'First of the month' },
];
