/*
 * Binds the actions for agents' requests by name. The getters go through looks; the two that
 * settle a request go through changes and name the tasks too.
 */
import { pageActions } from './page-actions';

const { changes, looks } = pageActions('ai-requests');

export const getAiRequestsByTaskId = looks('getAiRequestsByTaskId');
export const getAiRequestsByProjectId = looks('getAiRequestsByProjectId');
export const getAiRequestById = looks('getAiRequestById');

// The agent that asked works on, or gives up.
export const respondToAiRequest = changes('respondToAiRequest', ['ai-requests', 'ai-tasks']);
export const cancelAiRequest = changes('cancelAiRequest', ['ai-requests', 'ai-tasks']);
