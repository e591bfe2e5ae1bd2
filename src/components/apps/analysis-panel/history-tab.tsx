/*
 * Lists the recorded runs as buttons, in the order they arrive, with the one on show highlighted.
 * Choosing one only passes its id to showRun; the state lives in the shared analysis object. Mark,
 * time and duration come from the results tab, so both tabs word a run alike.
 */
import { History } from 'lucide-react';
import { plural } from '@/common/text/title-case.pure';
import { cn, EmptyState } from '@/src/components/kit';
import { durationOf, RunMark, timeText } from './results-tab';
import type { Analysis } from './use-analysis';

export function HistoryTab({ analysis: { runs, shownRun, showRun } }: { analysis: Analysis }) {
  // The panel holds this tab back until the history is read, so an empty list here means there are
  // no runs, not that they are still loading.
  if (runs.length === 0)
    return (
      <EmptyState icon={<History />} title="No run history">
        Every local run is recorded here with its workflow version, inputs and outputs.
      </EmptyState>
    );
  // When a run isn't the shown one, aria-current becomes undefined rather than false, and React
  // leaves the attribute out.
  return (
    <ul className="space-y-px">
      {runs.map((run) => (
        <li key={run.id}>
          <button
            type="button"
            aria-current={run.id === shownRun?.id || undefined}
            onClick={() => showRun(run.id)}
            className={cn(
              'bm-focus flex w-full items-center gap-2.5 rounded-md px-2.5 py-2 text-left hover:bg-accent',
              run.id === shownRun?.id && 'bg-primary-soft hover:bg-primary-soft',
            )}
          >
            <RunMark status={run.status} />
            <span className="min-w-0 flex-1">
              <span className="block truncate font-medium">{run.workflowName}</span>
              <span className="block truncate text-muted-foreground text-xs">
                {[
                  timeText(run.startedAt),
                  plural(run.steps.length, 'step'),
                  plural(run.artifacts.length, 'output'),
                ].join(' · ')}
              </span>
            </span>
            <span className="shrink-0 text-faint text-xs tabular-nums">{durationOf(run)}</span>
          </button>
        </li>
      ))}
    </ul>
  );
}
