'use client';

import { Plus } from 'lucide-react';
import { useDeferredValue, useState } from 'react';
import { getProjectsByOrganizationId } from '@/src/actions/projects';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { Button, ErrorNote, PageHeading } from '@/src/components/kit';
import { useBrimletOrganizationStore } from '@/src/stores/organization';
import { CreateProjectDialog } from './create-project-dialog';
import { OrganizationProjects } from './organization-projects';

/**
 * Reads one page of an organization's projects at a time and hands it to OrganizationProjects,
 * along with the callbacks that change page and search. Page and search text are state held here;
 * each change gives useCloudRead another key. Creating a project reads the list again.
 */
const LIMIT = 12;

/** The projects of an organization: the named one, else the current. */
export function ProjectsPage({ organizationId }: { organizationId?: string }) {
  const current = useBrimletOrganizationStore();
  const id = organizationId ?? current.id;
  const [page, setPage] = useState(1);
  const [search, setSearch] = useState('');
  const [creating, setCreating] = useState(false);
  // The field shows the typed text at once, while the query may lag behind it, so typing stays
  // fluent. Blanks at the ends don't make another query.
  const query = useDeferredValue(search.trim());
  // As JSON the three parts stay distinct whatever is typed into the search, as in ["o1",2,"a,
  // b"].
  const { data, error, loading, reload } = useCloudRead(
    id ? `projects?page=${JSON.stringify([id, page, query])}` : null,
    () => getProjectsByOrganizationId(id, { page, limit: LIMIT, search: query }),
    { about: { kind: 'projects' } },
  );
  // Projects go, and another organization has fewer of them.
  const pages = Math.max(1, Math.ceil((data?.total ?? 0) / LIMIT));
  // With 25 projects there are 3 pages; when one goes, 24 make 2, and page 3 becomes 2. The check
  // for data matters because a missing total counts as 0, which would throw the reader back to
  // page 1 during a read. Setting state while rendering ends here, since page then equals pages.
  if (data && page > pages) setPage(pages);

  return (
    <div className="mx-auto w-full max-w-5xl px-8 pb-16">
      <PageHeading title="Projects" className="pb-5">
        <Button size="sm" onClick={() => setCreating(true)}>
          <Plus /> New project
        </Button>
      </PageHeading>
      {error ? <ErrorNote reason={error.message} onRetry={reload} className="mb-4" /> : null}
      <OrganizationProjects
        projects={data?.data ?? []}
        isLoading={loading}
        failed={error !== null}
        page={page}
        limit={LIMIT}
        totalProjects={data?.total ?? 0}
        search={search}
        onPageChange={setPage}
        onSearchChange={(text) => {
          setSearch(text);
          // Another search may have fewer pages than the one left behind.
          setPage(1);
        }}
        onCreateProject={() => setCreating(true)}
      />
      <CreateProjectDialog
        open={creating}
        onOpenChange={setCreating}
        onCreated={reload}
        organizationId={id}
      />
    </div>
  );
}
