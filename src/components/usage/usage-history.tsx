'use client';

import { CircleCheck, CircleX, Clock, LoaderCircle } from 'lucide-react';
import Link from 'next/link';
import { useState } from 'react';
import type { CreditRow } from '@/common/records/credit';
import { readTime } from '@/common/text/relative-time.pure';
import { titleCase } from '@/common/text/title-case.pure';
import { getCreditUsageDetail, getCreditUsageHistory } from '@/src/actions/usage';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { cn, ErrorNote, Modal, Spinner, StatusPill, type Tone } from '@/src/components/kit';
import { buttonVariants } from '@/src/components/kit/button';
import { type ChargedTask, readChargedTask } from './charged-task';
import { ModelLabel, NUMBER, PANEL, Pager, ReadState, TABLE } from './chart-pieces';
import { useUsageRead } from './use-usage-read';

/**
 * Both the request's limit and the page count use this, so they can't drift apart.
 */
const PAGE = 15;
/** In a narrow window the model gives its room to the date; whoever opens the charge reads it there. */
const COLUMNS =
  'grid grid-cols-[1.5fr_1fr_1fr_1fr_90px] items-center gap-3 max-[1000px]:grid-cols-[1.5fr_1fr_6.5rem_4rem]';
/**
 * The header and the row cells must both carry this class. The narrow grid has four columns, and a
 * model cell still showing would push the others out of place.
 */
const MODEL = 'min-w-0 truncate max-[1000px]:hidden';

/** What was taken from the credit, charge by charge, with the agent that spent it. */
export function UsageHistory({ organizationId }: { organizationId: string }) {
  // Pages are counted from 1.
  const [page, setPage] = useState(1);
  // The row itself is held, not its id, so an open dialog doesn't depend on the row still being on
  // the current page.
  const [chosen, setChosen] = useState<CreditRow | null>(null);
  // The page is part of the key, so turning it asks for another set of rows.
  const { data, loading, failed, retry } = useUsageRead(
    organizationId ? `charges ${organizationId} ${page}` : null,
    () => getCreditUsageHistory({ organizationId, page, limit: PAGE }),
    { keepsLast: true },
  );

  // The waiting text appears only while there are no rows to show; with rows at hand, a further
  // read just marks the pager as busy. The page count rounds up, so 31 charges at 15 a page make 3
  // pages. Keying the dialog by the charge's id gives each charge a fresh one.
  return (
    <section aria-label="Credit history" className={cn(PANEL, 'px-5 py-4')}>
      <h2 className="font-medium text-base">Credit history</h2>
      <p className="mb-4 text-muted-foreground">Each charge, and the agent that spent it.</p>
      <ReadState
        loading={loading && !data}
        waiting="Reading your history…"
        failure={failed ? "Couldn't read your history just now." : null}
        onRetry={retry}
        empty={data?.rows.length ? null : { title: 'Nothing was charged yet.' }}
      >
        <div className={cn(COLUMNS, 'px-3 pb-2 font-medium text-faint text-xs')}>
          <span>Charge</span>
          <span>Agent</span>
          <span className={MODEL}>Model</span>
          <span>Date</span>
          <span className="text-right">Credits</span>
        </div>
        <ul className="divide-y border-t">
          {data?.rows.map((row) => (
            <li key={row.id}>
              <UsageHistoryRow row={row} onOpen={() => setChosen(row)} />
            </li>
          ))}
        </ul>
        <Pager
          page={page}
          totalPages={Math.ceil((data?.total ?? 0) / PAGE)}
          busy={loading}
          onPrevious={() => setPage(page - 1)}
          onNext={() => setPage(page + 1)}
        />
      </ReadState>
      {chosen ? (
        <ChargeDialog
          key={chosen.id}
          organizationId={organizationId}
          row={chosen}
          onClose={() => setChosen(null)}
        />
      ) : null}
    </section>
  );
}

