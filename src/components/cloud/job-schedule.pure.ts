/*
 * Turns a schedule plan and the last run by hand into the short texts and the tone that a panel
 * shows. The functions are pure: the current time comes in as an argument where it is needed, so
 * results can be tested against a fixed moment. Times arrive as strings, and unreadable ones are
 * passed through or left out instead of throwing. Headline and tone are worked out separately from
 * the same entries, so a change in what counts as valid or empty concerns both.
 */
import type { LastRun, ScheduleEntry, SchedulePlan } from '@/common/apps/schedule';
import { agoLabel, readTime, untilLabel } from '@/common/text/relative-time.pure';

/** What the owner of a scheduled job reads about it. */

export type JobTone = 'idle' | 'passed' | 'attention' | 'failed';

/**
 * Indexed by getUTCDay, where Sunday is 0, so the order matters.
 */
const WEEKDAYS = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'];
/**
 * Indexed by getUTCMonth, which counts from 0.
 */
const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];
/**
 * Pads both parts to two digits: 7 and 5 give "07:05".
 */
const clock = (hours: number, minutes: number) =>
  [hours, minutes].map((part) => String(part).padStart(2, '0')).join(':');

/** "Mon 5 Jan, 07:00 UTC": schedules are kept in that zone wherever their owner is. */
export function fireTimeLabel(time: string): string {
  const date = new Date(time);
  // Text that is no date is shown as it came, since the UTC getters would give NaN.
  if (Number.isNaN(date.getTime())) return time;
  const day = `${WEEKDAYS[date.getUTCDay()]} ${date.getUTCDate()} ${MONTHS[date.getUTCMonth()]}`;
  return `${day}, ${clock(date.getUTCHours(), date.getUTCMinutes())} UTC`;
}

/** The same moment on the owner's own clock, where that shows something else. */
export function localTimeLabel(time: string): string | undefined {
  const date = new Date(time);
  // The offset is asked for that very date, so a zone with summer time can get a label in one half
  // of the year and none in the other.
  if (Number.isNaN(date.getTime()) || date.getTimezoneOffset() === 0) return undefined;
  return `${clock(date.getHours(), date.getMinutes())} your time`;
}

export function nextLine({ entries }: SchedulePlan, now: number): string | undefined {
  // Takes only the first time of each entry, which relies on entry.next being in ascending order.
  // With firsts of 07:00 tomorrow and 13:00 today, the sort puts 13:00 today in front.
  const [next] = entries
    .flatMap((entry) => entry.next.slice(0, 1))
    .filter((time) => !Number.isNaN(readTime(time)))
    .sort((a, b) => readTime(a) - readTime(b));
  return next && `${fireTimeLabel(next)} · ${untilLabel(next, now)}`;
}

/**
 * Counts only the entries that were understood: two valid ones and a broken one read "2
 * schedules". With exactly one valid entry its own description is the headline.
 */
export function scheduleHeadline({ entries }: SchedulePlan): string {
  const valid = entries.filter((entry) => entry.valid);
  if (entries.length === 0) return 'No schedule yet';
  if (valid.length === 0) return 'Schedule not understood';
  return valid.length > 1 ? `${valid.length} schedules` : valid[0]!.description;
}

/**
 * The checks go from worst to best and the first that fits wins, so one invalid entry gives
 * "failed" whatever the others say.
 */
export function scheduleTone({ entries, mismatch }: SchedulePlan): JobTone {
  if (entries.length === 0) return 'idle';
  if (entries.some(({ valid }) => !valid)) return 'failed';
  // `every` is true for an empty list, so the check for no entries has to come first.
  const isUnwired = entries.every(({ source }) => source === 'config');
  return mismatch || isUnwired || entries.some(({ next }) => next.length === 0) ? 'attention' : 'passed';
}

/**
 * A run without a time counts as no run at all.
 */
export function lastRunLine(run: LastRun | null, now: number): { text: string; tone: JobTone } {
  if (!run?.at) return { text: 'We have not run this job by hand yet.', tone: 'idle' };
  const when = `Ran on demand ${agoLabel(run.at, now)}`;
  if (run.ok) return { text: `${when} — answered OK.`, tone: 'passed' };
  // The most telling reason wins: the error text, then the status. With neither, the job is said
  // not to have answered.
  const reason = run.error || (run.status ? `the job answered ${run.status}` : 'it did not answer');
  return { text: `${when} — failed: ${reason}`, tone: 'failed' };
}

/**
 * The source is looked at first: an entry from "config" is told as not wired even if it has a
 * path.
 */
export function targetLine({ source, path }: ScheduleEntry): string {
  if (source === 'config') return 'Not wired to a route yet';
  return path ? `Calls ${path}` : 'No route declared';
}
