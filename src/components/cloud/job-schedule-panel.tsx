'use client';

import { Clock, Play, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import type { ScheduleEntry } from '@/common/apps/schedule';
import { to } from '@/common/daemon/routes';
import { JobAnswer } from '@/common/records/job-run';
import { maybe } from '@/common/records/schema';
import { untilLabel } from '@/common/text/relative-time.pure';
import {
  Button,
  Card,
  cn,
  ErrorNote,
  Mono,
  PanelCaption,
  Spinner,
  StatusDot,
  Tooltip,
  useBusy,
} from '@/src/components/kit';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import {
  fireTimeLabel,
  lastRunLine,
  localTimeLabel,
  nextLine,
  scheduleHeadline,
  scheduleTone,
  targetLine,
} from './job-schedule.pure';

/**
 * Turns the tone of a plan into a status StatusDot knows. It needs an entry for each JobTone, or
 * the lookup below no longer type-checks.
 */
const DOT = { idle: 'idle', passed: 'success', attention: 'waiting', failed: 'failed' } as const;
/**
 * Shown under the plan and under the failure to read it, so it has to hold in both cases.
 */
const CAPTION = 'When this job runs, read from its own code — no deploy needed.';
/** Runs go by while it is looked at, and agents change the code. */
const EVERY_MS = 60_000;

/** When an app's job runs next, and a way to run it now. */
export function JobSchedulePanel({ appId, appName }: { appId: string; appName?: string }) {
  // The fetch below reads the schedule again every minute, while this is for the single POST that
  // starts a run.
  const call = useQuarnAction();
  const { data, error, loading, reload } = useQuarnFetch(appId && to('/apps/:appId/schedule', { appId }), {
    refreshMs: EVERY_MS,
  });
  // The outcome of the last "Run once" pressed here. It is separate from data.lastRun, which comes
  // with the schedule.
  const [message, setMessage] = useState<string | null>(null);
  // Taken once per render and passed down, so every "in …" and "… ago" on the panel counts from
  // the same moment.
  const now = Date.now();

  // Two things can fail: the request itself (reply.ok is false), or the job that was reached (ok
  // is false inside reply.data). The first is told here, the second by wordsFor.
  const [running, runOnce] = useBusy(async () => {
    // Cleared first, so the outcome of an earlier run isn't taken for that of the one now under
    // way.
    setMessage(null);
    const path = to('/apps/:appId/run', { appId });
    const reply = await call({ reads: maybe(JobAnswer), path, method: 'POST' });
    if (!reply.ok) setMessage(reply.error.message || 'The run could not be started.');
    else setMessage(wordsFor(reply.data, appName));
    // Done after a failure too, since the last run is shown from the schedule's data and not from
    // this reply.
    reload();
  });

  // Has to come before the check for data: during the first read there is none yet, and that would
  // be told as a failure.
  if (loading) return <Spinner label="Reading the schedule…" />;
  if (!data) {
    // An error with an empty message, or no error at all, still gets a sentence to read.
    const reason =
      error?.message ||
      'The desktop agent did not answer. It reads the schedule from the code on this computer.';
    return (
      <div className="space-y-3">
        <p className="font-medium">We could not read this job’s schedule.</p>
        <ErrorNote reason={reason} onRetry={reload} />
        <PanelCaption>{CAPTION}</PanelCaption>
      </div>
    );
  }
  // Undefined when no entry has a readable time ahead, and then the "Next run" line is left out.
  const next = nextLine(data, now);
  const lastRun = lastRunLine(data.lastRun, now);
  return (
    <div className="max-w-2xl space-y-3">
      <header className="flex items-start gap-3">
        <StatusDot status={DOT[scheduleTone(data)]} className="mt-1.5" />
        <div className="min-w-0 flex-1">
          <h3 className="font-medium">{scheduleHeadline(data)}</h3>
          {next ? <p className="text-muted-foreground text-sm">Next run · {next}</p> : null}
        </div>
        <Button
          size="sm"
          variant="outline"
          onClick={runOnce}
          loading={running}
          icon={<Play aria-hidden="true" />}
        >
          Run once
        </Button>
      </header>
      {message ? (
        <p role="status" className="text-sm">
          {message}
        </p>
      ) : null}
      {data.notes.map((note) => (
        <p key={note} className="flex items-start gap-2 text-sm text-warning">
          <TriangleAlert aria-hidden="true" className="mt-0.5 size-4 shrink-0" />
          {note}
        </p>
      ))}
      {data.entries.map((entry) => (
        <ScheduleEntryCard key={`${entry.path} ${entry.expression}`} entry={entry} now={now} />
      ))}
      <p className={cn('text-sm', lastRun.tone === 'failed' ? 'text-danger' : 'text-muted-foreground')}>
        {lastRun.text}
      </p>
      <PanelCaption>{CAPTION} “Run once” triggers it now without changing the schedule.</PanelCaption>
    </div>
  );
}

/**
 * Only an explicit ok of false is told as a failure, so a null answer gets the same words as a
 * good one. The job's own error comes before its status: { ok: false, status: 500 } without an
 * error gives "The job answered 500."
 */
function wordsFor(answer: JobAnswer | null, appName = 'the job'): string {
  if (answer?.ok !== false) return `Ran ${appName} once. It answered OK.`;
  return answer.error || `The job answered ${answer.status ?? 'with an error'}.`;
}

/**
 * The expression is left out where the description is the same text, so it isn't printed twice. An
 * entry without times ahead keeps its heading and target but gets no list. Times serve as list
 * keys and so must differ within one entry.
 */
function ScheduleEntryCard({ entry, now }: { entry: ScheduleEntry; now: number }) {
  return (
    <Card className="p-3">
      <p className="flex items-baseline justify-between gap-4">
        <span className="font-medium">{entry.description}</span>
        {entry.expression === entry.description ? null : (
          <Mono className="text-faint text-xs">{entry.expression}</Mono>
        )}
      </p>
      <p className="text-muted-foreground text-sm">{targetLine(entry)}</p>
      {entry.next.length > 0 ? (
        <ul className="mt-2 space-y-0.5 text-sm">
          {entry.next.map((time) => (
            <li key={time}>
              <Tooltip label={localTimeLabel(time)}>
                <span className="inline-flex items-center gap-2">
                  <Clock aria-hidden="true" className="size-3.5 text-faint" />
                  {fireTimeLabel(time)}
                  <span className="text-muted-foreground">{untilLabel(time, now)}</span>
                </span>
              </Tooltip>
            </li>
          ))}
        </ul>
      ) : null}
    </Card>
  );
}
