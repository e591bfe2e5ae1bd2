/*
 * Draws lists of standing work: a frame with loading, error and empty states, cards that fold
 * open, and the past turns of a piece of work. Callers bring the items and hold which card is
 * open; only the tasks behind the turns are read here, through one shared hook. A turn's mark and
 * its link ask for the same task address. The mark joins the turn's own `ok` with the task's
 * status, since a turn that began well can still end in a failed task.
 */
import { CircleCheck, CircleDashed, CircleSlash, CircleX, Plus } from 'lucide-react';
import Link from 'next/link';
import type { ReactNode } from 'react';
import { taskTitle } from '@/common/tasks/ai-agent-task';
import { getAiAgentTaskById } from '@/src/actions/ai-agent-tasks';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { aiTaskHref } from '@/src/components/common/page-links.pure';
import {
  Button,
  Card,
  cn,
  EmptyState,
  ErrorNote,
  FoldArrow,
  IconButton,
  Skeleton,
} from '@/src/components/kit';

export interface WorkListProps {
  projectId: string;
  /** The switch between the lists. */
  children: ReactNode;
}

/** A list of standing work with what it says while it is read, empty or unreadable. */
export function WorkList({
  switcher,
  items,
  error,
  onRetry,
  create,
  onCreate,
  empty,
}: {
  switcher: ReactNode;
  /**
   * Undefined means not read yet: a skeleton stands in, or only the error note if reading failed.
   * An empty array shows the empty state. When an error comes with items, the note and the list
   * are both shown.
   */
  items: readonly ReactNode[] | undefined;
  error: string | null;
  onRetry: () => void;
  create: string;
  onCreate: () => void;
  empty: { icon: ReactNode; title: string; text: string };
}) {
  // Appears in one place at a time: beside the switcher when there are items, otherwise inside the
  // empty state.
  const button = (
    <Button size="sm" onClick={onCreate}>
      <Plus aria-hidden="true" />
      {create}
    </Button>
  );
  return (
    <>
      <div className="flex items-center justify-between gap-4">
        {switcher}
        {items?.length ? button : null}
      </div>
      {error ? <ErrorNote reason={error} onRetry={onRetry} /> : null}
      {items === undefined ? (
        error ? null : (
          <Skeleton className="h-20" />
        )
      ) : items.length === 0 ? (
        <EmptyState icon={empty.icon} title={empty.title} action={button}>
          {empty.text}
        </EmptyState>
      ) : (
        <ul className="space-y-2">{items}</ul>
      )}
    </>
  );
}

/** One piece of standing work; its chevron opens what else is known of it. */
export function WorkCard({
  name,
  mark,
  facts,
  actions,
  open,
  onOpen,
  summary,
  children,
}: {
  name: string;
  mark: ReactNode;
  facts: readonly string[];
  actions: ReactNode;
  /**
   * The card keeps no state of its own; `onOpen` only reports the click, and the caller has to
   * flip this. The children are not mounted while it is false.
   */
  open: boolean;
  onOpen: () => void;
  summary?: ReactNode;
  children: ReactNode;
}) {
  return (
    <li aria-label={name}>
      <Card>
        <div className="flex items-start gap-3 px-4 py-3">
          <div className="min-w-0 flex-1 space-y-1">
            <div className="flex min-h-6 items-center gap-2">{mark}</div>
            {summary}
            <p className="text-faint text-xs">{facts.join(' · ')}</p>
          </div>
          <div className="flex shrink-0 items-center gap-0.5">
            {actions}
            <IconButton
              size="xs"
              aria-expanded={open}
              label={`Details of ${name}`}
              title="Details"
              onClick={onOpen}
            >
              <FoldArrow open={open} />
            </IconButton>
          </div>
        </div>
        {open ? <div className="space-y-4 border-t px-4 py-3">{children}</div> : null}
      </Card>
    </li>
  );
}

export function Detail({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="space-y-1">
      <h3 className="font-medium text-muted-foreground text-xs">{title}</h3>
      {children}
    </section>
  );
}

export const RunText = ({ children }: { children: string }) => (
  <pre className="whitespace-pre-wrap break-words font-mono text-xs">{children}</pre>
);

