/*
 * Binds the actions for agents' tasks by name and passes on the type TaskHead. The getters go
 * through looks, creating and cancelling through changes.
 */
import { pageActions } from './page-actions';

export type { TaskHead } from './server/ai-agent-tasks';

const { changes, looks } = pageActions('ai-agent-tasks');

export const getAiAgentTasksByProjectId = looks('getAiAgentTasksByProjectId');
export const getTaskHeads = looks('getTaskHeads');
export const getAiAgentTaskById = looks('getAiAgentTaskById');
export const getAiAgentTaskSteps = looks('getAiAgentTaskSteps');
export const getAiAgentTaskArtifacts = looks('getAiAgentTaskArtifacts');
export const getAiAgentTaskHistory = looks('getAiAgentTaskHistory');
export const getAiAgentTaskHistoryWithSteps = looks('getAiAgentTaskHistoryWithSteps');
export const createAiAgentTask = changes('createAiAgentTask', ['ai-tasks']);
/**
 * Names the same pair as answering or cancelling a request does in ai-requests.ts.
 */
export const cancelAiAgentTask = changes('cancelAiAgentTask', ['ai-tasks', 'ai-requests']);
