import { pageActions } from './page-actions';
import type * as server from './server/agents';

export const {
  sendEmployeeAiAgentMessage,
  createCoreApiSubAgent,
  updateCoreApiSubAgent,
  deleteCoreApiSubAgent,
  listCoreApiSubAgents,
} = pageActions<typeof server>('agents');
