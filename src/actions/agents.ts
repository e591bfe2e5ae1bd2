import { pageActions } from './page-actions';

const { changes, looks } = pageActions('agents');

export const sendEmployeeAiAgentMessage = changes('sendEmployeeAiAgentMessage', ['ai-tasks']);

// Copies of what lies in the workspace of this computer, where pages read it.
export const listCoreApiSubAgents = looks('listCoreApiSubAgents');
export const createCoreApiSubAgent = looks('createCoreApiSubAgent');
export const updateCoreApiSubAgent = looks('updateCoreApiSubAgent');
export const deleteCoreApiSubAgent = looks('deleteCoreApiSubAgent');
