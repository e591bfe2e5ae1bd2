'use client';

import { History, RefreshCw } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { WorkflowExecution } from '@/common/records/workflow';
import { formatDuration } from '@/common/text/duration.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { Button, EmptyState, FoldArrow, SegmentedChoice, Skeleton, StatusPill } from '@/src/components/kit';
import { EarlierTasks } from '@/src/components/tasks/earlier-tasks';
import { ExecutionDetail } from './executions';
import { executionStatusBadge } from './workflow-badges.pure';

/**
 * The values are compared with a run's status as they stand, except 'all', which lets each one
 * through. `as const` keeps them as literals, from which the type below is made.
 */
const FILTERS = [
  { value: 'all', label: 'All' },
  { value: 'success', label: 'Success' },
  { value: 'error', label: 'Error' },
  { value: 'running', label: 'Running' },
  { value: 'pending', label: 'Pending' },
] as const;
/**
 * Follows the list above: an entry added there is allowed here at once.
 */
type Filter = (typeof FILTERS)[number]['value'];

/**
 * The locale is fixed, so the order of the parts and the month's name don't depend on the browser.
 * The hour is given in the reader's own time zone.
 */
const startOf = ({ started_at }: WorkflowExecution) =>
  new Date(readTime(started_at)).toLocaleString('en-US', {
    month: 'short',
    day: 'numeric',
    year: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
  });

/** The runs of all workflows of a project. */
export function ExecutionsView({
  executions,
  loading,
  refreshing,
  onRefresh,
  onEarlier,
}: {
  executions: readonly WorkflowExecution[];
  loading: boolean;
  /**
   * True during any read, whether somebody asked for it or not.
   */
  refreshing: boolean;
  onRefresh: () => void;
  /** Reads older ones, too; nothing where there are none. */
  onEarlier?: () => void;
}) {
  const [filter, setFilter] = useState<Filter>('all');
  // The id of the one open run. An id, unlike a position, still points to the same run when a
  // refresh puts newer ones before it.
  const [expanded, setExpanded] = useState<string | null>(null);
  // The page also reads by itself: that is nothing to wait for.
  const [isAsked, setAsked] = useState(false);
  // Runs when `refreshing` changes, not when the button is pressed, so the press isn't undone
  // before the reading has begun.
  useEffect(() => {
    if (!refreshing) setAsked(false);
  }, [refreshing]);
  // Relies on the parent to turn `refreshing` on and then off again; it is the change back to
  // false that ends the button's loading state.
  const refresh = () => {
    setAsked(true);
    onRefresh();
  };
  // Stands after the hooks, because React needs the same hooks in the same order on each render.
  if (loading) {
    return (
      <div className="space-y-2">
        {['a', 'b', 'c', 'd'].map((row) => (
          <Skeleton key={row} className="h-13" />
        ))}
      </div>
    );
  }
  // Sifts only the runs already handed in and asks for nothing new. A status that isn't among the
  // filters shows up under "All" alone.
  const shown = executions.filter(({ status }) => filter === 'all' || status === filter);
  // The button for older runs stays even when the filter matches nothing, since a match may be
  // among those not read yet.
  return (
    <>
      <div className="mb-4 flex items-center justify-between gap-3">
        <SegmentedChoice label="Status" value={filter} onChange={setFilter} options={FILTERS} />
        <Button variant="ghost" size="sm" onClick={refresh} loading={isAsked} icon={<RefreshCw />}>
          {isAsked ? 'Refreshing...' : 'Refresh'}
        </Button>
      </div>
      {shown.length === 0 ? (
        <EmptyState icon={<History />} title="No executions found">
          {filter === 'all'
            ? 'Run a workflow to see execution history here.'
            : `No ${filter} executions. Try a different filter.`}
        </EmptyState>
      ) : null}
      <ul className="space-y-2">
        {shown.map((execution) => {
          // The duration is checked by its type and not by its truth, so a run of 0 ms gets a
          // duration and only an absent one gets the dash.
          const { id, workflow_name, status, duration_ms } = execution;
          // The detail is mounted only while its row is open, so a closed row reads no nodes.
          // Opening another row closes this one.
          const open = expanded === id;
          return (
            <li key={id} className="rounded-lg border bg-raised">
              <button
                type="button"
                aria-expanded={open}
                onClick={() => setExpanded(open ? null : id)}
                className="bm-focus flex w-full items-center gap-3 rounded-lg px-4 py-3 text-left hover:bg-accent"
              >
                <span className="truncate font-medium text-sm">{workflow_name || 'Untitled Workflow'}</span>
                <StatusPill {...executionStatusBadge(status)} />
                <span className="ml-auto shrink-0 text-muted-foreground text-xs tabular-nums">
                  {typeof duration_ms === 'number' ? formatDuration(duration_ms) : '—'}
                </span>
                <span className="w-40 shrink-0 text-right text-faint text-xs tabular-nums">
                  {startOf(execution)}
                </span>
                <FoldArrow open={open} className="size-4 shrink-0 text-faint" />
              </button>
              {open ? (
                <div className="border-t p-4">
                  <ExecutionDetail execution={execution} />
                </div>
              ) : null}
            </li>
          );
        })}
      </ul>
      {onEarlier ? <EarlierTasks onClick={onEarlier} /> : null}
    </>
  );
}
