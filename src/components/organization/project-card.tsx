'use client';

import { AppWindow, Bot, Zap } from 'lucide-react';
import Link from 'next/link';
import type { ReactNode } from 'react';
import type { AppRecord } from '@/common/records/app';
import type { Project } from '@/common/records/project';
import { taskTitle } from '@/common/tasks/ai-agent-task';
import { getAiAgentTasksByProjectId } from '@/src/actions/ai-agent-tasks';
import { getAiAutomationsByProjectId } from '@/src/actions/automations';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { AppPreviewCard } from '@/src/components/apps/app-preview-card';
import { projectHref } from '@/src/components/common/page-links.pure';
import { cn, getTaskStatusColor, Skeleton, type Status, StatusDot } from '@/src/components/kit';
import { switchActiveProject } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';

/**
 * Further apps are only counted: 6 apps give four previews and “+2 more”.
 */
const MOST_APPS = 4;
/** A running app is a load on the computer. */
const LIVE_APPS = 2;
/**
 * Cuts the drawing, not the reading, so the count in the title is that of the whole list: 8
 * automations show “(8)”, five rows and “+3 more”.
 */
const MOST_AUTOMATIONS = 5;
/**
 * Here the limit goes into the read itself. Five tasks may therefore be all or just the newest of
 * many, and the title leaves the number out; with 3 tasks it says “(3)”.
 */
const LATEST_TASKS = 5;

/**
 * A status that isn't listed gets the 'idle' dot, so a row for an automation always has one.
 */
const AUTOMATION_DOT: Partial<Record<string, Status>> = {
  active: 'success',
  draft: 'waiting',
  archived: 'failed',
};
/**
 * A status that isn't listed has no fallback here, and its row is drawn without a dot.
 */
const TASK_DOT: Partial<Record<string, Status>> = {
  in_progress: 'working',
  failed: 'failed',
  completed: 'success',
  pending: 'waiting',
};

/** What lives in a project, at a glance. */
export function ProjectCard({
  project,
  apps = [],
  appsLoading = false,
  allowLive = false,
  returnTo,
}: {
  project: Project;
  /**
   * Already narrowed to this project by the caller; the card doesn't filter them.
   */
  apps?: AppRecord[];
  appsLoading?: boolean;
  /**
   * Permission for the card as a whole. `CardApps` gives it on to the first two apps only, so the
   * two cards that `OrganizationProjects` allows come to four running previews at most.
   */
  allowLive?: boolean;
  /**
   * A page below /quarn. When it is given, the card leads there and not to the project's home, but
   * the project becomes the active one either way.
   */
  returnTo?: string;
}) {
  // Until a user is known the keys of both reads are null, and the card shows only what it was
  // given.
  const userId = useBrimletUserStore(({ id }) => id);
  // Shared by both reads, so that each is marked as being about this project.
  const of = { projectId: project.id };
  // The project's id in the key keeps the cards of one page apart. The descending sort goes with
  // the limit: together they give the newest tasks, not just any five.
  const latest = useCloudRead(
    userId ? `ai-agent-tasks/card?project=${project.id}` : null,
    () => getAiAgentTasksByProjectId(project.id, true, { limit: LATEST_TASKS, sort: 'desc' }),
    { about: { kind: 'ai-tasks', of } },
  );
  // Independent of the tasks: if one of the reads fails, the list from the other is still shown.
  const automated = useCloudRead(
    userId ? `automations?project=${project.id}` : null,
    () => getAiAutomationsByProjectId(project.id),
    { about: { kind: 'automations', of } },
  );
  // Before the first answer, and after a failure without data, this is empty and the section isn't
  // drawn at all.
  const tasks = latest.data ?? [];
  const automations = automated.data ?? [];
  // Names a list only if it failed and there is nothing older to show. If both did, the text is
  // “tasks and automations”; if one did, just its name. If neither did, it is '' and the message
  // is left out.
  const unread = [
    !latest.data && latest.error && 'tasks',
    !automated.data && automated.error && 'automations',
  ]
    .filter(Boolean)
    .join(' and ');
  // The whole card is one link, so a click changes the page and the active project together,
  // without waiting for the switch. The message about unreadable lists stands before the hidden
  // part, so that a screen reader can still reach it. The skeleton shows while either read is
  // running, beside a list that is already there.
  return (
    <Link
      href={returnTo ? `/quarn/${returnTo}` : projectHref(project.id)}
      title={project.name}
      onClick={() => void switchActiveProject(project, userId)}
      className="bm-focus block min-w-0 rounded-lg border bg-raised p-4 shadow-sm transition-colors hover:border-input"
    >
      <div className="flex items-center gap-3">
        {project.image_url ? (
          // biome-ignore lint/performance/noImgElement: a small picture from the account's storage
          <img
            src={project.image_url}
            alt=""
            width={32}
            height={32}
            className="size-8 rounded-md object-cover"
          />
        ) : (
          <span className="grid size-8 shrink-0 place-items-center rounded-md bg-muted text-muted-foreground">
            <AppWindow aria-hidden="true" className="size-4" />
          </span>
        )}
        <div className="min-w-0">
          <p className="truncate font-medium text-base">{project.name || 'Project'}</p>
          {project.description ? (
            <p className="truncate text-muted-foreground text-xs">{project.description}</p>
          ) : null}
        </div>
      </div>
      {unread ? (
        <p className="mt-4 text-muted-foreground text-xs">Its {unread} can’t be read right now.</p>
      ) : null}
      {/* To be looked at: the link is called by the project’s name, and all of this stands behind it. */}
      <div aria-hidden="true">
        <CardApps apps={apps} loading={appsLoading} allowLive={allowLive} />
        {latest.loading || automated.loading ? <Skeleton className="mt-4 h-3.5 w-40" /> : null}
        {automations.length > 0 ? (
          <CardList title="AI Automations" count={automations.length}>
            {automations.slice(0, MOST_AUTOMATIONS).map(({ id, name, status, image_url }) => (
              <CardRow
                key={id}
                name={name}
                dot={AUTOMATION_DOT[status] ?? 'idle'}
                icon={
                  image_url ? (
                    // biome-ignore lint/performance/noImgElement: a small picture from the account's storage
                    <img src={image_url} alt="" width={14} height={14} className="size-3.5 object-cover" />
                  ) : (
                    <Zap aria-hidden="true" className="size-3.5 text-muted-foreground" />
                  )
                }
              />
            ))}
            <More count={automations.length - MOST_AUTOMATIONS} />
          </CardList>
        ) : null}
        {tasks.length > 0 ? (
          <CardList title="AI Tasks" count={tasks.length < LATEST_TASKS ? tasks.length : undefined}>
            {tasks.map((task) => (
              <CardRow
                key={task.id}
                name={taskTitle(task)}
                dot={TASK_DOT[task.status]}
                icon={<Bot aria-hidden="true" className={cn('size-3.5', getTaskStatusColor(task.status))} />}
              />
            ))}
          </CardList>
        ) : null}
      </div>
    </Link>
  );
}

