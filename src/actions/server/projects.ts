/*
 * Reads, lists, creates, changes, resets and deletes projects, and creates apps in them, through
 * the backend. Failed requests throw to the caller, except in `createAppRecord`, which returns
 * them as a value. Only the reset checks the user's access here before it sends anything.
 */
import { Project, ProjectPage } from '@/common/records/project';
import { thrownInWords } from '@/common/text/error-message.pure';
import { assertUserCanAccessProject } from '@/src/auth/project-access';
import { cloudRequest, pathSegment } from './core-api';

type Fields = Record<string, unknown>;

export function getProject(projectId: string): Promise<Project> {
  return cloudRequest(`/projects/${pathSegment(projectId)}`, { reads: Project });
}

export function getProjectsByOrganizationId(
  organizationId: string,
  { page = 1, limit = 50, search }: { page?: number; limit?: number; search?: string } = {},
): Promise<ProjectPage> {
  // An empty search becomes undefined and so stays out of the address. Page and limit are sent
  // even when the caller names neither, as 1 and 50.
  return cloudRequest(`/organizations/${pathSegment(organizationId)}/projects`, {
    reads: ProjectPage,
    query: { page, limit, search: search || undefined },
  });
}

export function createProject(project: {
  organization_id: string;
  user_id: string;
  name: string;
}): Promise<Project> {
  // `project` is spread last, so a field of the same name in it wins over these defaults.
  const body = { is_operation_task: false, is_enable_cloud: true, project_type: 'web', ...project };
  // Several reasons for a refusal are joined by a comma here: `['a', 'b']` reads `a, b` and not
  // `a. b`.
  return cloudRequest('/projects', { reads: Project, method: 'POST', body, between: ', ' });
}

export function updateProjectSettings(
  projectId: string,
  changes: Partial<
    Pick<Project, 'name' | 'description' | 'image_url' | 'default_provider' | 'default_model'>
  >,
): Promise<Project> {
  return cloudRequest(`/projects/${pathSegment(projectId)}`, {
    reads: Project,
    method: 'PATCH',
    body: changes,
  });
}

export function deleteProject(projectId: string): Promise<unknown> {
  return cloudRequest(`/projects/${pathSegment(projectId)}`, { method: 'DELETE' });
}

/** Empties a project, or one section of it. */
export async function resetProject(
  userId: string,
  projectId: string,
  { section, platform }: { section?: string; platform?: string } = {},
): Promise<unknown> {
  // Must stay ahead of the request and be awaited: if it throws, nothing is emptied.
  await assertUserCanAccessProject(userId, projectId);
  return cloudRequest(`/projects/${pathSegment(projectId)}/reset`, {
    method: 'POST',
    body: {},
    query: { section, platform },
  });
}

/** Creates an app in a project. A refusal comes back as `error`, for the dialog that asked. */
export async function createAppRecord({
  projectId,
  payload,
}: {
  userId: string;
  projectId: string;
  payload: Fields;
}): Promise<unknown> {
  try {
    // The `await` is needed: a bare returned promise would reject past the `catch`, and the dialog
    // would get an exception instead of `error`.
    return await cloudRequest(`/projects/${pathSegment(projectId)}/web-apps`, {
      method: 'POST',
      body: payload,
    });
  } catch (error) {
    return { error: { message: thrownInWords(error) } };
  }
}
