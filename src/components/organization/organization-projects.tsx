'use client';

import { FolderOpen, Plus } from 'lucide-react';
import type { Project } from '@/common/records/project';
import { Button, EmptyState, SearchField, Spinner } from '@/src/components/kit';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { ProjectCard } from './project-card';

/** A running app is a load on the computer: a few are pictured as they run, on the first cards. */
const LIVE_CARDS = 2;

/** One page of an organization's projects. Whoever shows it owns the search and the paging. */
export function OrganizationProjects({
  projects,
  isLoading,
  failed = false,
  page,
  limit,
  totalProjects,
  search,
  onPageChange,
  onSearchChange,
  onCreateProject,
  returnTo,
}: {
  /**
   * The projects of the current page only, drawn in the order given. That order also decides which
   * cards may show running apps.
   */
  projects: Project[];
  /**
   * While true, the spinner takes the place of the cards even if projects are passed. The search
   * field stays mounted, so typing isn't interrupted by a new read.
   */
  isLoading: boolean;
  /** They couldn't be read, which whoever shows this says. */
  failed?: boolean;
  /**
   * Counted from 1: Previous is closed on page 1 and Next on the last page.
   */
  page: number;
  /**
   * Has to be above 0, as it divides the total below.
   */
  limit: number;
  /**
   * The count over all pages, not the length of `projects`; the number of pages is worked out from
   * it.
   */
  totalProjects: number;
  /**
   * Any text, even a single space, makes an empty result read as “No projects found” instead of
   * “No projects yet”.
   */
  search: string;
  onPageChange: (page: number) => void;
  onSearchChange: (search: string) => void;
  onCreateProject?: () => void;
  /** A page of the app area that the cards lead to instead of the project's home. */
  returnTo?: string;
}) {
  // Rounded up so that a last, partly filled page counts: 25 projects at 10 a page give 3. A
  // result of 0 or 1 hides the paging.
  const pages = Math.ceil(totalProjects / limit);
  // Read once for the whole list and shared out by `appsOf`, so the cards don't each ask for their
  // apps.
  const { apps, loading: appsLoading } = useProjectApps(null);
  // A project without apps gets an empty array, which its card can tell from apps still being read
  // only through `appsLoading`.
  const appsOf = (id: string) => apps.filter(({ projectId }) => projectId === id);

  // Loading is looked at first, then whether there are projects. A failure matters only when the
  // list is empty, where it keeps “No projects yet” from being claimed; projects that are there
  // are shown in spite of it.
  return (
    <div>
      <SearchField
        lens
        label="Search projects"
        placeholder="Search projects..."
        value={search}
        onChange={onSearchChange}
        className="mb-4 max-w-sm"
      />
      {isLoading ? (
        <div className="grid h-40 place-items-center">
          <Spinner label="Loading projects…" />
        </div>
      ) : projects.length === 0 ? (
        failed ? null : (
          <NoProjects searched={search !== ''} onCreate={onCreateProject} />
        )
      ) : (
        <div className="grid items-start gap-4 lg:grid-cols-2">
          {projects.map((project, index) => (
            <ProjectCard
              key={project.id}
              allowLive={index < LIVE_CARDS}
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

function NoProjects({ searched, onCreate }: { searched: boolean; onCreate?: () => void }) {
  // An empty search result isn't an empty organization, so it offers no button to create one. The
  // status role lets a screen reader announce it while the user is still in the search field.
  if (searched) {
    return (
      <div role="status">
        <EmptyState title="No projects found">Try adjusting your search query</EmptyState>
      </div>
    );
  }
  // Without `onCreate` the text stands alone, with no button.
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
