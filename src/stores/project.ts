import { create } from 'zustand';
import type { Project } from '@/common/records/project';
import { loadAccount, rememberActive } from '@/src/actions/account';
import { getProjectsByOrganizationId } from '@/src/actions/projects';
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

const remember = (active: Parameters<typeof rememberActive>[0]) =>
  rememberActive(active).catch((error) => console.warn('Couldn’t remember the active project:', error));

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
  const remembered = remember({
    active_project_id: project.id,
    active_organization_id: project.organization_id,
  });
  await pinProject(next);
  await Promise.all([remembered, followOrganization(next), connectComputer(userId, project.id)]);
}

/** The open project's organization is the current one: links also lead to projects of others. */
async function followOrganization({ id, organization_id }: ProjectState): Promise<void> {
  if (!id || organization_id === useBrimletOrganizationStore.getState().id) return;
  const account = await loadAccount(id).catch(() => null);
  const stillOpen = useProjectStore.getState().id === id;
  if (account?.organization && stillOpen) enterOrganization(account.organization);
}

/** By their organizations, the projects that were open when another organization was chosen. */
const left = new Map<string, string>();

/**
 * Goes over to another organization, and so to a project of it: the one that was open there before, else the newest.
 * Without that, everything would still be about a project of the organization that one has left.
 */
export async function switchOrganization(
  organization: Parameters<typeof enterOrganization>[0],
  userId: string,
): Promise<void> {
  const before = useBrimletOrganizationStore.getState();
  const project = useProjectStore.getState();
  enterOrganization(organization);
  if (project.organization_id === organization.id) return;
  const answer = await getProjectsByOrganizationId(organization.id).catch(() => null);
  const isStillWanted =
    useBrimletOrganizationStore.getState().id === organization.id &&
    useProjectStore.getState().id === project.id;
  if (!isStillWanted) return;
  if (!answer) return enterOrganization(before);
  left.set(project.organization_id, project.id);
  const known = answer.data.find(({ id }) => id === left.get(organization.id));
  const next = known ?? answer.data[0];
  if (next) return switchActiveProject(next, userId);
  useProjectStore.getState().clearProjectStore();
  clearSharedReads();
  await remember({ active_project_id: null, active_organization_id: organization.id });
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
