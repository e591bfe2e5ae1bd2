import { create } from 'zustand';
import type { Project } from '@/common/records/project';
import { loadAccount, rememberActive } from '@/src/actions/account';
import { connectComputer } from '@/src/auth/connect-computer';
import { quarnApi } from '@/src/quarn-client/desktop-api';
import { clearSharedReads } from '@/src/quarn-client/reads';
import { enterOrganization, useBrimletOrganizationStore } from './organization';

export type ProjectState = Pick<
  Project,
  'id' | 'name' | 'description' | 'image_url' | 'organization_id' | 'default_model' | 'default_provider'
>;

const NONE: ProjectState = {
  id: '',
  name: '',
  description: null,
  image_url: null,
  organization_id: '',
  default_model: null,
  default_provider: null,
};

/** The open project; an empty `id` while there is none. */
export const useProjectStore = create<
  ProjectState & {
    updateProjectStore: (changes: Partial<ProjectState>) => void;
    clearProjectStore: () => void;
  }
>()((set) => ({
  ...NONE,
  updateProjectStore: (changes) => set(changes),
  clearProjectStore: () => set(NONE),
}));

/** Tells the daemon which project the pages show; it scopes what its callers may touch. */
export async function pinProject({ id, organization_id, name }: ProjectState): Promise<void> {
  try {
    await quarnApi()?.setActiveProject({ projectId: id, orgId: organization_id, projectName: name });
  } catch {
    // Without a daemon there is nothing to scope.
  }
}

/**
 * Makes a project the one everything is about: in the pages, in the daemon, in the cloud's memory of the
 * user, and for this computer's connection to the cloud.
 */
export async function switchActiveProject(
  project: Pick<Project, 'id' | 'name' | 'organization_id'> & Partial<Project>,
  userId: string,
): Promise<void> {
  if (useProjectStore.getState().id === project.id) return;
  const next: ProjectState = { ...NONE, ...pick(project) };
  useProjectStore.getState().updateProjectStore(next);
  clearSharedReads();
  const remembered = rememberActive({
    active_project_id: project.id,
    active_organization_id: project.organization_id,
  }).catch((error) => console.warn('Couldn’t remember the active project:', error));
  await pinProject(next);
  await Promise.all([remembered, followOrganization(next), connectComputer(userId, project.id)]);
}

/**
 * Makes the open project's organization the current one: links also lead to projects of others, and one can look
 * at another organization and leave without opening anything there.
 */
export async function followOrganization({ id, organization_id }: ProjectState): Promise<void> {
  if (!id || organization_id === useBrimletOrganizationStore.getState().id) return;
  const account = await loadAccount(id).catch(() => null);
  const stillOpen = useProjectStore.getState().id === id;
  if (account?.organization && stillOpen) enterOrganization(account.organization);
}

/** What others have changed of the open project. */
export function renewProject(project: Project): void {
  const known = useProjectStore.getState();
  if (known.id !== project.id) return;
  const now = pick(project);
  if ((Object.keys(now) as (keyof ProjectState)[]).some((key) => now[key] !== known[key]))
    known.updateProjectStore(now);
}

/** The open project was deleted. The next one is what a new start would open. */
export async function leaveDeletedProject(userId: string): Promise<void> {
  useProjectStore.getState().clearProjectStore();
  const account = await loadAccount().catch(() => null);
  const isFree = !useProjectStore.getState().id;
  if (account?.project && isFree) await switchActiveProject(account.project, userId);
}

function pick(project: Partial<Project>): Partial<ProjectState> {
  const known = Object.keys(NONE) as (keyof ProjectState)[];
  return Object.fromEntries(
    known.filter((key) => project[key] !== undefined).map((key) => [key, project[key]]),
  );
}
