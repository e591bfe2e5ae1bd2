'use client';

import { ListChecks } from 'lucide-react';
import Link from 'next/link';
import { useRouter } from 'next/navigation';
import type { ProjectTask } from '@/common/records/project-task';
import { subtaskProgress } from '@/common/tasks/task-vocabulary.pure';
import { AiTaskComposer } from '@/src/components/ai-tasks/ai-task-composer';
import { ContinueList } from '@/src/components/ai-tasks/continue-list';
import { Ago } from '@/src/components/common/ago';
import { aiTaskHref, projectHref, taskHref } from '@/src/components/common/page-links.pure';
import { useRecentWork } from '@/src/components/common/recent-work';
import { ProjectSection } from '@/src/components/common/section';
import {
  EmptyState,
  InlineStatus,
  PageHeading,
  PanelFailed,
  panelFailure,
  Skeleton,
  useScrolledTo,
} from '@/src/components/kit';
import { EarlierTasks } from '@/src/components/tasks/earlier-tasks';
import { presentTask } from '@/src/components/tasks/task-presentation.pure';
import { STATE_DOT } from '@/src/components/tasks/task-state-dot';
import { useBoardTasks } from '@/src/components/tasks/use-task-records';
import { TaskPageView } from './task-page';

/** A task of the project, or all of them to choose from. */
export function TasksPage({ projectId, taskId }: { projectId: string; taskId?: string }) {
  // The route's optional id decides between the two views; `from` gives the single task its way
  // back to this list.
  if (!taskId) return <TaskList projectId={projectId} />;
  return (
    <TaskPageView
      projectId={projectId}
      taskId={taskId}
      from={{ href: projectHref(projectId, 'tasks'), label: 'Tasks' }}
    />
  );
}

function TaskList({ projectId }: { projectId: string }) {
  // `earlier` and `readEarlier` belong to the button at the foot of the list, which stays away
  // when `earlier` is 0.
  const { tasks, loading, error, reload, earlier, readEarlier } = useBoardTasks(projectId);
  // Only `shown` is drawn, while the checks for an empty or failed list use `tasks`. As long as
  // `end` is something to render, the button for earlier tasks is held back, so the two never
  // stand together.
  const [shown, end] = useScrolledTo(tasks);
  const { reloadTasks } = useRecentWork();
  const router = useRouter();
  // An error counts only when there is nothing to show. If a reload fails with 12 tasks at hand,
  // the rows stay and no failure panel replaces them.
  const failure = tasks.length === 0 ? panelFailure(error) : null;
  // The empty state needs all three conditions: not loading, no failure and no tasks. Otherwise
  // "No tasks yet" would flash during the first load or stand beside an error. The list element is
  // still rendered without rows, and `empty:hidden` then removes its border.
  return (
    <div className="mx-auto w-full max-w-4xl space-y-7 px-8 pb-8">
      <div>
        <PageHeading title="Tasks" className="pb-4" />
        <AiTaskComposer
          projectId={projectId}
          onSubtaskCreated={({ id }) => {
            // Started before the navigation and not awaited, so the recent work is refreshed
            // without holding up the move to the new page.
            reloadTasks();
            router.push(aiTaskHref(id));
          }}
        />
      </div>
      <ContinueList />
      <ProjectSection title="Your team">
        {failure ? <PanelFailed failure={failure} onRetry={reload} /> : null}
        {loading ? <Skeleton className="h-40" /> : null}
        {!loading && !failure && tasks.length === 0 ? (
          <EmptyState icon={<ListChecks />} title="No tasks yet">
            Ask for something in a channel. What the team takes on appears here.
          </EmptyState>
        ) : null}
        <ul className="divide-y rounded-lg border bg-raised empty:hidden">
          {shown.map((task) => (
            <li key={task.id}>
              <Row task={task} href={taskHref(task, projectId)} />
            </li>
          ))}
        </ul>
        {end}
        {end || earlier === 0 ? null : <EarlierTasks onClick={readEarlier} />}
      </ProjectSection>
    </div>
  );
}

/**
 * The whole row is one link, so nothing inside it may be interactive itself. The title is the only
 * part that grows and truncates; key and age keep their size, so the columns line up from row to
 * row.
 */
function Row({ task, href }: { task: ProjectTask; href: string }) {
  // State and text come from the same call, so the dot and its label can't disagree. The step
  // progress is passed separately as the detail, which the class below hides in windows narrower
  // than the `lg` breakpoint.
  const { state, statusText } = presentTask(task);
  return (
    <Link
      href={href}
      className="bm-focus -outline-offset-2 flex items-center gap-3 px-4 py-3 transition-colors hover:bg-accent"
    >
      <span className="min-w-0 flex-1 truncate font-medium">{task.title}</span>
      <span className="shrink-0 text-faint text-xs">{task.key}</span>
      <InlineStatus
        className="w-56 text-xs lg:w-84 max-lg:[&_[data-slot=detail]]:hidden"
        status={STATE_DOT[state]}
        label={statusText}
        detail={subtaskProgress(task)}
      />
      <span className="w-16 shrink-0 text-right text-faint text-xs">
        <Ago at={task.updatedAt} />
      </span>
    </Link>
  );
}
