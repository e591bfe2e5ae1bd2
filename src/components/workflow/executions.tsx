'use client';

import { Circle, CircleCheck, CircleX, Clock, LoaderCircle, type LucideIcon, X } from 'lucide-react';
import { Dialog as Primitive } from 'radix-ui';
import { useEffect, useState } from 'react';
import { to } from '@/common/daemon/routes';
import { listOf } from '@/common/records/schema';
import { NodeRun, WorkflowExecution } from '@/common/records/workflow';
import { formatDuration } from '@/common/text/duration.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { titleCase } from '@/common/text/title-case.pure';
import { isUnanswered } from '@/src/actions/cloud-error';
import {
  cn,
  EmptyState,
  ErrorNote,
  FoldArrow,
  IconButton,
  Spinner,
  StatusDot,
  StatusPill,
  type Tone,
} from '@/src/components/kit';
import { inFront } from '@/src/components/kit/front-dialog';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { isExecutionLive } from './workflow-badges.pure';

/**
 * The interval for the list, the single run and its nodes, used only while something is still
 * live.
 */
const POLL_MS = 3_000;
/**
 * Applied after sorting, so it is the oldest runs that drop out of the list.
 */
const MOST = 50;

/**
 * The three tables share their keys. A status missing from them is no error: it gets a plain
 * circle, a faint colour or a neutral tone from the fallback where it is looked up.
 */
const ICONS: Readonly<Record<string, LucideIcon>> = {
  success: CircleCheck,
  error: CircleX,
  running: LoaderCircle,
  pending: Clock,
};
/**
 * More than colours: the entry for 'running' also makes the icon spin.
 */
const COLOURS: Record<string, string> = {
  success: 'text-success',
  error: 'text-danger',
  running: 'text-link animate-spin',
  pending: 'text-warning',
};
const TONES: Record<string, Tone> = {
  success: 'success',
  error: 'danger',
  running: 'accent',
  pending: 'warning',
};

/**
 * Serves runs and single nodes alike. The icon is hidden from screen readers, so it adds no spoken
 * text of its own.
 */
function StatusIcon({ status }: { status: string }) {
  const Icon = ICONS[status] ?? Circle;
  return <Icon aria-hidden="true" className={cn('size-4 shrink-0', COLOURS[status] ?? 'text-faint')} />;
}

/**
 * The first eight characters, for display only: 'a1b2c3d4-e5f6' becomes 'a1b2c3d4...'. Links and
 * reads need the full id.
 */
const shortId = (id: string) => `${id.slice(0, 8)}...`;
/**
 * 1530 gives '1.5s'. Null, undefined and also 0 give the dash, as the test is for truth.
 */
const seconds = (ms?: number | null) => (ms ? `${(ms / 1000).toFixed(1)}s` : '—');

/** The runs of one workflow, the newest first. */
export function ExecutionHistory({
  workflowId,
  shown,
  onOpen,
}: {
  workflowId: string;
  /** The run that lies open; one that has just begun belongs into the list too. */
  shown: string | null;
  onOpen: (executionId: string) => void;
}) {
  // `data` may still be there when a later read fails. The error is therefore shown only when
  // there is no data, and a list once read stays on view.
  const { data, error, loading, reload } = useQuarnFetch(
    to('/workflows/:workflowId/executions', { workflowId }),
    {
      reads: listOf(WorkflowExecution),
      // One live run is enough to keep the whole list polling every 3 seconds. With none live, or
      // before the first answer, no interval is given; a run started after that is picked up by
      // the effect below.
      refreshMs: (runs) => (runs?.some(isExecutionLive) ? POLL_MS : undefined),
    },
  );
  useEffect(() => {
    // Closing the overlay sets `shown` to null, which is no reason to read again; only a run that
    // is opened is.
    if (shown) reload();
  }, [shown, reload]);

  // Copied first, because `sort` reorders an array in place and this one belongs to the fetch
  // hook. The start times are compared as text, which matches their order in time as long as they
  // share one format and time zone. The cut comes last: cutting before the sort could drop new
  // runs.
  const executions = [...(data ?? [])]
    .sort((a, b) => b.started_at.localeCompare(a.started_at))
    .slice(0, MOST);
  // The click handler sits on the row, so the whole row can be pressed with the mouse. The button
  // inside makes it reachable by keyboard and needs no handler of its own, as its click rises to
  // the row. Stopping that click on its way would leave the button without effect.
  return (
    <div className="@container h-full overflow-auto">
      <h2 className="border-b px-4 py-3 font-medium text-sm">Executions</h2>
      {error && !data ? <ErrorNote className="m-4" reason={error.message} onRetry={reload} /> : null}
      {loading ? <Spinner className="w-full justify-center py-10" /> : null}
      {data && executions.length === 0 ? (
        <EmptyState icon={<Clock />} title="No executions yet">
          Run your workflow to see execution history
        </EmptyState>
      ) : null}
      {executions.length > 0 ? (
        <table className="w-full text-left text-xs">
          <thead className="text-faint">
            <tr className="border-b @max-md:[&>th]:px-1 [&>th]:px-2 [&>th]:py-2 [&>th]:font-normal [&>th:first-child]:pl-4">
              <th>Status</th>
              <th className="@max-md:hidden">ID</th>
              <th>Mode</th>
              <th>Started</th>
              <th>Duration</th>
            </tr>
          </thead>
          <tbody>
            {executions.map((execution) => (
              <tr
                key={execution.id}
                onClick={() => onOpen(execution.id)}
                className="border-b hover:bg-accent @max-md:[&>td]:px-1 [&>td]:px-2 [&>td]:py-2 [&>td:first-child]:pl-4"
              >
                <td>
                  <button type="button" className="bm-focus flex items-center gap-1.5 rounded-sm">
                    <StatusIcon status={execution.status} />
                    {titleCase(execution.status)}
                  </button>
                </td>
                <td className="@max-md:hidden font-mono text-muted-foreground">{shortId(execution.id)}</td>
                <td>{titleCase(execution.trigger_type || execution.mode || '')}</td>
                <td className="text-muted-foreground">
                  {new Date(readTime(execution.started_at)).toLocaleString([], {
                    dateStyle: 'short',
                    timeStyle: 'short',
                  })}
                </td>
                <td className="tabular-nums">{seconds(execution.duration_ms)}</td>
              </tr>
            ))}
          </tbody>
        </table>
      ) : null}
    </div>
  );
}

