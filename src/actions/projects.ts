/*
 * Gives pages the project calls, with each write naming the kinds whose readers must load again.
 */
import { pageActions } from './page-actions';

const { changes, looks } = pageActions('projects');

const ofProject = (projectId: string) => ({ projectId });

export const getProject = looks('getProject');
export const getProjectsByOrganizationId = looks('getProjectsByOrganizationId');
/**
 * Has no ids function, so the announcement goes out with no subject and isn't narrowed to one
 * project.
 */
export const createProject = changes('createProject', ['projects']);
export const updateProjectSettings = changes('updateProjectSettings', ['projects'], ofProject);
export const deleteProject = changes('deleteProject', ['projects', 'apps'], ofProject);
/**
 * The project's id is the second argument here, so ofProject would announce the wrong id. A kind
 * left out of this list would keep showing its old content after a reset.
 */
export const resetProject = changes(
  'resetProject',
  [
    'ai-tasks',
    'cards',
    'conversations',
    'databases',
    'decisions',
    'documents',
    'goals',
    'labels',
    'notes',
    'requirements',
    'results',
    'talk',
    'tasks',
  ],
  (_, projectId) => ({ projectId }),
);
