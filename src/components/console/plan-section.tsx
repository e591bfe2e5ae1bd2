'use client';

import { ListChecks } from 'lucide-react';
import { useState } from 'react';
import { elapsedLabel } from '@/common/text/duration.pure';
import { cn, FoldArrow } from '@/src/components/kit';
import { useTaskDetail } from '@/src/components/tasks/use-task-records';
import { planChart } from './console.pure';

/** The plan that a watched agent works on, drawn over the time since the owner approved it. */
export function PlanSection({ taskId, now }: { taskId: string; now: number }) {
  const { data: task } = useTaskDetail(taskId);
  // Both hooks stand above the early return, because React needs them to run in the same order on
  // every render.
  const [open, setOpen] = useState(true);
  // The chart starts at the approval, so without that time there is no point to draw from. The
  // section also stays away while the task is loading and when it has no subtasks.
  if (!task?.approvedAt || task.subtasks.length === 0) return null;
  // Counts subtasks that have somebody on them, not workers: two agents on one subtask are 1
  // running. At 0 the header says what the chart is measured from instead.
  const running = task.subtasks.filter(({ work }) => work.workers.length > 0).length;
  // `left` and `width` are used as percentages of the track. A bar is drawn when its width is
  // above 0; otherwise the track stays empty, though its row keeps the name and title.
  const { bars, span } = planChart(task.subtasks, task.approvedAt, now);
  // `took` is null for a subtask without a duration, shown as a dash. If that goes for the whole
  // list, the line below the chart says that nothing has started; a null `span` leads to the same
  // line, as there is no elapsed time to tell.
  const nothingYet = bars.every(({ took }) => took === null);
  return (
    <section aria-label="The plan" className="rounded-lg border bg-raised">
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="bm-focus flex w-full items-center gap-2 rounded-lg px-4 py-3 text-left"
      >
        <ListChecks aria-hidden="true" className="size-4 shrink-0 text-faint" />
        <span className="shrink-0 font-medium">The plan</span>
        <span className="min-w-0 flex-1 truncate text-muted-foreground">{task.title}</span>
        <span className="shrink-0 text-faint text-xs">
          {running > 0 ? `${running} running` : 'since you approved it'}
        </span>
        <FoldArrow open={open} className="size-4 shrink-0 text-faint" />
      </button>
      {open ? (
        <div className="px-4 pb-4">
          <ol className="grid grid-cols-[fit-content(7rem)_minmax(0,11rem)_minmax(2rem,1fr)_auto] gap-x-3 gap-y-1.5">
            {bars.map(({ id, name, title, left, width, running: live, took }) => (
              <li key={id} className="col-span-full grid grid-cols-subgrid items-center text-xs">
                <span className="truncate text-faint">{name}</span>
                <span className="truncate" title={title}>
                  {title}
                </span>
                <span className="relative h-2.5 rounded-full bg-muted">
                  {width > 0 ? (
                    <span
                      title={`${title} — ${elapsedLabel(took ?? 0)}${live ? ', still going' : ''}`}
                      className={cn(
                        'absolute inset-y-0 rounded-full',
                        live ? 'bg-linear-to-r from-primary to-primary/20' : 'bg-primary/60',
                      )}
                      style={{ left: `${left}%`, width: `${width}%` }}
                    />
                  ) : null}
                </span>
                <span className="whitespace-nowrap text-right text-faint tabular-nums">
                  {took === null ? '—' : elapsedLabel(took)}
                </span>
              </li>
            ))}
          </ol>
          <p className="mt-3 text-faint text-xs">
            {nothingYet || span === null
              ? 'Nothing has started yet, so there is nothing to chart.'
              : `Since you approved it — ${elapsedLabel(span)} ago.`}
          </p>
        </div>
      ) : null}
    </section>
  );
}
