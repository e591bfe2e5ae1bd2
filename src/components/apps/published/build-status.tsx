'use client';

import { CircleAlert, CircleCheck, Terminal } from 'lucide-react';
import { useEffect, useState } from 'react';
import { DEPLOY_STAGE_LABELS, type DeployStage } from '@/common/apps/deploy-status.pure';
import type { ShipEnvironment } from '@/common/apps/ship-status';
import type { BuildLogLine } from '@/common/records/deployment';
import { readTime, type TimeValue } from '@/common/text/relative-time.pure';
import { useLogEnd } from '@/src/components/common/use-log-end';
import { cn, FoldMark, Spinner } from '@/src/components/kit';

const isRunning = (stage?: DeployStage | null) => stage === 'building' || stage === 'queued';
const hasFailed = (stage?: DeployStage | null) => stage === 'failed' || stage === 'cancelled';

/** How far a build has come, in three parts and a word. */
export function DeployStageBar({
  stage,
  environment,
}: {
  stage?: DeployStage | null;
  /** Where it goes. What only the test site shows isn't called live. */
  environment?: ShipEnvironment;
}) {
  if (!stage) return null;
  const label =
    stage === 'ready' && environment === 'preview' ? 'On the test site' : DEPLOY_STAGE_LABELS[stage];
  const current = stage === 'ready' ? 3 : stage === 'queued' ? 1 : 2;
  const colour = (part: number) => {
    if (stage === 'ready' || part < current) return 'bg-primary';
    if (part > current) return 'bg-secondary';
    return hasFailed(stage) ? 'bg-(--bm-danger-dot)' : 'animate-pulse bg-primary/50';
  };
  return (
    <div>
      <div aria-hidden="true" className="flex gap-1">
        {[1, 2, 3].map((part) => (
          <span key={part} className={cn('h-1 flex-1 rounded-full', colour(part))} />
        ))}
      </div>
      <div className="mt-1.5 flex items-center gap-1.5 text-sm">
        {isRunning(stage) ? (
          <Spinner label={label} />
        ) : (
          <span
            role="status"
            className={cn(
              'flex items-center gap-1.5 [&_svg]:size-4',
              hasFailed(stage) ? 'text-danger' : 'text-success',
            )}
          >
            {hasFailed(stage) ? <CircleAlert aria-hidden="true" /> : <CircleCheck aria-hidden="true" />}
            {label}
          </span>
        )}
      </div>
    </div>
  );
}

/** More than that is read in a file, not here. */
const SHOWN_LINES = 200;

const clock = new Intl.DateTimeFormat(undefined, { hour: '2-digit', minute: '2-digit', second: '2-digit' });

/** Whatever runs there tells it, so it may be anything. */
function LineTime({ at }: { at: TimeValue }) {
  const time = readTime(at);
  return Number.isNaN(time) ? null : <time className="shrink-0 text-faint">{clock.format(time)}</time>;
}

/** What a build printed. It opens by itself when there is something to see: a build that runs, or one that failed. */
export function BuildLogPanel({
  logs,
  stage,
  empty,
  className,
}: {
  logs: readonly BuildLogLine[];
  stage?: DeployStage | null;
  /** Said where nothing was printed. Without it, there is no log then. */
  empty?: string;
  className?: string;
}) {
  const running = isRunning(stage);
  const worthSeeing = running || hasFailed(stage);
  const [open, setOpen] = useState(worthSeeing);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another stage opens it again
  useEffect(() => {
    if (worthSeeing) setOpen(true);
  }, [stage, worthSeeing]);

  if (logs.length === 0 && !running && !empty) return null;
  return (
    <section className={cn('rounded-md border bg-sunken text-xs', className)}>
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="bm-focus flex h-8 w-full items-center gap-1.5 rounded-md px-2.5 text-muted-foreground hover:text-foreground"
      >
        <FoldMark open={open} className="size-3.5" />
        <Terminal aria-hidden="true" className="size-3.5" />
        <span className="font-medium">Build logs</span>
        {logs.length > 0 ? <span className="text-faint tabular-nums">{logs.length}</span> : null}
        {running ? <Spinner className="ml-auto" /> : null}
      </button>
      {open ? (
        <LogLines
          logs={logs}
          label="Build logs"
          empty={running ? 'Starting build…' : empty}
          className="max-h-56 border-t"
        />
      ) : null}
    </section>
  );
}

/** The last lines of a log. */
export function LogLines({
  logs,
  label,
  empty,
  className,
}: {
  logs: readonly BuildLogLine[];
  label: string;
  empty?: string;
  className?: string;
}) {
  const end = useLogEnd<HTMLDivElement>(logs);
  return (
    <div
      {...end}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys scroll it
      tabIndex={0}
      role="log"
      // Hundreds of lines; how it ends is told beside it.
      aria-live="off"
      aria-label={label}
      className={cn('bm-focus overflow-y-auto px-2.5 py-2 font-mono text-xs leading-5', className)}
    >
      {logs.length === 0 && empty ? <p className="text-faint">{empty}</p> : null}
      {logs.slice(-SHOWN_LINES).map(({ ts, level, message }, i) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: lines are only ever added
        <p key={i} className="flex gap-2">
          <LineTime at={ts} />
          <span
            className={cn(
              'min-w-0 whitespace-pre-wrap [overflow-wrap:anywhere]',
              (level === 'stderr' || level === 'error') && 'text-danger',
            )}
          >
            {message}
          </span>
        </p>
      ))}
    </div>
  );
}
