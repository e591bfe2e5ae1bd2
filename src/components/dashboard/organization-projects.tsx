'use client';

import { AppWindow, Bot, FolderOpen, Plus, Search } from 'lucide-react';
import Link from 'next/link';
import type { AppRecord } from '@/common/apps/app-record';
import { appServesAPage, statusBadge } from '@/common/apps/app-types.pure';
import { type AiAgentTask, taskTitle } from '@/common/tasks/ai-agent-task';
import { getAiAgentTasksByProjectId } from '@/src/actions/ai-agent-tasks';
import type { Project } from '@/src/actions/records';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { AppPicture } from '@/src/components/apps/app-picture';
import { projectHref } from '@/src/components/common/page-links.pure';
import {
  Button,
  cn,
  EmptyState,
  getTaskStatusColor,
  Input,
  Skeleton,
  Spinner,
  type Status,
  StatusDot,
  StatusPill,
} from '@/src/components/kit';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { switchActiveProject } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';

/** One page of an organization's projects. Whoever shows it owns the search and the paging. */
export function OrganizationProjects({
  projects,
  isLoading,
  page,
  limit,
  totalProjects,
  search,
  onPageChange,
  onSearchChange,
  onCreateProject,
  returnTo,
}: {
  projects: Project[];
  isLoading: boolean;
  page: number;
  limit: number;
  /**
   * Counts the projects on all pages, not only those in `projects`, since the number of pages
   * comes from it.
   */
  totalProjects: number;
  search: string;
  onPageChange: (page: number) => void;
  onSearchChange: (search: string) => void;
  /**
   * Left out, the empty list shows its text without a button.
   */
  onCreateProject?: () => void;
  /** A page of the app area that the cards lead to instead of the project's home. */
  returnTo?: string;
}) {
  // Rounded up, so that a last page which isn't full counts too: 25 projects at 10 a page make 3.
  // None at all make 0, and the paging is drawn only from 2 pages on. Pages count from 1.
  const pages = Math.ceil(totalProjects / limit);
  // Read once for the whole list and then shared out by `projectId`, so that the cards don't each
  // ask for their own apps.
  const { apps, loading: appsLoading } = useProjectApps(null);
  const appsOf = (id: string) => apps.filter(({ projectId }) => projectId === id);

  // The search field stands outside the branches for loading, empty and filled. It stays mounted
  // while the projects are read anew, and whoever is typing keeps the focus.
  return (
    <div>
      <div className="relative mb-4 max-w-sm">
        <Search
          aria-hidden="true"
          className="pointer-events-none absolute top-2 left-2.5 size-4 text-faint"
        />
        <Input
          type="search"
          aria-label="Search projects"
          placeholder="Search projects..."
          className="pl-8.5"
          value={search}
          onChange={(event) => onSearchChange(event.target.value)}
        />
      </div>
      {isLoading ? (
        <div className="grid h-40 place-items-center">
          <Spinner label="Loading projects…" />
        </div>
      ) : projects.length === 0 ? (
        <NoProjects searched={search !== ''} onCreate={onCreateProject} />
      ) : (
        <div className="grid items-start gap-4 lg:grid-cols-2">
          {projects.map((project, index) => (
            <ProjectCard
              key={project.id}
              isLive={index < LIVE_CARDS}
              project={project}
              apps={appsOf(project.id)}
              appsLoading={appsLoading}
              returnTo={returnTo}
            />
          ))}
        </div>
      )}
      {pages > 1 ? (
        <nav aria-label="Pages" className="mt-6 flex items-center justify-center gap-3">
          <Button size="sm" variant="outline" disabled={page <= 1} onClick={() => onPageChange(page - 1)}>
            Previous
          </Button>
          <span className="text-muted-foreground tabular-nums">
            Page {page} of {pages}
          </span>
          <Button size="sm" variant="outline" disabled={page >= pages} onClick={() => onPageChange(page + 1)}>
            Next
          </Button>
        </nav>
      ) : null}
    </div>
  );
}

/**
 * An empty result means two things. After a search there may well be projects that don't match, so
 * only a list without a search invites to create the first one.
 */
function NoProjects({ searched, onCreate }: { searched: boolean; onCreate?: () => void }) {
  if (searched) {
    return <EmptyState title="No projects found">Try adjusting your search query</EmptyState>;
  }
  return (
    <EmptyState
      icon={<FolderOpen />}
      title="No projects yet"
      action={
        onCreate ? (
          <Button size="sm" onClick={onCreate}>
            <Plus /> Create Your First Project
          </Button>
        ) : null
      }
    >
      Create your first project to get started
    </EmptyState>
  );
}

const MOST_APPS = 4;
/** A running app is a load on the computer: a few are pictured as they run, on the first cards. */
const LIVE_CARDS = 2;
/**
 * Counts within one card. Together with `LIVE_CARDS` it keeps the apps that serve a page and run
 * on a full list to 2 × 2 = 4.
 */
