import { pageActions } from './page-actions';
import type * as server from './server/projects';

export const {
  getProject,
  getProjectsByOrganizationId,
  createProject,
  updateProjectSettings,
  deleteProject,
  resetProject,
} = pageActions<typeof server>('projects');
