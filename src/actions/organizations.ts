import { pageActions } from './page-actions';
import type * as server from './server/organizations';

export const {
  getAllUserOrganizations,
  createOrganization,
  updateOrganization,
  deleteOrganization,
  getQuestionnaire,
  saveQuestionnaire,
  skipQuestionnaire,
} = pageActions<typeof server>('organizations');
