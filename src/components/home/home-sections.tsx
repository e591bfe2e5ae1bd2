'use client';

import { FolderClosed, Plus } from 'lucide-react';
import { useRouter } from 'next/navigation';
import { useState } from 'react';
import type { ConsoleActiveTask } from '@/common/daemon/console';
import { Goal } from '@/common/records/goal';
import { listOf } from '@/common/records/schema';
import { useAgentSetup } from '@/src/components/agents/use-agent-setup';
import { useLocalAgents } from '@/src/components/agents/use-local-agents';
import { ContinueList, LIST, Onward, ROW } from '@/src/components/ai-tasks/continue-list';
import { AppManageMenu } from '@/src/components/apps/app-manage-menu';
import { AppCard } from '@/src/components/apps/app-preview-card';
import { NewApp } from '@/src/components/apps/new-app';
import { projectHref, quarnAppHref } from '@/src/components/common/page-links.pure';
import { useRecentWork } from '@/src/components/common/recent-work';
import { ProjectSection } from '@/src/components/common/section';
import { Button, ErrorNote, Skeleton } from '@/src/components/kit';
import { useOpenProject, useOrganizationProjects } from '@/src/components/organization/project-switcher';
import { AttentionCards } from '@/src/components/projects/home/attention-cards';
import { TaskRows } from '@/src/components/projects/home/work-tabs';
import { GoalLine } from '@/src/components/tasks/goals/goal-line';
import { useAppFolders } from '@/src/quarn-client/use-app-folders';
import { useConsoleFeed } from '@/src/quarn-client/use-console-feed';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { useProjectStore } from '@/src/stores/project';
import { AgentsOnThisComputer } from './agents-on-this-computer';
import type { HomeMode } from './home-modes';
import { QuarnBanner } from './quarn-banner';

/** What is under way. Each section shows what there is; one that has nothing to show takes no space. */
export function HomeSections({ mode }: { mode: HomeMode }) {
  // Only the apps panel depends on the mode. The other sections fetch what they need through their
  // own hooks, so none of them waits for another.
  return (
    <div className="mt-7 space-y-7">
      {mode.destination === 'quarn' ? <HomeAppsPanel heading={mode.heading} /> : null}
      <UnreadWork />
      <WaitingForYou />
      <UnderWay />
      <ContinueList />
      <ActiveGoalsSection />
      <ProjectsSection />
      <FirstSteps />
      <QuarnBanner />
    </div>
  );
}

/** Until work has begun, and while nobody can do any, it matters which agents there are. */
function FirstSteps() {
  const { items, loading, incomplete } = useRecentWork();
  const { projects, loading: loadingProjects, failed } = useOrganizationProjects(true);
  const { connected, resolved } = useLocalAgents();
  const feed = useConsoleFeed(useProjectStore(({ id }) => id));
  // Data from the feed counts as read even if a later attempt failed. No data counts as read only
  // when loading has ended without an error.
  const isFeedRead = !feed.loading && (feed.data !== null || !feed.error);
  // Everything has to be read before anybody is called new. Otherwise the list of agents would
  // flash up for people whose work is still loading, or stay there after a failed request.
  const isRead = !loading && !loadingProjects && isFeedRead && !incomplete && !failed;
  // Without feed data there are no counts and this is false, so it says something only together
  // with isRead.
  const hasTasks = Object.values(feed.data?.work ?? {}).some((count) => count > 0);
  // A single project doesn't count as work begun; from the second on, the person is no longer new.
  const isNew = isRead && items.length === 0 && !hasTasks && projects.length < 2;
  // An agent that is just being set up there ends the need for the list, and not the setting up.
  const { setUp, dialog } = useAgentSetup();
  // The second condition is independent of the first: somebody with plenty of work still sees the
  // list if no agent is connected. It waits for resolved, since connected may be empty merely
  // because the search hasn't ended.
  return (
    <>
      {isNew || (resolved && connected.length === 0) ? <AgentsOnThisComputer onSetUp={setUp} /> : null}
      {dialog}
    </>
  );
}

/**
 * Joins names as a sentence needs them: "tasks", "tasks and goals", "tasks, goals, and projects".
 */
const inWords = new Intl.ListFormat('en');

/** Says once for the whole page what is missing on it. */
function UnreadWork() {
  const { tasksUnread, reloadTasks } = useRecentWork();
  const projects = useOrganizationProjects(true);
  const goals = useActiveGoals();
  // Goals and projects are reported only if the request failed and there is nothing to show.
  // Entries from an earlier read stay on the page without a complaint. Conditions that don't hold
  // leave a false or similar value, which the filter removes.
  const unread = [
    tasksUnread && { what: 'tasks', reload: reloadTasks },
    goals.error && !goals.data && { what: 'goals', reload: goals.reload },
    projects.failed && projects.projects.length === 0 && { what: 'projects', reload: projects.reload },
  ].filter((read) => !!read);
  if (unread.length === 0) return null;
  // Repeats only the reads that are missing, all at once, without waiting for one before starting
  // the next.
  const retry = () => {
    for (const { reload } of unread) void reload();
  };
  const what = inWords.format(unread.map((read) => read.what));
  return <ErrorNote reason={`Your ${what} can’t be read right now.`} onRetry={retry} />;
}

/** What can't go on without the owner. */
function WaitingForYou() {
  const projectId = useProjectStore(({ id }) => id);
  const { data } = useConsoleFeed(projectId);
  // Either kind is enough for the section to appear; it stays away while the feed has no data.
  if (!data || data.asks.length + data.attention.length === 0) return null;
  return (
    <ProjectSection title="Waiting for you">
      <AttentionCards projectId={projectId} feed={data} />
    </ProjectSection>
  );
}

