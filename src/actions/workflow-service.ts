/*
 * Creates the `workflow-service` actions: the getters through `looks`, the canvas update through
 * `changes`.
 */
import { pageActions } from './page-actions';

const { changes, looks } = pageActions('workflow-service');

export const getWorkflowsByProjectId = looks('getWorkflowsByProjectId');
export const getWorkflow = looks('getWorkflow');
export const getWorkflowExecution = looks('getWorkflowExecution');
export const getWorkflowNodeRuns = looks('getWorkflowNodeRuns');
export const getWorkflowNodes = looks('getWorkflowNodes');
export const getNodeType = looks('getNodeType');
export const getWebhookBaseUrl = looks('getWebhookBaseUrl');
/**
 * Besides its name, this one passes the list `['workflows']` and a function that picks
 * `workflowId` out of its argument.
 */
export const updateWorkflowCanvas = changes('updateWorkflowCanvas', ['workflows'], ({ workflowId }) => ({
  workflowId,
}));
