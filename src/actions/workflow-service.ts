import { pageActions } from './page-actions';
import type * as server from './server/workflow-service';

export type { NodeType, Workflow, WorkflowExecution, WorkflowNodeRun } from './server/workflow-service';

export const {
  getWorkflowsByProjectId,
  getWorkflow,
  getWorkflowExecution,
  getWorkflowNodeRuns,
  getWorkflowNodes,
  getWorkflowNode,
  createWorkflowNode,
  updateWorkflowNode,
  deleteWorkflowNode,
  getWorkflowConnections,
  createWorkflowConnection,
  deleteWorkflowConnection,
  getAllNodeTypes,
  getAllNodeTypesByProvider,
  getNodeType,
  getWebhookBaseUrl,
  updateWorkflowCanvas,
} = pageActions<typeof server>('workflow-service');