/**
 * The undefined locale means the reader's own, and the time is given in the reader's time zone.
 * The year is left out.
 */
const dateOf = (at: string) =>
  new Date(readTime(at)).toLocaleString(undefined, {
    month: 'short',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
  });

/**
 * Charges are shown as deductions, so the minus is put in front here: "3.456" becomes "-3.46". An
 * amount that is missing or isn't a number counts as zero instead of showing NaN.
 */
const amountOf = ({ credit_amount }: Pick<CreditRow, 'credit_amount'>) =>
  `-${(Number(credit_amount) || 0).toFixed(2)}`;

/**
 * The charge record names only its task, so the agent and model come from a second read for each
 * row. Until that arrives, or if there is no task, both cells show a dash.
 */
function UsageHistoryRow({ row, onOpen }: { row: CreditRow; onOpen: () => void }) {
  const { task_id } = row;
  // ChargeDialog reads the same task under the same key with the same reader. Change the two
  // together, or one key would stand for two shapes of data. A charge without a task passes a
  // falsy key, and the assertion in the reader relies on that.
  const { data: task } = useCloudRead(
    task_id && `ai-agent-tasks/${task_id}/charged`,
    () => readChargedTask(task_id!),
    { about: { kind: 'ai-tasks' } },
  );
  // The whole row is one button, so a charge can be opened from the keyboard too. It uses the same
  // column template as the header, and its cells must keep the header's order.
  return (
    <button
      type="button"
      onClick={onOpen}
      className={cn(COLUMNS, 'bm-focus h-10 w-full rounded-md px-3 text-left hover:bg-accent')}
    >
      <span className="truncate" title={row.remark ?? undefined}>
        {row.remark}
      </span>
      <Agent agent={task?.agent} />
      <span className={MODEL}>{task?.model ? <ModelLabel model={task.model} /> : '-'}</span>
      <span className="truncate text-muted-foreground">{dateOf(row.created_at)}</span>
      <span className={cn(NUMBER, 'text-danger')}>{amountOf(row)}</span>
    </button>
  );
}

/**
 * The picture's alt text is empty because the name stands right beside it.
 */
function Agent({ agent }: { agent: ChargedTask['agent'] | undefined }) {
  if (!agent) return <span>-</span>;
  return (
    <span className="flex min-w-0 items-center gap-2">
      {/* biome-ignore lint/performance/noImgElement: a small picture of the app itself */}
      <img src={agent.icon} alt="" className="size-4 shrink-0 rounded-full" />
      <span className="truncate">{agent.name}</span>
    </span>
  );
}

