/*
 * Declares the HTTP calls about workflows as one table, keyed by method and path, with colon
 * segments for the parts that vary. Each entry is a chain that begins with `shows`, `changes` or
 * `looks` and may go on to name the query keys it asks for, the body it takes and the reply it
 * relays. Where a workflow, node or trigger is taken, a constant map goes along that names fields
 * of the body by dotted path.
 */
import type {
  ExecutionReply,
  NodeRun,
  NodeType,
  Workflow,
  WorkflowExecution,
  WorkflowNode,
  WorkflowTrigger,
} from '@/common/records/workflow';
import { changes, looks, shows } from './line';

const IN_NODE = { id: null, 'parameters.connected_account_id': 'connection' } as const;
const IN_TRIGGER = {
  id: null,
  workflow_id: 'workflow',
  'configuration.app_event.connected_account_id': 'connection',
} as const;
/**
 * Repeats the connection and workflow entries of the two maps above under `nodes.` and
 * `triggers.`, because here nodes and triggers come nested in the body. The maps are written out
 * separately, so a path added to one does not reach the others.
 */
const IN_WORKFLOW = {
  id: null,
  'connections.source_node_id': null,
  'connections.target_node_id': null,
  'nodes.parameters.connected_account_id': 'connection',
  'triggers.workflow_id': 'workflow',
  'triggers.configuration.app_event.connected_account_id': 'connection',
} as const;

/**
 * The type arguments are gone at run time; only the strings and maps passed as values remain.
 * Running a workflow is listed under 'executions', although its path lies under `/workflows`.
 */
export const workflowsLines = {
  // workflow
  'GET /workflows': shows('workflows').asks<'project' | 'includeDetails'>().relays<Workflow[]>(),
  'GET /workflows/node-types/all': looks().relays<NodeType[]>(),
  'GET /node-types/:name': looks().relays<NodeType>(),
  'GET /projects/:projectId/executions': shows('executions').asks<'limit'>().relays<WorkflowExecution[]>(),
  'POST /projects/:projectId/workflows': changes('workflows')
    .takes<Partial<Workflow>>(IN_WORKFLOW)
    .unmasked()
    .relays<Workflow>(),
  'GET /workflows/:workflowId': shows('workflows').asks<'includeDetails'>().relays<Workflow>(),
  'PUT /workflows/:workflowId': changes('workflows')
    .takes<Partial<Workflow>>(IN_WORKFLOW)
    .unmasked()
    .relays<Workflow>(),
  'DELETE /workflows/:workflowId': changes('workflows'),
  'POST /workflows/:workflowId/activate': changes('workflows'),
  'POST /workflows/:workflowId/deactivate': changes('workflows'),
  'POST /workflows/:workflowId/nodes': changes('workflows').takes<Partial<WorkflowNode>>(IN_NODE).unmasked(),
  'POST /workflows/:workflowId/connections': changes('workflows'),
  'GET /workflows/:workflowId/triggers': shows('workflows').relays<WorkflowTrigger[]>(),
  'POST /workflows/:workflowId/triggers': changes('workflows')
    .takes<Partial<WorkflowTrigger>>(IN_TRIGGER)
    .unmasked()
    .relays<WorkflowTrigger>(),
  'GET /workflows/:workflowId/executions': shows('executions').asks<'limit'>().relays<WorkflowExecution[]>(),
  'POST /workflows/:workflowId/execute': changes('executions')
    .asks<'wait'>()
    // What the workflow begins with is whatever its maker wants it to be.
    .takes<unknown>()
    .unmasked()
    .relays<ExecutionReply>(),
  'PATCH /workflows/nodes/:nodeId': changes('workflows').takes<Partial<WorkflowNode>>(IN_NODE).unmasked(),
  'DELETE /workflows/nodes/:nodeId': changes('workflows'),
  // With `includeNodes` what each of its nodes did.
  'GET /executions/:executionId': shows('executions')
    .asks<'includeNodes'>()
    .relays<WorkflowExecution | NodeRun[]>(),
  'PUT /workflows/triggers/:triggerId': changes('workflows')
    .takes<Partial<WorkflowTrigger>>(IN_TRIGGER)
    .unmasked(),
  'DELETE /workflows/triggers/:triggerId': changes('workflows'),
};
