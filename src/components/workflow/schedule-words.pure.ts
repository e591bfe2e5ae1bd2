import { allOf, plural } from '@/common/text/title-case.pure';

export const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];
const MONTHS = 'January February March April May June July August September October November December'.split(
  ' ',
);
/** More than these are no longer read as a list. */
const MOST_TIMES = 6;

interface Range {
  from: number;
  to: number;
}

const twoDigits = (value: number) => String(value).padStart(2, '0');
const clock = (hour: number, minute: number) => `${twoDigits(hour)}:${twoDigits(minute)}`;

/** The step of "every so many"; 0 where that isn't what the field says. */
export const stepOf = (field: string) => (field === '*' ? 1 : Number(/^\*\/(\d+)$/.exec(field)?.[1] ?? 0));

/** What a field names, one by one or from here to there; null for everything else that cron text can hold. */
function rangesOf(field: string, names: readonly string[] = []): Range[] | null {
  const short = names.map((name) => name.slice(0, 3).toUpperCase());
  const named = (word: string) => (/^\d+$/.test(word) ? Number(word) : short.indexOf(word.toUpperCase()));
  const ranges = field.split(',').flatMap((part): Range[] => {
    const [, first = '', last = first, step = '1'] = /^(\w+)(?:-(\w+)(?:\/(\d+))?)?$/.exec(part) ?? [];
    const [from, to, by] = [named(first), named(last), Number(step)];
    if (!first || from < 0 || to < from || by < 1) return [{ from: -1, to: -1 }];
    if (by === 1) return [{ from, to }];
    const count = Math.floor((to - from) / by) + 1;
    return Array.from({ length: count }, (_, at) => ({ from: from + at * by, to: from + at * by }));
  });
  return ranges.some(({ from }) => from < 0) ? null : ranges;
}

const valuesOf = (ranges: readonly Range[]) =>
  ranges.flatMap(({ from, to }) => Array.from({ length: to - from + 1 }, (_, at) => from + at));

const said = (ranges: readonly Range[], word: (value: number) => string) =>
  allOf(ranges.map(({ from, to }) => (from === to ? word(from) : `${word(from)} to ${word(to)}`)));

/** On which days; nothing for each day, null where words can't hold it. */
function daysInWords(day: string, month: string, weekday: string): string | null {
  const everyMonth = month === '*';
  if (weekday !== '*') {
    const days = stepOf(day) === 1 ? rangesOf(weekday, WEEKDAYS) : null;
    if (!days) return null;
    const names = said(days, (value) => WEEKDAYS[value % 7]!);
    return days.some(({ from, to }) => from !== to) ? names : `Every ${names}`;
  }
  const step = stepOf(day);
  if (step === 1) return '';
  if (step) return `Every ${plural(step, 'day')} from the 1st of ${everyMonth ? 'each' : 'the'} month`;
  const days = rangesOf(day);
  if (!days) return null;
  const isOne = days.length === 1 && days[0]!.from === days[0]!.to;
  return `${everyMonth ? 'Monthly on' : 'On'} ${isOne ? 'day' : 'days'} ${said(days, String)}`;
}

/** Set times of a day, as long as they can be told one by one. */
function timesInWords(minute: string, hour: string): string | null {
  const [minutes, hours] = [rangesOf(minute), rangesOf(hour)];
  // From one hour to another it is a rhythm.
  if (!minutes || !hours || hours.some(({ from, to }) => to > from)) return null;
  const times = valuesOf(hours).flatMap((h) => valuesOf(minutes).map((m) => clock(h, m)));
  return times.length <= MOST_TIMES ? allOf(times) : null;
}

/** Again and again, all day or between two hours. */
function rhythmInWords(minute: string, hour: string): string | null {
  const [step, hourStep] = [stepOf(minute), stepOf(hour)];
  const minutes = step ? [] : valuesOf(rangesOf(minute) ?? []);
  if (!step && (minutes.length === 0 || minutes.length > MOST_TIMES)) return null;
  const [between, ...more] = hourStep ? [] : (rangesOf(hour) ?? []);
  if (more.length > 0 || !(hourStep || between)) return null;
  if (step) {
    const every = step === 1 ? 'Every minute' : `Every ${step} minutes`;
    if (between) return `${every} from ${clock(between.from, 0)} to ${clock(between.to, 59)}`;
    return hourStep === 1 ? every : null;
  }
  const every = hourStep > 1 ? `Every ${hourStep} hours` : 'Every hour';
  const [first = 0] = minutes;
  if (between && minutes.length === 1)
    return `${every} from ${clock(between.from, first)} to ${clock(between.to, first)}`;
  if (hour === '*' && minute === '0') return every;
  const at = `${every} at ${allOf(minutes.map((value) => `:${twoDigits(value)}`))}`;
  return between ? `${at} from ${clock(between.from, 0)} to ${clock(between.to, 59)}` : at;
}

/** A schedule in words, where they say all of it; any other stands as it is written. */
export function describeTriggerSchedule(cron: string | undefined): string {
  if (!cron?.trim()) return 'No schedule set';
  const fields = cron.trim().split(/\s+/);
  const [minute = '', hour = '', day = '', month = '', weekday = ''] = fields;
  const months = month === '*' ? [] : rangesOf(month, ['', ...MONTHS]);
  const days = daysInWords(day, month, weekday);
  const times = timesInWords(minute, hour);
  const rhythm = times ? null : rhythmInWords(minute, hour);
  if (fields.length !== 5 || !months || days === null || !(times || rhythm)) return cron;
  const season = months.length > 0 && `In ${said(months, (value) => MONTHS[value - 1] ?? String(value))}`;
  const when = times ? `${days || (day === '*' ? 'Daily' : 'Every day')} at ${times}` : [days, rhythm];
  const [first, ...rest] = [season, when].flat().filter(Boolean);
  return [first, ...rest.map((words) => String(words).replace(/^(Daily|Every|On)\b/, lower))].join(', ');
}

const lower = (word: string) => word.toLowerCase();