/** Follows one run until it is over. */
export function ExecutionOverlay({ executionId, onClose }: { executionId: string; onClose: () => void }) {
  const {
    data: execution,
    error,
    loading,
    reload,
  } = useQuarnFetch(to('/executions/:executionId', { executionId }), {
    reads: WorkflowExecution,
    // Decided anew from the run last read: polling goes on while it is live and ends with the
    // first answer that says it is over.
    refreshMs: (run) => (run && isExecutionLive(run) ? POLL_MS : undefined),
  });
  // False as well while nothing has been read, so the "Live" mark never stands without a run.
  const live = execution ? isExecutionLive(execution) : false;
  // The dialog is open for as long as it is mounted. Escape, a press outside and the close button
  // all arrive as `onOpenChange(false)` and are passed on to `onClose`; the parent then has to
  // take the overlay away. In the title, "not found" is kept for a failure that was really
  // answered: when the service gave no answer, nothing is known about the run.
  return (
    <Primitive.Root open onOpenChange={(open) => !open && onClose()}>
      <Primitive.Portal>
        <Primitive.Overlay className="overlay-motion fixed inset-0 z-50 bg-black/30 backdrop-blur-[3px]" />
        <div className="pointer-events-none fixed inset-0 z-50 grid place-items-center">
          <Primitive.Content
            ref={inFront}
            aria-describedby={undefined}
            className="dialog-motion pointer-events-auto flex h-[80vh] w-[85vw] max-w-[1200px] flex-col overflow-hidden rounded-xl bg-raised shadow-lg outline-none"
          >
            <header className="flex items-center gap-2.5 border-b px-5 py-3.5">
              {loading ? <Spinner /> : execution ? <StatusIcon status={execution.status} /> : null}
              <div className="min-w-0 flex-1">
                <Primitive.Title className="flex items-center gap-2 font-semibold text-base">
                  {loading
                    ? 'Execution'
                    : execution
                      ? `Execution ${shortId(execution.id)}`
                      : isUnanswered(error)
                        ? 'Execution'
                        : 'Execution not found'}
                  {execution ? (
                    <StatusPill
                      label={titleCase(execution.status)}
                      tone={TONES[execution.status] ?? 'neutral'}
                    />
                  ) : null}
                  {live ? (
                    <span className="inline-flex items-center gap-1.5 font-normal text-link text-xs">
                      <StatusDot status="working" size={7} /> Live
                    </span>
                  ) : null}
                </Primitive.Title>
                {execution?.workflow_name ? (
                  <p className="truncate text-muted-foreground text-xs">{execution.workflow_name}</p>
                ) : null}
              </div>
              <Primitive.Close asChild>
                <IconButton size="sm" label="Close">
                  <X />
                </IconButton>
              </Primitive.Close>
            </header>
            <div className="min-h-0 flex-1 overflow-y-auto p-5">
              {loading ? (
                <Spinner className="w-full justify-center py-16" />
              ) : execution ? (
                <ExecutionDetail execution={execution} />
              ) : (
                <ErrorNote reason="Could not load execution details." onRetry={reload} />
              )}
            </div>
          </Primitive.Content>
        </div>
      </Primitive.Portal>
    </Primitive.Root>
  );
}

