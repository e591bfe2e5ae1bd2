'use client';

import { ArrowRight, ListChecks } from 'lucide-react';
import Link from 'next/link';
import { isParked, isUndecided } from '@/common/tasks/task-vocabulary.pure';
import { isBeingPlanned } from '@/common/tasks/task-work';
import { channelTaskHref } from '@/src/components/common/page-links.pure';
import { Button, ErrorNote, InlineStatus, Skeleton } from '@/src/components/kit';
import { presentTask } from '@/src/components/tasks/task-presentation.pure';
import { STATE_DOT } from '@/src/components/tasks/task-state-dot';
import { type PlanDecision, usePlanDecision } from '@/src/components/tasks/use-plan-decision';
import { useTaskDetail } from '@/src/components/tasks/use-task-records';

/** A task that came out of a message: where it stands, and the decision it waits for. */
export function ChannelTaskCard({
  projectId,
  channelId,
  taskId,
}: {
  projectId: string;
  channelId: string;
  taskId: string;
}) {
  // The card reads its task by itself, from the id alone, so each card loads, fails and retries
  // apart from the others.
  const { data: task, error: unread, isGone, reload } = useTaskDetail(taskId);
  const { deciding, error, decide } = usePlanDecision(projectId);
  // Checked ahead of the missing task, because a deleted task would otherwise look like one that
  // is loading or unreadable.
  if (isGone) return <p className="text-faint text-sm">This task was deleted.</p>;
  // A read error counts here just as long as there is no task to show; with neither, a skeleton
  // holds the place.
  if (!task) {
    return unread ? (
      <ErrorNote reason="This task can’t be read right now." onRetry={reload} />
    ) : (
      <Skeleton className="h-20 max-w-[40rem]" />
    );
  }

  // The plan is still being written. The buttons may already be there, but stay disabled until it
  // is done.
  const filing = isBeingPlanned(task.work);
  // An undecided task without subtasks has no plan to approve, so it gets no buttons on that
  // ground.
  const proposes = isUndecided(task) && task.subtasks.length > 0;
  // A parked task can still be approved, so the footer shows for it too. "Not now" goes with a
  // proposal, so a task that is merely parked gets "Approve" alone.
  const parked = isParked(task);
  const { state, statusText, completedSteps, totalSteps } = presentTask(task);
  // Either decision under way disables both buttons, so that a second one cannot be clicked before
  // the first is through.
  const busy = deciding !== null || filing;
  // The task is read again after the decision has been made, not alongside it, or the card could
  // get the state from before. `busy` is released by the hook and the new task, not here.
  const settle = async (decision: PlanDecision) => {
    await decide(taskId, decision);
    reload();
  };
  const href = channelTaskHref(projectId, channelId, taskId, task.title);
  return (
    <section aria-label={task.title} className="max-w-[40rem] rounded-lg border bg-surface shadow-sm">
      <Link href={href} className="bm-focus group block rounded-lg px-4 py-3">
        <p className="flex items-center gap-2">
          <ListChecks aria-hidden="true" className="size-4 shrink-0 text-link" />
          <span className="min-w-0 truncate font-medium text-base">{task.title}</span>
          <span className="shrink-0 text-faint text-xs">{task.key}</span>
          <ArrowRight
            aria-hidden="true"
            className="ml-auto size-4 shrink-0 text-faint transition-transform group-hover:translate-x-0.5"
          />
        </p>
        <InlineStatus
          className="mt-1.5 text-xs"
          status={STATE_DOT[state]}
          label={statusText}
          detail={totalSteps > 0 ? `${completedSteps}/${totalSteps} steps` : undefined}
        />
      </Link>
      {proposes || parked ? (
        <footer className="flex items-center gap-2 border-t px-4 py-2.5">
          <Button size="sm" disabled={busy} onClick={() => settle('approved')}>
            {deciding === 'approved' ? 'Starting…' : 'Approve'}
          </Button>
          {proposes ? (
            <Button size="sm" variant="ghost" disabled={busy} onClick={() => settle('declined')}>
              Not now
            </Button>
          ) : null}
          <span className="text-faint text-xs">{noteOf(filing, parked)}</span>
        </footer>
      ) : null}
      {error ? <ErrorNote className="mx-4 mb-3" reason={error} /> : null}
    </section>
  );
}

/**
 * The order matters: a plan still being written comes first, because then the buttons are disabled
 * and the note says why, also for a parked task. With `filing` false, `parked` chooses between the
 * other two.
 */
function noteOf(filing: boolean, parked: boolean): string {
  if (filing) return 'The manager is still writing the plan.';
  return parked ? 'Parked — you said not now.' : 'Nothing starts until you say so.';
}
