import { changes, looks, shows } from './line';

export const workflowsLines = {
  // workflow
  'GET /workflows': shows('workflows'),
  'GET /workflows/node-types/all': looks(),
  'GET /node-types/:name': looks(),
  'GET /projects/:projectId/executions': shows('executions'),
  'POST /projects/:projectId/workflows': changes('workflows'),
  'GET /workflows/:workflowId': shows('workflows'),
  'PUT /workflows/:workflowId': changes('workflows'),
  'DELETE /workflows/:workflowId': changes('workflows'),
  'POST /workflows/:workflowId/activate': changes('workflows'),
  'POST /workflows/:workflowId/deactivate': changes('workflows'),
  'POST /workflows/:workflowId/nodes': changes('workflows'),
  'POST /workflows/:workflowId/connections': changes('workflows'),
  'GET /workflows/:workflowId/triggers': shows('workflows'),
  'POST /workflows/:workflowId/triggers': changes('workflows'),
  'GET /workflows/:workflowId/executions': shows('executions'),
  'POST /workflows/:workflowId/execute': changes('executions'),
  'PATCH /workflows/nodes/:nodeId': changes('workflows'),
  'DELETE /workflows/nodes/:nodeId': changes('workflows'),
  'GET /executions/:executionId': shows('executions'),
  'PUT /workflows/triggers/:triggerId': changes('workflows'),
  'DELETE /workflows/triggers/:triggerId': changes('workflows'),
};