const LIVE_APPS = 2;

/**
 * The whole card is one link, and a click on it does two things: it makes the project the active
 * one and goes to the page. The apps come from the parent, while the card reads its tasks itself.
 */
export function ProjectCard({
  project,
  apps = [],
  appsLoading = false,
  isLive = false,
  returnTo,
}: {
  project: Project;
  apps?: AppRecord[];
  /**
   * Matters only while `apps` is empty: it decides between placeholders and nothing.
   */
  appsLoading?: boolean;
  isLive?: boolean;
  /**
   * The part of the path behind `/quarn/`. Such an address doesn't name the project, so the page
   * it leads to depends on the switch made in the click handler.
   */
  returnTo?: string;
}) {
  // Without a user id the key below is null, and the tasks aren't asked for until the id is there.
  const userId = useBrimletUserStore(({ id }) => id);
  // The project's id is part of the key, so that each card keeps tasks of its own. At most five
  // are asked for.
  const { data: tasks, loading } = useCloudRead(userId ? `project-card ${project.id}` : null, () =>
    getAiAgentTasksByProjectId(project.id, true, { limit: 5, sort: 'desc' }),
  );
  return (
    <Link
      href={returnTo ? `/quarn/${returnTo}` : projectHref(project.id)}
      title={project.name}
      onClick={() => void switchActiveProject(project, userId)}
      className="bm-focus block rounded-lg border bg-raised p-4 shadow-sm transition-colors hover:border-input"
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
      <CardApps apps={apps} loading={appsLoading} isLive={isLive} />
      {loading ? <Skeleton className="mt-4 h-3.5 w-40" /> : null}
      {tasks?.length ? <CardTasks tasks={tasks} /> : null}
    </Link>
  );
}

function CardApps({ apps, loading, isLive }: { apps: AppRecord[]; loading: boolean; isLive: boolean }) {
  // Placeholders stand in only while nothing is known yet. Apps that are already there stay in
  // view during another read, and a project without apps gets no heading.
  if (apps.length === 0) {
    return loading ? (
      <div className="mt-4 grid grid-cols-2 gap-2">
        <Skeleton className="h-10" />
        <Skeleton className="h-10" />
      </div>
    ) : null;
  }
  // Zero or less when all apps fit, and then no line is drawn. With 6 apps, four are shown and the
  // line says "+2 more".
  const more = apps.length - MOST_APPS;
  return (
    <div className="mt-4">
      <p className="mb-1.5 text-faint text-xs">Apps ({apps.length})</p>
      <div className="grid grid-cols-2 gap-2">
        {apps.slice(0, MOST_APPS).map((app, index) => {
          const { label, tone } = statusBadge(app.status);
          // On a live card the first two apps are live whatever their type, and the third and
          // fourth only if their type serves no page. On a card that isn't live, none is.
          return (
            <div key={app.id} className="min-w-0 overflow-hidden rounded-md border bg-surface">
              <AppPicture
                app={app}
                isLive={isLive && (index < LIVE_APPS || !appServesAPage(app.type))}
                className="h-24 w-full rounded-none border-0"
              />
              <div className="flex h-9 items-center gap-2 border-t px-2.5">
                <span className="min-w-0 flex-1 truncate">{app.name || 'Untitled app'}</span>
                <StatusPill label={label} tone={tone} />
              </div>
            </div>
          );
        })}
      </div>
      {more > 0 ? <p className="mt-1.5 text-faint text-xs">+{more} more</p> : null}
    </div>
  );
}

/**
 * Partial on purpose of the type: a status that has no entry gives undefined, and its row is drawn
 * without a dot. The icon still takes its color from the status.
 */
const TASK_DOT: Partial<Record<string, Status>> = {
  in_progress: 'working',
  failed: 'failed',
  completed: 'success',
  pending: 'waiting',
};

/**
 * The heading counts the tasks handed in, not those of the whole project. `ProjectCard` leaves
 * this part out when there are none, so an empty list needs no case here.
 */
function CardTasks({ tasks }: { tasks: AiAgentTask[] }) {
  return (
    <div className="mt-4">
      <p className="mb-1 text-faint text-xs">AI Tasks ({tasks.length})</p>
      {tasks.map((task) => {
        const dot = TASK_DOT[task.status];
        return (
          <div key={task.id} className="flex h-6 items-center gap-2">
            <Bot aria-hidden="true" className={cn('size-3.5 shrink-0', getTaskStatusColor(task.status))} />
            <span className="min-w-0 flex-1 truncate">{taskTitle(task)}</span>
            {dot ? <StatusDot status={dot} size={6} /> : null}
          </div>
        );
      })}
    </div>
  );
}
