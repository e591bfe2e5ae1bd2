/*
 * Draws one task as a row in a RowFrame, either as something that waits for the owner or as work
 * in flight. For the first, the item's kind picks icon, colour and button text from a table; for
 * the second, the row looks for a session with the same task id and words the status from that.
 * Neither row holds state: the caller passes routing while the way to a task is being made, which
 * disables the button and shows a spinner in it.
 */
import {
  ArrowUpRight,
  CircleAlert,
  CircleDashed,
  ClipboardCheck,
  LoaderCircle,
  PackageCheck,
} from 'lucide-react';
import type { AttentionItem, ConsoleActiveTask } from '@/common/daemon/console';
import type { Session } from '@/src/components/command-deck/guidance.pure';
import { Button } from '@/src/components/kit';
import { RowFrame, type Variant } from './marks';

/**
 * Looked up by item.kind without a fallback, so a new kind needs an entry here before a row can
 * show it.
 */
const ATTENTION = {
  task_approval: { icon: ClipboardCheck, tone: 'text-warning', action: 'Review the plan' },
  task_failure: { icon: CircleAlert, tone: 'text-danger', action: 'Look into it' },
  task_review: { icon: PackageCheck, tone: 'text-success', action: 'Review the work' },
};

/** A task that can't go on, or can't be closed, without the owner. */
export function TaskAttentionRow({
  item,
  routing = false,
  onOpen,
  variant = 'notch',
}: {
  item: AttentionItem;
  /** The way to the task is being made. */
  routing?: boolean;
  /**
   * Runs for the text block and for the button below it; routing disables the button alone.
   */
  onOpen: () => void;
  variant?: Variant;
}) {
  const { icon: Icon, tone, action } = ATTENTION[item.kind];
  // A total of zero or none gives null, which the filter in the next step drops, so “0/0 steps” is
  // not shown.
  const steps = item.subtaskTotal ? `${item.subtaskDone}/${item.subtaskTotal} steps` : null;
  // At most two targets are named to keep the line short. Key K-7, 2 of 5 subtasks and targets
  // web, api, docs give “K-7 · 2/5 steps · web · api”.
  const facts = [item.key, steps, ...item.targets.slice(0, 2)].filter(Boolean).join(' · ');
  return (
    <RowFrame variant={variant} icon={<Icon aria-hidden="true" className={`size-4.5 ${tone}`} />}>
      <button type="button" onClick={onOpen} className="bm-focus block w-full rounded-sm text-left">
        <span className="block truncate font-medium">{item.title}</span>
        <span className="line-clamp-2 text-muted-foreground text-xs">{item.message}</span>
        {facts ? <span className="block truncate text-faint text-xs">{facts}</span> : null}
      </button>
      <Button size="xs" variant="outline" className="mt-2" disabled={routing} onClick={onOpen}>
        {routing ? <LoaderCircle className="animate-spin" /> : null} {action}
      </Button>
    </RowFrame>
  );
}

/** What a task in flight is doing: its status alone can't tell, only whether somebody is on it. */
export function activeTaskStatus(task: ConsoleActiveTask, live: boolean): string {
  if (live) return 'Working';
  return task.status === 'todo' ? 'Ready to start' : 'Stopped';
}

export function ActiveTaskRow({
  task,
  sessions = [],
  routing = false,
  onOpen,
  variant = 'notch',
}: {
  task: ConsoleActiveTask;
  sessions?: Session[];
  routing?: boolean;
  onOpen: () => void;
  variant?: Variant;
}) {
  // One matching session is enough. It turns icon and status to the link colour; with the default
  // empty list the task reads as not being worked on.
  const live = sessions.some(({ taskId }) => taskId === task.taskId);
  const steps = task.subtaskTotal > 0 ? `${task.subtaskDone}/${task.subtaskTotal} steps` : null;
  return (
    <RowFrame
      variant={variant}
      icon={
        <CircleDashed aria-hidden="true" className={live ? 'size-4.5 text-link' : 'size-4.5 text-faint'} />
      }
      trailing={
        <Button
          size="icon-xs"
          variant="ghost"
          aria-label={`Open ${task.title} in its channel`}
          title="Open task in its channel"
          disabled={routing}
          onClick={onOpen}
        >
          {routing ? <LoaderCircle className="animate-spin" /> : <ArrowUpRight />}
        </Button>
      }
    >
      <p className="truncate font-medium">{task.title}</p>
      <p className={live ? 'text-link text-xs' : 'text-muted-foreground text-xs'}>
        {[activeTaskStatus(task, live), steps, task.key].filter(Boolean).join(' · ')}
      </p>
    </RowFrame>
  );
}
