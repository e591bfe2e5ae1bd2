import { pageActions } from './page-actions';
import type * as server from './server/automations';

export const {
  getAiAutomationsByProjectId,
  createAiAutomation,
  updateAiAutomation,
  deleteAiAutomation,
  getAiAutomationTriggers,
  createAiAutomationTrigger,
  updateAiAutomationTrigger,
  deleteAiAutomationTrigger,
  getTriggerTasks,
  getTriggerEvents,
} = pageActions<typeof server>('automations');
