import { pageActions } from './page-actions';
import type * as server from './server/workflow-service';

export type { NodeType } from './server/workflow-service';

export const {
  getWorkflowsByProjectId,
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
  updateWorkflowCanvas,
} = pageActions<typeof server>('workflow-service');