/** What a run was started with, what each of its nodes did, and what came out of it. */
export function ExecutionDetail({ execution }: { execution: WorkflowExecution }) {
  // These come with the run that was passed in and are never read here. To stay current they
  // depend on the parent handing in a newer record.
  const { id, error, input, output } = execution;
  // Also steers the effect below. While live, that effect returns `reload` as its cleanup, and
  // React calls it when `live` turns false. Polling ends at that same moment, so this last read
  // brings in what the nodes did after the previous one. The cleanup runs too if the detail is
  // closed while the run is live.
  const live = isExecutionLive(execution);
  // The same route as in the overlay, but with `includeNodes` the answer is read as a list of node
  // runs. The interval is a plain value and not a function, because whether to go on depends on
  // the run and not on the nodes in the answer.
  const {
    data,
    error: unread,
    reload,
  } = useQuarnFetch(to('/executions/:executionId', { executionId: id }), {
    reads: listOf(NodeRun),
    query: { includeNodes: 'true' },
    refreshMs: live ? POLL_MS : undefined,
  });
  // Once more when the run has ended.
  useEffect(() => (live ? reload : undefined), [live, reload]);
  // `toSorted` returns a new array and leaves the fetched one alone. Undefined means not read yet,
  // which is different from an empty list.
  const runs = data?.toSorted((a, b) => a.execution_order - b.execution_order);

  // No list gives either the spinner or the error with a retry, while an empty list gives a
  // sentence that depends on whether the run is still going. A refresh that fails later leaves the
  // nodes on view. The output is held back while the run is live or when it has an error, as
  // `Data` would otherwise show a bare "null" as if that were the result.
  return (
    <div className="space-y-4">
      {error ? <ErrorNote reason={error} /> : null}
      <section>
        <h3 className="mb-1.5 font-medium text-sm">Nodes</h3>
        {!runs && unread ? <ErrorNote reason={unread.message} onRetry={reload} /> : null}
        {!runs && !unread ? <Spinner /> : null}
        {runs?.length === 0 ? (
          <p className="text-muted-foreground text-sm">
            {live ? 'No node has started yet.' : 'No node ran.'}
          </p>
        ) : null}
        <ol className="space-y-1.5">
          {runs?.map((run) => (
            <li key={run.id}>
              <NodeRunCard run={run} />
            </li>
          ))}
        </ol>
      </section>
      <section>
        <h3 className="mb-1.5 font-medium text-sm">Run</h3>
        <div className="space-y-3">
          <Data title="Input" value={input} />
          {live || error ? null : <Data title="Output" value={output} />}
        </div>
      </section>
    </div>
  );
}

function NodeRunCard({ run }: { run: NodeRun }) {
  // Opens the card by itself and leaves out the output, so the error is what one sees first.
  const failed = run.status === 'error';
  // Null until somebody presses the card; from then on true or false is their choice.
  const [chosen, setChosen] = useState<boolean | null>(null);
  // Until it is pressed, the card follows the status: a node that polling turns from 'running' to
  // 'error' opens on its own. Once closed by hand it stays closed, because `false ?? true` is
  // false.
  const open = chosen ?? failed;
  // The contents are built only while the card is open, so large inputs and outputs are not turned
  // into text for closed ones.
  return (
    <div className="rounded-lg border bg-surface">
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setChosen(!open)}
        className="bm-focus flex w-full items-center gap-2.5 rounded-lg px-3 py-2 text-left"
      >
        <StatusIcon status={run.status} />
        <span className="min-w-0 flex-1 truncate text-sm">{run.node_name}</span>
        <span className="text-muted-foreground text-xs tabular-nums">
          {typeof run.duration_ms === 'number' ? formatDuration(run.duration_ms) : ''}
        </span>
        <FoldArrow open={open} className="size-4 text-faint" />
      </button>
      {open ? (
        <div className="space-y-3 border-t px-3 py-3">
          {run.error ? <ErrorNote reason={run.error} /> : null}
          <Data title="Input" value={run.input} />
          {failed ? null : <Data title="Output" value={run.output} />}
        </div>
      ) : null}
    </div>
  );
}

/**
 * Shows whatever a run or a node took in or gave out; the shape of the value is not known here.
 */
function Data({ title, value }: { title: string; value: unknown }) {
  // Text is shown as it is, without quotes or escaped line breaks. The rest becomes JSON, indented
  // by two spaces. An absent value is made null first, because `JSON.stringify(undefined)` returns
  // undefined and the box would be empty; this way it reads "null".
  const text = typeof value === 'string' ? value : JSON.stringify(value ?? null, null, 2);
  return (
    <div>
      <p className="mb-1 text-faint text-xs">{title}</p>
      <pre className="max-h-60 overflow-auto whitespace-pre-wrap break-words rounded-md bg-sunken px-3 py-2 font-mono text-xs">
        {text}
      </pre>
    </div>
  );
}
