'use client';

import { Check, ChevronsUpDown, Plus } from 'lucide-react';
import { usePathname, useRouter } from 'next/navigation';
import { useState } from 'react';
import type { Project } from '@/common/records/project';
import { getProjectsByOrganizationId } from '@/src/actions/projects';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { activeDestination } from '@/src/components/common/navigation.pure';
import { projectHref } from '@/src/components/common/page-links.pure';
import { Menu, MenuContent, MenuItem, MenuSeparator, MenuTrigger } from '@/src/components/kit/popover';
import { useBrimletOrganizationStore } from '@/src/stores/organization';
import { switchActiveProject, useProjectStore } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';
import { CreateProjectDialog } from './create-project-dialog';

/** The organization's projects, as the switcher and the palette list them. */
export function useOrganizationProjects(wanted: boolean) {
  // The list of the open organization is read through useCloudRead, and only when the caller wants
  // it. useProjectChoice builds on this and adds the open project.
  const organizationId = useBrimletOrganizationStore(({ id }) => id);
  // There is a key only while the list is wanted and an organization is open, else it is null.
  // Organization "o1" gives "projects?organization=o1", so two organizations never share a key.
  const { data, loading, error, reload } = useCloudRead(
    wanted && organizationId ? `projects?organization=${organizationId}` : null,
    async () => (await getProjectsByOrganizationId(organizationId)).data,
    { about: { kind: 'projects' } },
  );
  // Before anything has been read the list is empty as well, so an empty list alone doesn't mean
  // that there are no projects. Callers have to look at loading and failed first, as
  // ProjectSwitcher does for its messages.
  return { projects: data ?? [], loading, failed: error !== null, reload };
}

/** The same to choose from. The open one is there from the start, also where it isn't among the latest. */
export function useProjectChoice(wanted: boolean) {
  const current = useProjectStore();
  const { projects, ...read } = useOrganizationProjects(wanted);
  // With no project open there is nothing to add, so that counts as listed. If p9 is open and the
  // read gave p1 and p2, the choice is p9, p1, p2; while the read still runs, p9 stands there
  // alone.
  const isListed = !current.id || projects.some(({ id }) => id === current.id);
  return { ...read, projects: isListed ? projects : [current, ...projects] };
}

/**
 * Gives back a function to call from an event handler. It makes the project the active one in the
 * store and then moves to its page, except on the business destination, where the path stays.
 */
export function useOpenProject() {
  const router = useRouter();
  const path = usePathname();
  const userId = useBrimletUserStore(({ id }) => id);
  return (project: Pick<Project, 'id' | 'name' | 'organization_id'>) => {
    // Not awaited, so the navigation below doesn't wait for the switch to finish.
    void switchActiveProject(project, userId);
    // Whoever has several shops looks at the same of each: that page shows the open project's.
    if (activeDestination(path) !== 'business') router.push(projectHref(project.id));
  };
}

/** Names the project that everything on screen is about, and changes it. */
export function ProjectSwitcher() {
  const router = useRouter();
  const openProject = useOpenProject();
  const { id, name } = useProjectStore();
  const [open, setOpen] = useState(false);
  // Kept apart from the menu's state: the dialog is rendered beside the menu, not inside it, and
  // so stays when the menu closes.
  const [creating, setCreating] = useState(false);
  // The menu's own state says whether the list is wanted, so a closed menu asks for none. The
  // trigger needs no list, since it takes the name from the store.
  const { projects, loading, failed } = useProjectChoice(open);

  return (
    <>
      <Menu open={open} onOpenChange={setOpen}>
        <MenuTrigger className="bm-focus flex h-7.5 min-w-0 items-center gap-1.5 rounded-md px-2 font-medium transition-colors hover:bg-accent data-[state=open]:bg-accent">
          <span className="max-w-52 truncate">{name || 'Choose a project'}</span>
          <ChevronsUpDown aria-hidden="true" className="size-3.5 shrink-0 text-faint" />
        </MenuTrigger>
        <MenuContent className="w-64">
          {projects.map((project) => (
            <MenuItem key={project.id} onSelect={() => openProject(project)}>
              <span className="min-w-0 flex-1 truncate">{project.name}</span>
              {project.id === id ? <Check aria-label="Open" className="size-3.5 text-link" /> : null}
            </MenuItem>
          ))}
          {failed ? (
            <p className="px-2 py-1.5 text-faint">Your projects can’t be read at the moment.</p>
          ) : projects.length === 0 ? (
            <p className="px-2 py-1.5 text-faint">{loading ? 'Loading…' : 'No projects yet'}</p>
          ) : null}
          <MenuSeparator />
          <MenuItem onSelect={() => setCreating(true)}>
            <Plus /> New project
          </MenuItem>
          <MenuItem onSelect={() => router.push('/projects')}>All projects</MenuItem>
        </MenuContent>
      </Menu>
      <CreateProjectDialog open={creating} onOpenChange={setCreating} />
    </>
  );
}
