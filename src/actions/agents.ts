import { pageActions } from './page-actions';
import type * as server from './server/agents';

export type { SubAgentResult } from './server/agents';

export const {
  createEmployeeAiAgent,
  listEmployeeAiAgents,
  getEmployeeAiAgent,
  updateEmployeeAiAgent,
  deleteEmployeeAiAgent,
  sendEmployeeAiAgentMessage,
  getEmployeeAiAgentEnvs,
  saveEmployeeAiAgentEnv,
  deleteEmployeeAiAgentEnv,
  createEmployeeAiAgentTask,
  createCoreApiSubAgent,
  updateCoreApiSubAgent,
  deleteCoreApiSubAgent,
  listCoreApiSubAgents,
} = pageActions<typeof server>('agents');