/** The task behind a charge, and all that it has cost. */
function ChargeDialog({
  organizationId,
  row,
  onClose,
}: {
  organizationId: string;
  row: CreditRow;
  onClose: () => void;
}) {
  // A charge may belong to no task. Both reads then get a falsy key, and the dialog falls back on
  // what the row itself holds.
  const { task_id } = row;
  // Each half is worth seeing without the other.
  const charges = useCloudRead(
    task_id && `usage/charge ${organizationId} ${task_id}`,
    () => getCreditUsageDetail(organizationId, task_id!).then((detail) => detail.charges),
    { about: { kind: 'usage' } },
  );
  // This is the same key the row in the list uses.
  const read = useCloudRead(task_id && `ai-agent-tasks/${task_id}/charged`, () => readChargedTask(task_id!), {
    about: { kind: 'ai-tasks' },
  });
  // Data is looked at before the error below, so a task already at hand stays on screen when a
  // later read fails.
  const task = read.data;
  // The title falls back from the task's title to the charge's remark, then to a fixed word. The
  // lower half lists the task's charges once there are any. With none, or when that read failed,
  // it shows this charge's own date and amount, so a failure gives both the error note and that
  // line.
  return (
    <Modal title={task?.title ?? row.remark ?? 'Charge'} onClose={onClose}>
      <div className="space-y-5">
        {read.loading && !task ? (
          <Spinner label="Reading the task…" />
        ) : task ? (
          <div className="flex flex-wrap items-center gap-x-5 gap-y-2">
            <TaskStatusBadge status={task.status} />
            <Agent agent={task.agent} />
            {task.model ? <ModelLabel model={task.model} /> : null}
            {task.href ? (
              <Link
                href={task.href}
                className={cn(buttonVariants({ size: 'sm', variant: 'outline' }), 'ml-auto')}
              >
                Open the task
              </Link>
            ) : null}
          </div>
        ) : read.error ? (
          <ErrorNote reason={`The task couldn’t be read. ${read.error.message}`} onRetry={read.reload} />
        ) : (
          <p className="text-muted-foreground">
            {task_id ? 'Its task is no longer there.' : 'This charge belongs to no task.'}
          </p>
        )}
        {charges.error && !charges.data ? (
          <ErrorNote
            reason={`What it has cost couldn’t be read. ${charges.error.message}`}
            onRetry={charges.reload}
          />
        ) : null}
        {charges.loading && !charges.data ? (
          <Spinner label="Reading what it has cost…" />
        ) : charges.data?.length ? (
          <table className={TABLE}>
            <thead>
              <tr>
                <th scope="col">Charged</th>
                <th scope="col">State</th>
                <th scope="col" className="text-right">
                  Credits
                </th>
              </tr>
            </thead>
            <tbody>
              {charges.data.map((charge) => (
                <tr key={charge.id}>
                  <td>{dateOf(charge.created_at)}</td>
                  <td>
                    <SettlementBadge status={charge.status} />
                  </td>
                  <td className={NUMBER}>{amountOf(charge)}</td>
                </tr>
              ))}
            </tbody>
          </table>
        ) : (
          <p className="flex justify-between">
            {dateOf(row.created_at)} <span className={NUMBER}>{amountOf(row)}</span>
          </p>
        )}
      </div>
    </Modal>
  );
}

/**
 * Each entry is icon, label, classes, in the order in which TaskStatusBadge takes them apart. The
 * spin is set on the svg inside, so the label stands still.
 */
const TASK_STATUS = {
  completed: [CircleCheck, 'Completed', 'text-success'],
  failed: [CircleX, 'Failed', 'text-danger'],
  in_progress: [LoaderCircle, 'In Progress', 'text-link [&_svg]:animate-spin'],
  cancelled: [CircleX, 'Cancelled', 'text-muted-foreground'],
} as const;

function TaskStatusBadge({ status }: { status: string }) {
  // The own-property test matters because the status is free text: a plain lookup of a word like
  // "constructor" would find something inherited. A status not listed gets the clock, a muted tone
  // and its own text through titleCase.
  const [Icon, label, tone] = Object.hasOwn(TASK_STATUS, status)
    ? TASK_STATUS[status as keyof typeof TASK_STATUS]
    : ([Clock, titleCase(status), 'text-muted-foreground'] as const);
  return (
    <span className={cn('flex items-center gap-1.5 font-medium', tone)}>
      <Icon aria-hidden="true" className="size-4" />
      {label}
    </span>
  );
}

/**
 * This is the state of a single charge, apart from the state of the task it was made for.
 */
const SETTLEMENT: Readonly<Record<string, [label: string, tone: Tone]>> = {
  settled: ['Settled', 'success'],
  insufficient_credit: ['Insufficient', 'danger'],
  pending: ['Pending', 'warning'],
};

function SettlementBadge({ status }: { status: string }) {
  // A state not listed above is shown as it came, in a neutral tone, so a new one stays visible
  // instead of breaking the table.
  const [label, tone] = Object.hasOwn(SETTLEMENT, status)
    ? SETTLEMENT[status]!
    : [status, 'neutral' as const];
  return <StatusPill label={label} tone={tone} />;
}
