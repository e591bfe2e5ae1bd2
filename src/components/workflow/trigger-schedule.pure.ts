import { Cron } from 'croner';
import { scheduleOf, type WorkflowTrigger } from '@/common/records/workflow';
import { timeZoneProblem } from '@/common/text/time-zone.pure';
import { plural } from '@/common/text/title-case.pure';
import { describeTriggerSchedule, stepOf } from './schedule-words.pure';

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

export function scheduleCron({ unit, interval, hour, minute, weekday, custom, cron }: ScheduleChoice) {
  if (custom && cron.trim()) return cron.trim();
  if (unit === 'minutes') return `*/${interval} * * * *`;
  if (unit === 'hours') return `${minute} */${interval} * * *`;
  if (unit === 'weekdays') return `${minute} ${hour} * * 1-5`;
  // "*/7" of the month's days would start anew on the first.
  return interval === 7 ? `${minute} ${hour} * * ${weekday}` : `${minute} ${hour} */${interval} * *`;
}

export const ownTimeZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone;

const isNumber = (field: string) => /^\d+$/.test(field);

/** The schedule as the canvas says it: "Every 15 min", "Daily 9:05"; what has no short form in more words. */
export function scheduleSummary(trigger: WorkflowTrigger): string | undefined {
  const cron = trigger.type === 'schedule' ? scheduleOf(trigger).cron : undefined;
  if (!cron) return undefined;
  const [minute = '', hour = '', day = '', month, weekday, ...more] = cron.trim().split(/\s+/);
  const [minutes, hours, days] = [stepOf(minute), stepOf(hour), stepOf(day)];
  // A day of the week or a month has no place in these words, and leaving it out would promise more runs than there are.
  if (more.length === 0 && month === '*' && weekday === '*' && days) {
    if (minutes && hours === 1 && days === 1) return minutes === 1 ? 'Every minute' : `Every ${minutes} min`;
    if (isNumber(minute) && hours && days === 1) return hours === 1 ? 'Every hour' : `Every ${hours}h`;
    const time = `${Number(hour)}:${minute.padStart(2, '0')}`;
    if (isNumber(minute) && isNumber(hour))
      return days === 1 ? `Daily ${time}` : days === 7 ? `Weekly ${time}` : `${days}d ${time}`;
  }
  return describeTriggerSchedule(cron);
}

/** What a schedule is called that its owner gave no name. */
export function scheduleName(choice: ScheduleChoice): string {
  const { unit, interval, minute, custom, cron } = choice;
  if (custom && cron.trim()) return `Schedule (${cron.trim()})`;
  if (unit === 'minutes') return `Every ${plural(interval, 'minute')}`;
  if (unit === 'hours') return `Every ${plural(interval, 'hour')} at :${String(minute).padStart(2, '0')}`;
  return describeTriggerSchedule(scheduleCron(choice));
}

/** Why a schedule would never start anything; null when it will. */
export function scheduleProblem(cron: string, timezone?: string): string | null {
  try {
    if (new Cron(cron, { timezone: timezone || undefined, paused: true }).nextRun()) return null;
    return 'This schedule has no next time.';
  } catch {
    const zoned = timezone && scheduleProblem(cron) === null;
    return (
      (zoned && timeZoneProblem(timezone)) ||
      'This is no schedule. Write minute, hour, day, month and weekday, such as 0 9 * * 1-5.'
    );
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