export const CardAction = ({
  title,
  icon,
  disabled,
  onClick,
}: {
  title: string;
  icon: ReactNode;
  disabled?: boolean;
  onClick: () => void;
}) => (
  <IconButton size="xs" label={title} disabled={disabled} onClick={onClick}>
    {icon}
  </IconButton>
);

/**
 * Without a task the address is null. The `!` in the reader relies on a null address not being
 * read.
 */
const useTask = (taskId: string | null) =>
  useCloudRead(taskId && `ai-agent-tasks/${taskId}`, () => getAiAgentTaskById(taskId!), {
    about: { kind: 'ai-tasks', of: { taskId: taskId ?? '' } },
  });

/** Leads to a task by its title, while there is one. */
export function TaskLink({ taskId }: { taskId: string }) {
  const { data: task, error } = useTask(taskId);
  // Only a 404 counts as deleted. After another error, or while the task is being read, the link
  // stays and says "See its task", since the id is enough to lead there.
  if (error?.status === 404) return <p className="text-faint text-sm">Its task was deleted.</p>;
  return (
    <Link
      href={aiTaskHref(taskId)}
      className="bm-focus block w-fit max-w-full truncate rounded-sm text-link text-sm hover:underline"
    >
      {task ? taskTitle(task) : 'See its task'}
    </Link>
  );
}

/**
 * `PastTurns` cuts from the front, so turns have to arrive newest first: of 25, the first 20 are
 * shown.
 */
const SHOWN = 20;

export interface PastTurn {
  id: string;
  time: string;
  /** It began; what became of it stands in its task. */
  ok: boolean;
  taskId: string | null;
  note: string | null;
}

/**
 * The keys of the first three are task statuses; `live` is the fallback for the others.
 */
const MARKS = {
  completed: { Mark: CircleCheck, label: 'Done', color: 'text-success' },
  failed: { Mark: CircleX, label: 'Failed', color: 'text-danger' },
  cancelled: { Mark: CircleSlash, label: 'Stopped', color: 'text-faint' },
  live: { Mark: CircleDashed, label: 'Under way', color: 'text-link' },
};
type Ended = Exclude<keyof typeof MARKS, 'live'>;

/** How a turn ended. One that began may have failed, too. */
function useOutcome({ ok, taskId }: Pick<PastTurn, 'ok' | 'taskId'>): string {
  // No task, a task still being read and one that couldn't be read all count as completed, so a
  // turn that began shows "Done" until its task says otherwise.
  const status = useTask(taskId).data?.status ?? 'completed';
  // A turn that never began is failed whatever its task says. The hook above still runs first, as
  // hooks must run on each render.
  return ok ? status : 'failed';
}

/** Whether the latest turn of a piece of work failed. */
export const useHasFailed = (last: { status: string; taskId?: string | null } | undefined): boolean =>
  useOutcome({ ok: last?.status !== 'failed', taskId: last?.taskId ?? null }) === 'failed';

function TurnMark(turn: Pick<PastTurn, 'ok' | 'taskId'>) {
  // The cast only satisfies the index type. A status without an entry, such as "running", finds
  // nothing and falls back to "Under way".
  const { Mark, label, color } = MARKS[useOutcome(turn) as Ended] ?? MARKS.live;
  return <Mark aria-label={label} className={cn('mt-0.5 size-3.5 shrink-0', color)} />;
}

/** The latest times that it was this work's turn. */
export function PastTurns({ turns }: { turns: readonly PastTurn[] }) {
  return (
    <ul className="space-y-1 text-sm">
      {turns.slice(0, SHOWN).map(({ id, time, ok, taskId, note }) => (
        <li key={id} className="flex gap-2">
          <TurnMark ok={ok} taskId={taskId} />
          <span className="shrink-0 tabular-nums">{new Date(time).toLocaleString()}</span>
          {taskId ? <TaskLink taskId={taskId} /> : null}
          {note ? <span className="wrap-anywhere min-w-0 text-muted-foreground">{note}</span> : null}
        </li>
      ))}
    </ul>
  );
}
