'use client';

import Link from 'next/link';
import { useCallback, useEffect, useState } from 'react';
import type { ProjectTask } from '@/common/records/project-task';
import { statusLabel } from '@/common/tasks/task-vocabulary.pure';
import { plural } from '@/common/text/title-case.pure';
import { taskHref } from '@/src/components/common/page-links.pure';
import { dedupeArtifacts } from '@/src/components/files/deliverables.pure';
import { Button, ErrorNote, FoldMark, Skeleton } from '@/src/components/kit';
import { useBoardTasks, useTaskArtifacts } from '@/src/components/tasks/use-task-records';
import { useEnsureProjectFolder } from '@/src/quarn-client/use-project-folder';
import { DeliverablesOfTask } from './deliverables';

/**
 * Lists the tasks whose status counts as handed over, a few at a time, each with what it produced.
 * Every DeliverablesCard reads the artifacts of its own task and reports through onRead whether
 * there were none. HandedOver keeps these answers by task id and gathers the bare tasks under
 * Finished once all visible ones have answered. The cards have to be rendered for the answers to
 * come, so a bare one stays mounted and draws nothing.
 */
const PAGE = 5;
/**
 * Tasks in any other status are left out of the list and of its counts.
 */
const HANDED_OVER = ['checking', 'ready', 'accepted'];

/** What the team handed to the owner, by the task it was made for: the latest first. */
export function HandedOver({ projectId }: { projectId: string }) {
  const { tasks, loading, error, reload, earlier, readEarlier } = useBoardTasks(projectId);
  const { path: cwd } = useEnsureProjectFolder(projectId);
  const [shown, setShown] = useState(PAGE);
  /** Which tasks handed nothing over, as far as they are read. */
  const [isBare, setBare] = useState<Readonly<Record<string, boolean>>>({});
  // The same answer gives back the same object, so React has nothing to render anew. The callback
  // must keep its identity, since the effect in each card depends on it and would otherwise run
  // after every render here.
  const onRead = useCallback(
    (id: string, bare: boolean) =>
      setBare((known) => (known[id] === bare ? known : { ...known, [id]: bare })),
    [],
  );

  // The filter makes a new array, so sorting it in place doesn't touch the tasks of the hook. A
  // task without updatedAt compares as an empty string and comes last.
  const all = tasks
    .filter(({ status }) => HANDED_OVER.includes(status))
    .sort((a, b) => (b.updatedAt ?? '').localeCompare(a.updatedAt ?? ''));
  const visible = all.slice(0, shown);
  // Counts what is loaded but hidden and what is still to be read; an unknown number of earlier
  // tasks is taken for one page. With 7 loaded, 5 visible and none earlier, 2 are left; with the
  // number unknown it is 7, and the button says "Show 5 more of 7".
  const left = all.length - visible.length + (earlier ?? PAGE);
  const showMore = () => {
    setShown(shown + PAGE);
    // Earlier tasks are read only when the loaded ones can't fill the new length. From 5 shown,
    // the next step needs 10: with 7 loaded it reads on, with 12 it doesn't.
    if (earlier !== 0 && shown + PAGE > all.length) readEarlier();
  };
  // No entry means that the card hasn't answered yet, whereas false means that something was
  // handed over.
  const reading = loading || visible.some(({ id }) => isBare[id] === undefined);
  const bare = visible.filter(({ id }) => isBare[id]);
  // Holds as well when no task is visible, as 0 equals 0; the message below is meant for that case
  // alone.
  const isEmpty = !error && !reading && bare.length === visible.length;
  return (
    <div className="space-y-2.5">
      {error ? <ErrorNote reason={error.message} onRetry={reload} /> : null}
      {visible.map((task) => (
        <DeliverablesCard key={task.id} task={task} projectId={projectId} cwd={cwd} onRead={onRead} />
      ))}
      {reading && !error ? <Skeleton className="h-12" /> : null}
      {bare.length > 0 && !reading ? (
        <Finished tasks={bare} projectId={projectId} beside={bare.length < visible.length} />
      ) : null}
      {isEmpty && visible.length === 0 ? (
        <div>
          <p className="font-medium">Nothing handed over yet.</p>
          <p className="max-w-xl text-muted-foreground">
            A step hands something up here when it is one of the things you asked for. Everything else it
            produced stays on the step that made it.
          </p>
        </div>
      ) : null}
      {left > 0 ? (
        <Button variant="outline" size="sm" className="w-full" onClick={showMore}>
          Show {Math.min(left, PAGE)} more{left > PAGE ? ` of ${left}` : ''}
        </Button>
      ) : null}
    </div>
  );
}

