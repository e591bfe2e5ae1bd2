'use client';

import { ArrowLeft } from 'lucide-react';
import { useState } from 'react';
import type { ProjectTask } from '@/common/records/project-task';
import { roleLabel } from '@/common/tasks/roles.pure';
import { taskStatusWord } from '@/common/tasks/task-vocabulary.pure';
import { wordsOnly } from '@/common/text/words-only.pure';
import {
  BUCKET_LABEL,
  countTasks,
  shownTasks,
  standing,
  TASK_BUCKETS,
  type TaskBucket,
} from '@/src/components/command-deck/deck-tasks.pure';
import { TaskDeliverables } from '@/src/components/command-deck/task-deliverables';
import { SectionLabel } from '@/src/components/console/rows/marks';
import { InlineMarkdown } from '@/src/components/conversation/cards/card-kit';
import { RunnerLine, stepRunsOn } from '@/src/components/conversation/thread/runner-line';
import {
  Button,
  EmptyState,
  ErrorNote,
  IconButton,
  SearchField,
  SegmentedChoice,
  Spinner,
  StatusPill,
  useScrolledTo,
} from '@/src/components/kit';
import { countWithEarlier } from '@/src/components/tasks/earlier-tasks';
import { useSharedTaskDetail } from '@/src/components/tasks/task-detail-store';
import { useBoardTasks } from '@/src/components/tasks/use-task-records';
import { ViewHeading } from './view-heading';

/**
 * Asks for just three fields, so both the task from the board and the more detailed record read
 * later can be handed over.
 */
type OpenTask = (task: Pick<ProjectTask, 'id' | 'channelId' | 'title'>) => void;

/** The project's board as a list, and one task of it closely. */
export function DeckTasksView({
  projectId,
  onOpenInApp,
}: {
  projectId: string | null;
  onOpenInApp: OpenTask;
}) {
  // Filter, search and the chosen task live in this component, not in the list markup. Going back
  // from a task therefore finds the list filtered as it was left.
  const [filter, setFilter] = useState<TaskBucket | 'all'>('all');
  const [search, setSearch] = useState('');
  // Holds the task as it was when pressed, not its id. Later reads of the board do not replace it;
  // the detail view reads newer data for itself.
  const [chosen, setChosen] = useState<ProjectTask | null>(null);
  // REFRESH_MS is declared further down the module. That works because it is read when the
  // component renders, after the whole module has been evaluated.
  const { tasks, isRead, error, reload, earlier, readEarlier } = useBoardTasks(projectId, REFRESH_MS);
  // True only until the first read has succeeded or failed. Later refreshes keep the list on
  // screen instead of bringing the spinner back.
  const loading = !isRead && !error;
  const shown = shownTasks(tasks, filter, search);
  // Gives the rows to draw for now and an element to place after them while more are to come. The
  // empty text and the list's presence are still decided by the full "shown" list. This hook has
  // to stay above the returns below, since React needs the same hooks in the same order on every
  // render.
  const [rows, end] = useScrolledTo(shown);
  // An open task takes the place of the whole list. Clearing it is all that the way back needs.
  if (chosen) {
    return <DeckTaskDetail task={chosen} onBack={() => setChosen(null)} onOpenInApp={onOpenInApp} />;
  }
  if (!projectId) {
    return <EmptyState title="No tasks yet">Open a project in Brimlet to see its tasks.</EmptyState>;
  }

  // Earlier tasks, those not loaded yet, matter only under "all" and "done". The same test decides
  // whether the tab counts mention them and whether "Load more tasks" is offered, so the two stay
  // in agreement. The button also waits until the loaded rows have all been drawn.
  const isPast = (bucket: TaskBucket | 'all') => bucket === 'all' || bucket === 'done';
  // Builds one option of the filter. The count covers all loaded tasks of the bucket, regardless
  // of the search text. For a bucket that is not past, the number of earlier tasks is passed as 0.
  // A bucket with a count of 0 shows its bare name, even when earlier tasks exist.
  const counted = (name: string, bucket: TaskBucket | 'all') => {
    const count = countTasks(tasks, bucket);
    const label = `${name} ${countWithEarlier(count, isPast(bucket) ? earlier : 0)}`;
    return { value: bucket, label: count > 0 ? label : name };
  };
  // A search explains an empty list before the filter does. Text of spaces alone counts as no
  // search here, so with the filter on "all" it gives the "No tasks yet" line. The text appears
  // only when nothing is loading and the last read did not fail.
  const empty = search.trim()
    ? 'No tasks match your search.'
    : filter === 'all'
      ? 'No tasks yet. Ask the team for what comes next.'
      : `Nothing ${BUCKET_LABEL[filter].toLowerCase()}.`;
  return (
    <div className="space-y-3">
      <ViewHeading title="Tasks & artifacts" detail="Plans, progress and files." />
      <SegmentedChoice
        label="Which tasks"
        value={filter}
        onChange={setFilter}
        options={[counted('All', 'all'), ...TASK_BUCKETS.map((id) => counted(BUCKET_LABEL[id], id))]}
      />
      <SearchField label="Find a task" placeholder="Find a task…" value={search} onChange={setSearch} />
      {error ? <ErrorNote reason="Couldn’t refresh tasks." onRetry={reload} /> : null}
      {loading ? <Spinner label="Reading the board…" /> : null}
      {!loading && !error && shown.length === 0 ? (
        <p role="status" className="text-muted-foreground">
          {empty}
        </p>
      ) : null}
      {shown.length > 0 ? (
        <ul className="divide-y rounded-lg border">
          {rows.map((task) => (
            <li key={task.id}>
              <button
                type="button"
                onClick={() => setChosen(task)}
                className="bm-focus block w-full rounded-md px-3 py-2.5 text-left hover:bg-accent"
              >
                <span className="flex items-baseline gap-2">
                  <span className="min-w-0 flex-1 truncate font-medium">{task.title}</span>
                  <span className="shrink-0 text-faint text-xs">{task.key}</span>
                </span>
                {task.summary ? (
                  <span className="line-clamp-2 text-muted-foreground text-xs">
                    {wordsOnly(task.summary)}
                  </span>
                ) : null}
                <span className="block text-faint text-xs">{standing(task)}</span>
              </button>
            </li>
          ))}
        </ul>
      ) : null}
      {end}
      {end || earlier === 0 || !isPast(filter) ? null : (
        <Button size="sm" variant="outline" onClick={readEarlier}>
          Load more tasks
        </Button>
      )}
    </div>
  );
}

