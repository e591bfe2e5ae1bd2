/** One time at which an app's job runs by itself. */
export interface ScheduleEntry {
  /** The route of the app that is called. */
  path: string | null;
  expression: string;
  /** In plain words, or the expression itself where they could mislead. */
  description: string;
  valid: boolean;
  /** The next times, as ISO texts. */
  next: string[];
  /** `config` when only the app's setting names it: then nothing runs it yet. */
  source: 'vercel.json' | 'config';
}

export interface SchedulePlan {
  entries: ScheduleEntry[];
  /** What the app's `CRON_SCHEDULE` setting says. */
  configured: string | null;
  /** The setting says something else than what runs. */
  mismatch: boolean;
  /** What is doubtful, in words for the app's owner. */
  notes: string[];
}

/** The last time the job was started by hand. */
export interface LastRun {
  at: string | null;
  ok: boolean;
  status: number | null;
  error: string | null;
}

/** What `GET /v1/apps/:appId/schedule` answers. */
export interface ScheduleAnswer extends SchedulePlan {
  appId: string;
  folder: string | null;
  lastRun: LastRun | null;
}
