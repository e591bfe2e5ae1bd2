/*
 * Binds the actions for automations and their triggers by name. Getters go through looks, the
 * others through changes, where triggers name the same 'automations' as the automations
 * themselves.
 */
import { pageActions } from './page-actions';

const { changes, looks } = pageActions('automations');

export const getAiAutomationsByProjectId = looks('getAiAutomationsByProjectId');
export const getAiAutomationTriggers = looks('getAiAutomationTriggers');
export const getTriggerTasks = looks('getTriggerTasks');
export const getTriggerEvents = looks('getTriggerEvents');
/**
 * The input spells its project as project_id, so this renames it: { project_id: 'p1' } gives {
 * projectId: 'p1' }.
 */
export const createAiAutomation = changes(
  'createAiAutomation',
  ['automations'],
  ({ project_id: projectId }) => ({ projectId }),
);
export const updateAiAutomation = changes('updateAiAutomation', ['automations']);
export const deleteAiAutomation = changes('deleteAiAutomation', ['automations']);
export const createAiAutomationTrigger = changes('createAiAutomationTrigger', ['automations']);
export const updateAiAutomationTrigger = changes('updateAiAutomationTrigger', ['automations']);
export const deleteAiAutomationTrigger = changes('deleteAiAutomationTrigger', ['automations']);
