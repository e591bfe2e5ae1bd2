'use client';

import Link from 'next/link';
import { useRouter } from 'next/navigation';
import { useMemo, useState } from 'react';
import type { ConsoleActiveTask, ConsolePayload } from '@/common/daemon/console';
import { channelTaskHref, entityHref, projectHref, taskHref } from '@/src/components/common/page-links.pure';
import { SectionLink } from '@/src/components/common/section';
import { needsYouCount } from '@/src/components/console/guidance.pure';
import { ErrorNote, SegmentedTabs, Skeleton, StatusDot, useScrolledTo } from '@/src/components/kit';
import { TaskOutputs } from '@/src/components/tasks/goals/task-outputs';
import { presentTask } from '@/src/components/tasks/task-presentation.pure';
import { STATE_DOT } from '@/src/components/tasks/task-state-dot';
import { ProjectTeamPage } from '@/src/components/team/project-team-page';
import { useConsoleFeed } from '@/src/quarn-client/use-console-feed';
import { useEnsureProjectFolder } from '@/src/quarn-client/use-project-folder';
import { AttentionCards } from './attention-cards';
import { HandedOver } from './handed-over';

/**
 * The order counts twice. It is the order of the tabs after Team, and the order in which WorkTabs
 * looks for one to open by itself, so `needs-you` comes before `working`, and that before
 * `handed-over`.
 */
const WORK = ['needs-you', 'working', 'handed-over'] as const;
/**
 * Team stands outside WORK because it has no count to be picked for; it is what remains when no
 * work is counted.
 */
const TABS = ['team', ...WORK] as const;
/**
 * The type follows from the list, so a new entry makes LABEL and `counts` fail to compile until
 * they cover it. The branches that render a tab’s content are not checked that way and need a look
 * by hand.
 */
type Tab = (typeof TABS)[number];
const LABEL: Record<Tab, string> = {
  team: 'Team',
  'needs-you': 'Waiting on you',
  working: 'In progress',
  'handed-over': 'Handed over',
};

/**
 * A feed that hasn’t arrived gives zeros, so the tabs can be drawn at once without numbers. Team
 * is fixed at 0, which keeps its label bare.
 */
const counts = (feed: ConsolePayload | null): Record<Tab, number> => ({
  team: 0,
  'needs-you': needsYouCount(feed),
  working: feed?.work.working ?? 0,
  'handed-over': feed?.work.handedOver ?? 0,
});

/** The project's work as it concerns its owner, in the figures of the command center. */
export function WorkTabs({ projectId }: { projectId: string }) {
  // A feed that has been read wins over a later error: the cards and rows stay, and the error note
  // appears only when there is no feed at all.
  const { data: feed, error, reload } = useConsoleFeed(projectId);
  const count = useMemo(() => counts(feed), [feed]);
  // Null means that nobody has pressed a tab yet. Until then the tab follows the counts and can
  // change with the feed; after a press it stays put while this component is mounted.
  const [chosen, setChosen] = useState<Tab | null>(null);
  // A failed read settles the matter as much as a successful one.
  const known = feed !== null || error !== null;
  // With 0 waiting, 3 in progress and 5 handed over, this opens `working`. With all at zero it
  // opens `team`, but only once the feed or an error is there. Before that it rests on
  // `needs-you`, which shows a skeleton, so that the team’s page isn’t mounted only to be replaced
  // a moment later.
  const tab = chosen ?? WORK.find((one) => count[one] > 0) ?? (known ? 'team' : 'needs-you');

  return (
    <section aria-label="Work">
      <header className="mb-3 flex flex-wrap items-center justify-between gap-2 border-b pb-3">
        <SegmentedTabs
          label="Work"
          className="flex-wrap"
          value={tab}
          onChange={setChosen}
          options={TABS.map((value) => ({
            value,
            label: count[value] > 0 ? `${LABEL[value]} ${count[value]}` : LABEL[value],
          }))}
        />
        <SectionLink href={projectHref(projectId, 'boards')} label="Manage project" />
      </header>
      {tab === 'team' ? <ProjectTeamPage embedded projectId={projectId} /> : null}
      {tab === 'handed-over' ? <HandedOver projectId={projectId} /> : null}
      {tab === 'needs-you' || tab === 'working' ? (
        <>
          {feed && tab === 'needs-you' ? <AttentionCards projectId={projectId} feed={feed} /> : null}
          {feed && tab === 'working' ? <TaskRows projectId={projectId} tasks={feed.activeTasks} /> : null}
          {feed || error ? null : <Skeleton className="h-28" />}
          {error && !feed ? (
            <ErrorNote reason="The project’s tasks can’t be read right now." onRetry={reload} />
          ) : null}
        </>
      ) : null}
    </section>
  );
}

/** The tasks that the team has begun, with how far each is. */
export function TaskRows({ projectId, tasks }: { projectId: string; tasks: readonly ConsoleActiveTask[] }) {
  // The folder is asked for once here and passed down, not once per row. It can be null, and the
  // rows take it so.
  const { path: cwd } = useEnsureProjectFolder(projectId);
  // This has to run before the return for an empty list, since React needs the same hooks in the
  // same order at each render.
  const [shown, end] = useScrolledTo(tasks);
  if (tasks.length === 0) return <p className="text-muted-foreground">Nothing is running right now.</p>;
  return (
    <>
      <ul className="divide-y overflow-hidden rounded-lg border bg-raised">
        {shown.map((task) => (
          <li key={task.taskId}>
            <TaskRow task={task} projectId={projectId} cwd={cwd} />
          </li>
        ))}
      </ul>
      {end}
    </>
  );
}

/**
 * The link leads to the task itself. TaskOutputs around it gets the conversation instead: the task
 * within its channel if it has one, or else the task’s own page.
 */
function TaskRow({
  task,
  projectId,
  cwd,
}: {
  task: ConsoleActiveTask;
  projectId: string;
  cwd: string | null;
}) {
  // `taskId` becomes `id`, the name under which TaskOutputs and `taskHref` take it. The callback
  // of `onOpenEntity` has an `id` of its own, the entity’s, which hides this one.
  const { taskId: id, title, status, key, subtaskDone, subtaskTotal, channelId } = task;
  // `state` picks the dot and `statusText` the words beside it. Progress follows only where there
  // are subtasks: 2 done of 5 adds ` · 2/5`, and a total of 0 adds nothing.
  const { state, statusText } = presentTask(task);
  const router = useRouter();
  return (
    <TaskOutputs
      task={{ id, status }}
      conversation={
        channelId ? channelTaskHref(projectId, channelId, id, title) : taskHref({ id }, projectId)
      }
      cwd={cwd}
      onOpenEntity={(type, id) => router.push(entityHref(projectId, type, id))}
    >
      <Link
        href={taskHref({ id }, projectId)}
        className="bm-focus -outline-offset-2 flex min-w-0 flex-1 items-center gap-3 py-2.5 pr-2 pl-4"
      >
        <StatusDot status={STATE_DOT[state]} />
        <span className="min-w-0 flex-1">
          <span className="block truncate font-medium">{title}</span>
          <span className="text-muted-foreground text-xs">
            {statusText}
            {subtaskTotal > 0 ? (
              <span className="tabular-nums">{` · ${subtaskDone}/${subtaskTotal}`}</span>
            ) : null}
          </span>
        </span>
        <span className="shrink-0 text-faint text-xs">{key}</span>
      </Link>
    </TaskOutputs>
  );
}