const MOST_TASKS = 6;

const hasBegun = ({ status, stoppedAt, work }: ConsoleActiveTask) =>
  status !== 'todo' || Boolean(stoppedAt) || work.workers.length > 0;

/** What the team has begun, also where it was stopped: whoever comes back goes on from here. */
function UnderWay() {
  const projectId = useProjectStore(({ id }) => id);
  const { data } = useConsoleFeed(projectId);
  if (!data?.activeTasks.length) return null;
  // Begun tasks come first: true becomes 1, so b minus a puts them ahead. The sort is stable, so
  // with the first task not begun and the next two begun, the order becomes second, third, first.
  // toSorted makes a copy, which leaves the feed's own array as it was.
  const tasks = data.activeTasks.toSorted((a, b) => Number(hasBegun(b)) - Number(hasBegun(a)));
  const more = { href: projectHref(projectId, 'tasks'), label: 'All tasks' };
  // The link appears only when something is cut off: seven tasks give six rows and the link, six
  // give no link.
  return (
    <ProjectSection title="In progress" links={tasks.length > MOST_TASKS ? [more] : []}>
      <TaskRows projectId={projectId} tasks={tasks.slice(0, MOST_TASKS)} />
    </ProjectSection>
  );
}

/**
 * Only the first two cards are allowed to be live; those after them get allowLive as false.
 */
const LIVE_APPS = 2;

/** The project's apps, for whoever is about to ask for software. */
function HomeAppsPanel({ heading }: { heading: string }) {
  const router = useRouter();
  const projectId = useProjectStore(({ id }) => id);
  const { apps, loading, incomplete, quarnAvailable, reloadApps } = useRecentWork();
  const folderFor = useAppFolders(projectId);
  const [adding, setAdding] = useState(false);
  // Has to come after all the hooks above, since their number must not change when availability
  // does.
  if (!quarnAvailable)
    return (
      <ProjectSection title={heading}>
        <p className="text-muted-foreground">
          Brimlet Code isn't connected on this computer yet. Sending your first request will walk you through
          setting it up.
        </p>
      </ProjectSection>
    );
  // An empty list means three things here: still loading gives two skeletons, incomplete says that
  // the apps can't be read, and otherwise there are none yet. Apps already known stay visible
  // while the list loads again.
  return (
    <ProjectSection
      title={heading}
      action={
        <Button size="sm" variant="ghost" onClick={() => setAdding(true)}>
          <Plus aria-hidden="true" /> New app
        </Button>
      }
    >
      {apps.length === 0 && !loading ? (
        <p className="text-muted-foreground">
          {incomplete
            ? 'Apps can’t be read at the moment.'
            : 'No apps yet. Describe what you want and Brimlet will create the first one.'}
        </p>
      ) : (
        <div className="grid grid-cols-2 gap-3">
          {apps.length === 0
            ? [1, 2].map((place) => <Skeleton key={place} className="aspect-16/10 rounded-lg" />)
            : apps.map((app, index) => (
                <AppCard
                  key={app.id}
                  app={app}
                  allowLive={index < LIVE_APPS}
                  verb="Open"
                  onSelect={() => router.push(quarnAppHref(app.id, { projectId }))}
                >
                  <AppManageMenu app={app} folder={folderFor(app)} onChanged={reloadApps} />
                </AppCard>
              ))}
        </div>
      )}
      {adding ? <NewApp projectId={projectId} onClose={() => setAdding(false)} /> : null}
    </ProjectSection>
  );
}

/**
 * Shared by the notice of unread work and the section of goals, so that both ask with the same
 * limit and the same interval of half a minute.
 */
const useActiveGoals = () =>
  useQuarnFetch('/project-goals/active', {
    reads: listOf(Goal),
    query: { limit: 4 },
    // Others set goals, too, and on other computers.
    refreshMs: 30_000,
  });

function ActiveGoalsSection() {
  const router = useRouter();
  const { data, loading } = useActiveGoals();
  // Skeletons stand only for a first load. Once loading is over, no goals and a failed read both
  // leave the section out; the failure is told by UnreadWork.
  if (!data?.length && !loading) return null;
  return (
    <ProjectSection title="What you're building">
      {data?.length ? (
        <div className={`${LIST} p-1.5`}>
          {data.map((goal) => (
            <GoalLine
              key={goal.id}
              goal={goal}
              projectName={goal.projectName}
              onOpen={() => router.push(projectHref(goal.project_id!))}
            />
          ))}
        </div>
      ) : (
        <Skeleton className="h-14" />
      )}
    </ProjectSection>
  );
}

/**
 * Five projects give four buttons. The link to all of them is there in any case, even when nothing
 * is cut off.
 */
const MOST_PROJECTS = 4;

/** The ways into the other projects; with one alone there is nothing to choose. */
function ProjectsSection() {
  const { projects } = useOrganizationProjects(true);
  const openProject = useOpenProject();
  if (projects.length < 2) return null;
  return (
    <ProjectSection title="Projects" links={[{ href: '/projects', label: 'All projects' }]}>
      <ul className="grid grid-cols-2 gap-2.5">
        {projects.slice(0, MOST_PROJECTS).map((project) => (
          <li key={project.id}>
            <button
              type="button"
              onClick={() => openProject(project)}
              className={`${ROW} ${LIST} w-full text-left`}
            >
              <FolderClosed aria-hidden="true" className="size-4 shrink-0 text-faint" strokeWidth={1.75} />
              <span className="min-w-0 flex-1 truncate font-medium">{project.name}</span>
              <Onward />
            </button>
          </li>
        ))}
      </ul>
    </ProjectSection>
  );
}
