'use client';

import { Check, StickyNote } from 'lucide-react';
import Link from 'next/link';
import { useMemo, useState } from 'react';
import { ProjectTask } from '@/common/records/project-task';
import { listOf } from '@/common/records/schema';
import { isFinished } from '@/common/tasks/task-status.pure';
import { agentLine, categoryMeta } from '@/common/tasks/task-vocabulary.pure';
import { timeAgo } from '@/common/text/relative-time.pure';
import { taskHref } from '@/src/components/common/page-links.pure';
import { InlineMarkdown } from '@/src/components/conversation/cards/card-kit';
import { cn, ErrorNote, FoldMark, IconRenderer, Spinner } from '@/src/components/kit';
import { EarlierTasks } from '@/src/components/tasks/earlier-tasks';
import { useBoardTasks } from '@/src/components/tasks/use-task-records';
import { dataOf } from '@/src/quarn-client/ask-daemon';
import { useSharedRead } from '@/src/quarn-client/shared-read';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { notesOnApp, tasksOnApp } from './app-notes.pure';

/** What the agents wrote down about an app as they finished their parts of the work on it. */
export function AppTaskNotes({ projectId, appId }: { projectId: string; appId: string }) {
  // Notes that are there are shown before loading or an error is looked at, so a refresh or a
  // failed one doesn't take them away.
  const { notes, loading, error, reload, earlier, readEarlier } = useAppNotes(projectId, appId);
  // Only a count of exactly 0 hides the button for earlier tasks. It also changes the empty text
  // from "yet" to "lately", since older notes may still turn up.
  const before = earlier === 0 ? null : <EarlierTasks onClick={readEarlier} />;
  if (notes.length > 0) {
    return (
      <div className="max-w-[46rem]">
        <ul className="divide-y">
          {notes.map(({ row, parent }) => (
            <AppTaskNoteRow key={row.id} row={row} parent={parent} />
          ))}
        </ul>
        {before}
      </div>
    );
  }
  if (loading) return <Spinner label="Reading the team’s notes…" />;
  if (error) return <ErrorNote reason={error.message} onRetry={reload} />;
  return (
    <div className="max-w-[46rem]">
      <p className="text-muted-foreground">
        {before
          ? 'Nothing written down for this app lately.'
          : 'Nothing written down for this app yet — notes appear here once a subtask that touches it finishes.'}
      </p>
      {before}
    </div>
  );
}

function useAppNotes(projectId: string, appId: string) {
  const call = useQuarnAction();
  const board = useBoardTasks(projectId);
  // At most twelve tasks about the app, the last touched first. This also bounds the requests
  // below, as each task needs one for its steps.
  const tasks = useMemo(() => tasksOnApp(board.tasks, appId), [board.tasks, appId]);
  // A fingerprint of the tasks and when each was last touched. It is part of the key of the read,
  // so a task that changes, joins or leaves leads to a new one.
  const state = tasks.map(({ id, updatedAt }) => `${id} ${updatedAt}`).join();
  // Without tasks the key is null, as there is nothing to ask for.
  const plans = useSharedRead<{ task: ProjectTask; steps: ProjectTask[] }[]>(
    state ? `notes ${appId} ${state}` : null,
    async () => {
      // The steps of a task are the records that have it as parent. The task is kept beside them
      // because a step without a target takes its task's, and the row links to it.
      const read = async (task: ProjectTask) => {
        const query = { project: projectId, parent: task.id };
        return {
          task,
          steps: await dataOf(call({ reads: listOf(ProjectTask), path: '/project-tasks', query })),
        };
      };
      // Runs the reads side by side and waits for all of them, where Promise.all would give up at
      // the first failure.
      const plans = await Promise.allSettled(tasks.map(read));
      // Notes of other tasks show without those that can't be read; without any, that is why.
      const found = plans.flatMap((plan) => (plan.status === 'fulfilled' ? plan.value : []));
      const failed = plans.find((plan) => plan.status === 'rejected');
      // If one of three reads fails, the notes of the other two show and the failure is passed
      // over. If all three fail, the reason of the first in the list becomes the error.
      if (failed && found.length === 0) throw failed.reason;
      return found;
    },
    { about: { kind: 'tasks', of: { projectId } } },
  );
  // Picks the steps about this app from all those read, since a task may concern several apps.
  // While there is no data the list is empty.
  const notes = useMemo(() => notesOnApp(plans.data ?? [], appId), [plans.data, appId]);
  // Both are needed: the board may bring other tasks, but if none has changed the key stays the
  // same and the plans have to be asked for again.
  const reload = () => {
    board.reload();
    plans.reload();
  };
  // The board is spread first, so that the joined loading, error and reload replace its own. What
  // remains of it, such as earlier and readEarlier, passes through.
  return {
    ...board,
    notes,
    loading: board.loading || plans.loading,
    error: board.error ?? plans.error,
    reload,
  };
}

/**
 * One note, folded at first. Each row keeps its own open state, so several can be open at once.
 */
function AppTaskNoteRow({ row, parent }: { row: ProjectTask; parent: ProjectTask }) {
  const [open, setOpen] = useState(false);
  const delivered = isFinished(row.status);
  // The result goes before the summary, and an empty result counts as none. With neither, the
  // opened row shows only the task it belongs to.
  const text = row.resultSummary || row.summary;
  const who = agentLine(row);
  const category = categoryMeta(row.category);
  // Who it is begins with the role.
  const stand = delivered ? 'Delivered' : !row.role && 'In progress';
  // Parts that don't apply are false or empty and are filtered out before joining. A finished step
  // shows "Delivered", who did it and how long ago, by the first time present among ended,
  // accepted and updated. An unfinished one with a role shows only who.
  const facts = [stand, who, delivered && timeAgo(row.endedAt ?? row.acceptedAt ?? row.updatedAt)];
  const Mark = delivered ? Check : StickyNote;
  return (
    <li className="py-1">
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="bm-focus flex w-full items-center gap-2.5 rounded-md px-1.5 py-1.5 text-left hover:bg-accent"
      >
        <Mark
          aria-hidden="true"
          className={cn('size-4 shrink-0', delivered ? 'text-success' : 'text-faint')}
        />
        <span className="min-w-0 flex-1">
          <span className="flex items-center gap-1.5">
            {category ? (
              <span title={category.label} className="shrink-0 text-faint">
                <IconRenderer icon={category.icon} className="size-3.5" />
              </span>
            ) : null}
            <span className="truncate">{row.title}</span>
          </span>
          {who || delivered ? (
            <span className="block truncate text-faint text-xs">{facts.filter(Boolean).join(' · ')}</span>
          ) : null}
        </span>
        <FoldMark open={open} className="size-4 shrink-0 text-faint" />
      </button>
      {open ? (
        <div className="space-y-1.5 pt-1 pr-1.5 pb-2 pl-8 text-muted-foreground">
          {text ? (
            <p className="break-words">
              <InlineMarkdown text={text} />
            </p>
          ) : null}
          <p className="text-xs">
            Part of{' '}
            <Link
              href={taskHref(parent, parent.projectId ?? '')}
              className="bm-focus rounded-sm text-link hover:underline"
            >
              {parent.key ? `${parent.key} — ${parent.title}` : parent.title}
            </Link>
          </p>
        </div>
      ) : null}
    </li>
  );
}
