import type { ScheduleEntry, SchedulePlan } from '@/common/apps/schedule';
import { firstText, isRecord, parseJson, textOf } from '@/common/daemon/json.pure';
import { describeCron, isValidCron, upcomingRuns } from './cron-schedule';

/**
 * When an app's job will run. Its host reads `vercel.json` and nothing else, so that file is the truth; where the owner's
 * setting says something else, they are told, and none of the two is preferred in silence.
 */
export interface ScheduleInput {
  vercelJson: string | null;
  /** The `CRON_SCHEDULE` setting. */
  configured: string | null;
  now: Date;
  /** How many next times each schedule lists. */
  count?: number;
  /** False when the app has no folder on this computer. */
  hasFolder?: boolean;
}

const parseVercelJson = (text: string | null): unknown => parseJson(text ?? '') ?? null;

/** What a `vercel.json` declares. People edit it, so one bad entry doesn't cost the others. */
function cronsFrom(parsed: unknown): { path: string | null; expression: string }[] {
  const crons = isRecord(parsed) && Array.isArray(parsed.crons) ? parsed.crons : [];
  return crons.filter(isRecord).flatMap(({ path, schedule }) => {
    const expression = firstText(schedule);
    return expression ? [{ path: textOf(path) ?? null, expression }] : [];
  });
}

export function buildSchedulePlan(input: ScheduleInput): SchedulePlan {
  const { now, count = 5, hasFolder = true } = input;
  const configured = firstText(input.configured) ?? null;
  const declared = cronsFrom(parseVercelJson(input.vercelJson));
  const notes: string[] = [];

  const entryOf = (
    path: string | null,
    expression: string,
    source: ScheduleEntry['source'],
  ): ScheduleEntry => {
    const valid = isValidCron(expression);
    const next = valid ? upcomingRuns(expression, now, count).map((run) => run.toISOString()) : [];
    return { path, expression, description: describeCron(expression), valid, next, source };
  };
  const entries = declared.map(({ path, expression }) => entryOf(path, expression, 'vercel.json'));
  if (entries.length === 0 && configured) {
    entries.push(entryOf(null, configured, 'config'));
    notes.push(
      'This schedule comes from the CRON_SCHEDULE setting. Nothing in vercel.json declares it yet, so Vercel will not run it until that is added and deployed.',
    );
  }
  const [first] = declared;
  const mismatch =
    Boolean(configured && first) && !declared.some(({ expression }) => expression === configured);
  if (mismatch) {
    notes.push(
      `vercel.json runs this job on "${first!.expression}", but CRON_SCHEDULE is set to "${configured}". Vercel follows vercel.json.`,
    );
  }
  for (const { expression, valid, next } of entries) {
    if (!valid)
      notes.push(`"${expression}" is not a schedule we can read, so we cannot say when it will run.`);
    else if (next.length === 0)
      notes.push(`"${expression}" is valid but has no run time in the next four years.`);
  }
  if (entries.length === 0) {
    notes.push(
      hasFolder
        ? 'No schedule is declared yet. A scheduled job needs a `crons` entry in vercel.json.'
        : "We do not have this app's code on this computer, so we cannot read its schedule.",
    );
  }
  return { entries, configured, mismatch, notes };
}
