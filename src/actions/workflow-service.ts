import { pageActions } from './page-actions';
import type * as server from './server/workflow-service';

export const {
  getWorkflowsByProjectId,
  getWorkflow,
  getWorkflowExecution,
  getWorkflowNodeRuns,
  getWorkflowNodes,
  getNodeType,
  getWebhookBaseUrl,
  updateWorkflowCanvas,
} = pageActions<typeof server>('workflow-service');