/** Others of the organization change tasks too, on their computers. */
const REFRESH_MS = 10_000;

/**
 * Shows one task with its plan and files. It starts from the record the list already had, so
 * title, summary and status are there at once, and switches to the fuller record when that
 * arrives. The plan needs the fuller record, because the steps come from it; the files are read
 * separately by task id.
 */
function DeckTaskDetail({
  task,
  onBack,
  onOpenInApp,
}: {
  task: ProjectTask;
  onBack: () => void;
  onOpenInApp: OpenTask;
}) {
  const { data, error, reload } = useSharedTaskDetail(task.id);
  // The fallback is for the whole record, not field by field. Once the detail is there, an empty
  // summary in it hides the paragraph, even if the list's copy had one.
  const { title, summary } = data ?? task;
  // Used by both the header button and the files below, so each opens the task with the newest
  // title and channel known here.
  const open = () => onOpenInApp(data ?? task);
  return (
    <div className="space-y-4">
      <header className="flex items-center gap-2">
        <IconButton size="sm" className="-ml-1.5" label="Back to the task list" onClick={onBack}>
          <ArrowLeft />
        </IconButton>
        <h2 className="min-w-0 flex-1 truncate font-semibold text-lg">{title}</h2>
        <StatusPill label={standing(data ?? task)} />
        <Button size="sm" variant="outline" onClick={open}>
          Open ↗
        </Button>
      </header>
      {summary ? (
        <p className="text-muted-foreground">
          <InlineMarkdown text={summary} />
        </p>
      ) : null}
      {error && !data ? <ErrorNote reason="Couldn’t load the plan." onRetry={reload} /> : null}
      {data?.subtasks.length ? (
        <section aria-label="The plan" className="space-y-1.5">
          <SectionLabel variant="deck">The plan</SectionLabel>
          <ol className="divide-y rounded-lg border">
            {data.subtasks.map((step, index) => (
              <li key={step.id} className="flex items-start gap-3 px-3 py-2">
                <span className="w-4 shrink-0 text-right text-faint tabular-nums">{index + 1}</span>
                <span className="min-w-0 flex-1">
                  <span className="block">{step.title}</span>
                  <span className="flex min-w-0 items-center gap-1.5 text-muted-foreground text-xs">
                    <span className="shrink-0 empty:hidden">{step.role && roleLabel(step.role)}</span>
                    <RunnerLine {...stepRunsOn(step)} />
                  </span>
                </span>
                {step.status === 'todo' ? null : <StatusPill label={taskStatusWord(step)} />}
              </li>
            ))}
          </ol>
        </section>
      ) : null}
      <section aria-label="What came with it" className="space-y-1.5">
        <SectionLabel variant="deck">What came with it</SectionLabel>
        <TaskDeliverables taskId={task.id} reading="Reading the files…" onOpenInApp={open} />
      </section>
    </div>
  );
}