function CardApps({ apps, loading, allowLive }: { apps: AppRecord[]; loading: boolean; allowLive: boolean }) {
  // `loading` counts only while there are no apps; those already known are shown even if a read is
  // still under way.
  if (apps.length === 0) {
    // Once the read is over and there are no apps, nothing is drawn, not even the title.
    return loading ? (
      <div className="mt-4 grid grid-cols-2 gap-2">
        <Skeleton className="h-10" />
        <Skeleton className="h-10" />
      </div>
    ) : null;
  }
  // An app may run in its preview only if the card is allowed to and the app is among the first
  // two. The title counts all apps, including those cut off.
  return (
    <CardList title="Apps" count={apps.length}>
      <div className="grid grid-cols-2 gap-2">
        {apps.slice(0, MOST_APPS).map((app, index) => (
          <AppPreviewCard key={app.id} app={app} allowLive={allowLive && index < LIVE_APPS} />
        ))}
      </div>
      <More count={apps.length - MOST_APPS} />
    </CardList>
  );
}

function CardList({
  title,
  count,
  children,
}: {
  title: string;
  /** Absent where there may be more than was read. */
  count?: number;
  children: ReactNode;
}) {
  // Only undefined hides the number, so a count of 0 would read “(0)”. The callers here leave out
  // the whole section when its list is empty.
  return (
    <div className="mt-4">
      <p className="mb-1.5 text-faint text-xs">
        {title}
        {count === undefined ? null : ` (${count})`}
      </p>
      {children}
    </div>
  );
}

/**
 * The icon is passed in finished, since automations and tasks choose theirs differently. A long
 * name is cut off so that the dot keeps its place at the end.
 */
function CardRow({ icon, name, dot }: { icon: ReactNode; name: string; dot?: Status }) {
  return (
    <div className="flex h-6 items-center gap-2">
      {icon}
      <span className="min-w-0 flex-1 truncate">{name}</span>
      {dot ? <StatusDot status={dot} size={6} /> : null}
    </div>
  );
}

/**
 * Callers pass the plain difference without checking it: 3 apps with room for 4 give -1, and then,
 * as with 0, nothing is drawn.
 */
const More = ({ count }: { count: number }) =>
  count > 0 ? <p className="mt-1.5 text-faint text-xs">+{count} more</p> : null;
