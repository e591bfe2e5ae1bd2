/**
 * The times at which a job runs by itself, in the five fields that its host reads. All of them are in UTC, as the host's
 * are. Written here because the host's reading decides: what a library accepts beyond it would never run.
 */

type FieldName = 'minute' | 'hour' | 'dayOfMonth' | 'month' | 'dayOfWeek';
const RANGES: Readonly<Record<FieldName, [min: number, max: number]>> = {
  minute: [0, 59],
  hour: [0, 23],
  dayOfMonth: [1, 31],
  month: [1, 12],
  /** 0 is Sunday. */
  dayOfWeek: [0, 6],
};
const FIELD_ORDER = Object.keys(RANGES) as FieldName[];

const DAY_NAMES = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];

interface CronField {
  /** Ascending. */
  values: ReadonlySet<number>;
  /** A star, with or without a step. */
  wildcard: boolean;
}
export type ParsedCron = Record<FieldName, CronField>;

/** Says in its message what is wrong with an expression. */
class CronParseError extends Error {}

export function parseCron(expression: string): ParsedCron {
  const texts = expression.trim().split(/\s+/).filter(Boolean);
  if (texts.length !== FIELD_ORDER.length)
    throw new CronParseError(`expected 5 fields (minute hour day month weekday), got ${texts.length}`);
  return Object.fromEntries(
    FIELD_ORDER.map((name, at) => [name, parseField(texts[at] ?? '', RANGES[name])]),
  ) as ParsedCron;
}

function parseField(text: string, [min, max]: [number, number]): CronField {
  const values = text.split(',').flatMap((part) => {
    const [spec = '', step] = splitOnce(part, '/');
    const every = step === undefined ? 1 : wholeNumber(step);
    if (!every) throw new CronParseError(`invalid step in "${part}"`);
    const [start, end] = boundsOf(spec, part, min, max);
    if (start < min || end > max || start > end)
      throw new CronParseError(`"${part}" is out of range (${min}-${max})`);
    return Array.from({ length: Math.floor((end - start) / every) + 1 }, (_, i) => start + i * every);
  });
  return { values: new Set(values.sort((a, b) => a - b)), wildcard: /^\*(\/\d+)?$/.test(text) };
}

function boundsOf(spec: string, part: string, min: number, max: number): [start: number, end: number] {
  if (spec === '*') return [min, max];
  const [from = '', to] = splitOnce(spec, '-');
  const [start, end] = [wholeNumber(from), wholeNumber(to ?? from)];
  if (start !== undefined && end !== undefined) return [start, end];
  throw new CronParseError(to === undefined ? `invalid value "${spec}"` : `invalid range in "${part}"`);
}

function splitOnce(text: string, separator: string): [string, string?] {
  const at = text.indexOf(separator);
  return at < 0 ? [text] : [text.slice(0, at), text.slice(at + 1)];
}

const wholeNumber = (text: string) => (/^\d+$/.test(text) ? Number(text) : undefined);

export function isValidCron(expression: string): boolean {
  try {
    parseCron(expression);
    return true;
  } catch {
    return false;
  }
}

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
/** Finds the next 29 February, and gives up on the 30th. */
const SEARCH_DAYS = 4 * 366;

/** The first run after a time; null when there is none in the next four years. */
export const nextRun = (expression: string, from: Date): Date | null => find(parseCron(expression), from);

export function upcomingRuns(expression: string, from: Date, count = 5): Date[] {
  const cron = parseCron(expression);
  const runs: Date[] = [];
  for (let run = from as Date | null; runs.length < count; runs.push(run)) {
    run = find(cron, run!);
    if (!run) break;
  }
  return runs;
}

/** Whole days that don't fit are passed over at once. The current minute's run has begun already. */
function find(cron: ParsedCron, from: Date): Date | null {
  const earliest = (Math.floor(from.getTime() / MINUTE) + 1) * MINUTE;
  const latest = earliest + SEARCH_DAYS * DAY;
  for (let day = Math.floor(earliest / DAY) * DAY; day < latest; day += DAY) {
    if (!runsOn(cron, new Date(day))) continue;
    for (const hour of cron.hour.values)
      for (const minute of cron.minute.values) {
        const time = day + (hour * 60 + minute) * MINUTE;
        if (time >= earliest && time < latest) return new Date(time);
      }
  }
  return null;
}

/** Two fields that both name days mean either of them. */
function runsOn({ month, dayOfMonth, dayOfWeek }: ParsedCron, day: Date): boolean {
  if (!month.values.has(day.getUTCMonth() + 1)) return false;
  const [inMonth, inWeek] = [dayOfMonth.values.has(day.getUTCDate()), dayOfWeek.values.has(day.getUTCDay())];
  return dayOfMonth.wildcard || dayOfWeek.wildcard ? inMonth && inWeek : inMonth || inWeek;
}

/** In plain words; the expression itself for every form that words could get wrong. */
export function describeCron(expression: string): string {
  if (!isValidCron(expression)) return expression;
  const cron = parseCron(expression);
  const isAny = (...names: FieldName[]) =>
    names.every((name) => {
      const [min, max] = RANGES[name];
      return cron[name].wildcard && cron[name].values.size === max - min + 1;
    });
  const only = (name: FieldName) => {
    const [value, ...more] = cron[name].values;
    return more.length === 0 ? value : undefined;
  };
  const [minute, hour, weekday, date] = [only('minute'), only('hour'), only('dayOfWeek'), only('dayOfMonth')];

  if (isAny('minute', 'hour', 'dayOfMonth', 'month', 'dayOfWeek')) return 'Every minute';
  const [, step] = /^\s*\*\/(\d+)\s/.exec(expression) ?? [];
  // A step that doesn't fill the hour starts anew with each, and leaves a shorter gap there.
  if (step && 60 % Number(step) === 0 && isAny('hour', 'dayOfMonth', 'month', 'dayOfWeek'))
    return `Every ${step} minutes`;
  if (minute === undefined) return expression;
  if (isAny('hour', 'dayOfMonth', 'month', 'dayOfWeek')) return `Hourly at :${twoDigits(minute)}`;
  if (hour === undefined || !isAny('month')) return expression;
  const time = `${twoDigits(hour)}:${twoDigits(minute)} UTC`;
  if (isAny('dayOfMonth', 'dayOfWeek')) return `Daily at ${time}`;
  if (isAny('dayOfMonth') && weekday !== undefined) return `Every ${DAY_NAMES[weekday]} at ${time}`;
  return isAny('dayOfWeek') && date !== undefined ? `Monthly on day ${date} at ${time}` : expression;
}

const twoDigits = (value: number) => String(value).padStart(2, '0');
