import { type Account, BrimletUser, Organization } from '@/common/records/account';
import { Project, ProjectPage } from '@/common/records/project';
import { listOf } from '@/common/records/schema';
import { CloudError } from '@/src/actions/cloud-error';
import { cloudRequest, pathSegment } from './core-api';

/**
 * Everything the frame needs to stand: the user, where they are, and what they last worked on. A project
 * that a window already shows stays open as long as it exists.
 */
export async function loadAccount(openProjectId?: string): Promise<Account> {
  const [user, organizations] = await Promise.all([
    cloudRequest('/users/me', { reads: BrimletUser }),
    cloudRequest('/organizations', { reads: listOf(Organization) }),
  ]);
  const active = organizations.find(({ id }) => id === user.active_organization_id);
  const wanted = [openProjectId, user.active_project_id];
  const project = await firstProject(wanted, active ?? organizations[0]);
  const home = organizations.find(({ id }) => id === project?.organization_id);
  return { user, organization: home ?? active ?? organizations[0] ?? null, project };
}

async function firstProject(
  wanted: (string | null | undefined)[],
  organization?: Organization,
): Promise<Project | null> {
  for (const id of wanted) {
    if (!id) continue;
    try {
      return await cloudRequest(`/projects/${pathSegment(id)}`, { reads: Project });
    } catch (error) {
      // It may have been deleted from another computer.
      if (!(error instanceof CloudError) || error.status !== 404) throw error;
    }
  }
  if (!organization) return null;
  const path = `/organizations/${pathSegment(organization.id)}/projects`;
  return (await cloudRequest(path, { reads: ProjectPage, query: { limit: 1 } })).data[0] ?? null;
}

/** Remembers where the user is, so that their next window opens there. */
export async function rememberActive(active: {
  active_organization_id?: string | null;
  active_project_id?: string | null;
}): Promise<void> {
  await cloudRequest('/users/me', { method: 'PATCH', body: active });
}

export async function updateUser(changes: { full_name?: string; image_url?: string }): Promise<BrimletUser> {
  return cloudRequest('/users/me', { reads: BrimletUser, method: 'PATCH', body: changes });
}