/** Done, and counted as such, though no file or page came of it: their owner looks for them here. */
function Finished({
  tasks,
  projectId,
  beside,
}: {
  tasks: readonly ProjectTask[];
  projectId: string;
  /** Others did hand something over. */
  beside: boolean;
}) {
  return (
    <>
      <p className="max-w-xl text-muted-foreground">
        {plural(tasks.length, beside ? 'other task' : 'task')} handed over no files or pages. What was done is
        told in the task.
      </p>
      <ul className="divide-y overflow-hidden rounded-lg border bg-raised">
        {tasks.map((task) => (
          <li key={task.id}>
            <Link
              href={taskHref(task, projectId)}
              className="bm-focus -outline-offset-2 flex items-center gap-3 px-3 py-3"
            >
              <span className="min-w-0 flex-1 truncate font-medium">{task.title}</span>
              <span className="shrink-0 text-muted-foreground text-xs">{statusLabel(task.status)}</span>
            </Link>
          </li>
        ))}
      </ul>
    </>
  );
}

function DeliverablesCard({
  task,
  projectId,
  cwd,
  onRead,
}: {
  task: ProjectTask;
  projectId: string;
  cwd: string | null;
  onRead: (taskId: string, isBare: boolean) => void;
}) {
  const { artifacts, loading, error, reload } = useTaskArtifacts(task.id);
  const [open, setOpen] = useState(false);
  // Only artifacts with a promoted_at were handed over. The others are dropped before duplicates
  // are merged, so they can't take the place of one that counts.
  const handed = dedupeArtifacts(artifacts.filter(({ promoted_at }) => promoted_at));
  // What can't be read may be something.
  const isBare = handed.length === 0 && !error;
  // Waits for the end of loading, because an empty list says nothing before that. It reports again
  // when the answer changes: a read that failed counts as not bare, and a retry that finds nothing
  // turns it to true.
  useEffect(() => {
    if (!loading) onRead(task.id, isBare);
  }, [task.id, loading, isBare, onRead]);
  // Also draws nothing while the first read runs with an empty list; HandedOver shows the skeleton
  // meanwhile.
  if (isBare) return null;
  // An empty list gets this far only after an error. If there are artifacts despite an error, they
  // are shown.
  if (handed.length === 0) {
    return <ErrorNote reason={`What “${task.title}” handed over couldn’t be read.`} onRetry={reload} />;
  }
  return (
    <section aria-label={task.title} className="rounded-lg border bg-raised">
      <header className="flex items-center gap-3 pr-3">
        <button
          type="button"
          aria-expanded={open}
          onClick={() => setOpen(!open)}
          className="bm-focus flex min-w-0 flex-1 items-center gap-2 rounded-lg px-3 py-3 text-left"
        >
          <FoldMark open={open} className="size-4 shrink-0 text-faint" />
          <span className="truncate font-medium">{task.title}</span>
          <span className="shrink-0 text-faint text-xs">{plural(handed.length, 'item')}</span>
        </button>
        <span className="shrink-0 text-muted-foreground text-xs">{statusLabel(task.status)}</span>
        <Button asChild size="xs" variant="outline">
          <Link href={taskHref(task, projectId)}>Open</Link>
        </Button>
      </header>
      {open ? <DeliverablesOfTask projectId={projectId} artifacts={handed} cwd={cwd} /> : null}
    </section>
  );
}
