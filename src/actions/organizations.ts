/*
 * Gives pages the organization calls; the three that create, update or delete one announce it
 * after the server has answered, the others stay silent.
 */
import { pageActions } from './page-actions';

const { changes, looks } = pageActions('organizations');

export const getAllUserOrganizations = looks('getAllUserOrganizations');
export const getQuestionnaire = looks('getQuestionnaire');
export const saveQuestionnaire = looks('saveQuestionnaire');
export const skipQuestionnaire = looks('skipQuestionnaire');
export const createOrganization = changes('createOrganization', ['account']);
export const updateOrganization = changes('updateOrganization', ['account']);
/**
 * Takes two kinds, so a success sends two announcements, and a failure sends none.
 */
export const deleteOrganization = changes('deleteOrganization', ['account', 'projects']);
