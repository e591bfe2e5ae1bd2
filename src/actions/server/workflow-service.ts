/*
 * Reads and edits workflows, their nodes and connections, and reads their runs, all at the
 * workflow service. Paths start at one root with ids encoded, and requests pass through one
 * sender, which logs them and hands them to cloudRequest with the service's own base address.
 * Nodes and connections are listed and created under their workflow, but deleted by their own id
 * alone.
 */
import { listOf } from '@/common/records/schema';
import {
  CanvasSave,
  NodeRun,
  NodeType,
  Workflow,
  WorkflowConnection,
  WorkflowExecution,
  WorkflowNode,
} from '@/common/records/workflow';
import { workflowServiceUrl } from '@/common/service-urls.pure';
import { type CloudRequest, cloudRequest, pathSegment } from './core-api';

/**
 * Fields go out as they are given; nothing here checks them before the service does.
 */
type Fields = Record<string, unknown>;

const ROOT = '/workflow';
const one = (workflowId: string) => `${ROOT}/${pathSegment(workflowId)}`;

/**
 * NoInfer leaves T to be settled by the options alone, so a function that promises a Workflow but
 * reads another record doesn't compile. Without a record T is unknown, as for the deletes.
 */
async function send<T>(path: string, options: CloudRequest<T> = {}): Promise<NoInfer<T>> {
  // Names only: the parameters of a node hold passwords and keys.
  const fields = options.body ? ` {${Object.keys(options.body).join(', ')}}` : '';
  // Logged before the request, so one that fails shows up too. A body with name and parameters
  // adds " {name, parameters}"; the query isn't logged.
  console.log(`[Workflow Nodes API] ${options.method ?? 'GET'} ${workflowServiceUrl()}${path}${fields}`);
  // The base comes after the spread, so it wins over one given in the options.
  return cloudRequest(path, { ...options, base: workflowServiceUrl() });
}

export function getWorkflowsByProjectId({
  projectId,
  includeDetails = false,
}: {
  projectId: string;
  includeDetails?: boolean;
}): Promise<Workflow[]> {
  // The flag is passed as true or not at all.
  const query = { includeDetails: includeDetails || undefined };
  return send(`${ROOT}/project/${pathSegment(projectId)}`, { query, reads: listOf(Workflow) });
}

export function getWorkflow(workflowId: string): Promise<Workflow> {
  return send(one(workflowId), { reads: Workflow });
}

export function getWorkflowExecution(executionId: string): Promise<WorkflowExecution> {
  return send(`${ROOT}/executions/${pathSegment(executionId)}`, { reads: WorkflowExecution });
}

/** The nodes of a run that worked so far, in their order. */
export function getWorkflowNodeRuns(executionId: string): Promise<NodeRun[]> {
  // The same path as getWorkflowExecution, but with the nodes asked for and the reply read as a
  // list of runs instead of one execution.
  return send(`${ROOT}/executions/${pathSegment(executionId)}`, {
    query: { includeNodes: true },
    reads: listOf(NodeRun),
  });
}

export function getWorkflowNodes(workflowId: string): Promise<WorkflowNode[]> {
  return send(`${one(workflowId)}/nodes`, { reads: listOf(WorkflowNode) });
}

export function getWorkflowNode(nodeId: string): Promise<WorkflowNode> {
  return send(`${ROOT}/nodes/${pathSegment(nodeId)}`, { reads: WorkflowNode });
}

export function createWorkflowNode(workflowId: string, node: Fields): Promise<WorkflowNode> {
  return send(`${one(workflowId)}/nodes`, { reads: WorkflowNode, method: 'POST', body: node });
}

export function updateWorkflowNode(nodeId: string, changes: Fields): Promise<WorkflowNode> {
  return send(`${ROOT}/nodes/${pathSegment(nodeId)}`, {
    reads: WorkflowNode,
    method: 'PATCH',
    body: changes,
  });
}

export function deleteWorkflowNode(nodeId: string): Promise<unknown> {
  return send(`${ROOT}/nodes/${pathSegment(nodeId)}`, { method: 'DELETE' });
}

export function getWorkflowConnections(workflowId: string): Promise<WorkflowConnection[]> {
  return send(`${one(workflowId)}/connections`, { reads: listOf(WorkflowConnection) });
}

export function createWorkflowConnection(
  workflowId: string,
  connection: Fields,
): Promise<WorkflowConnection> {
  return send(`${one(workflowId)}/connections`, {
    reads: WorkflowConnection,
    method: 'POST',
    body: connection,
  });
}

export function deleteWorkflowConnection(connectionId: string): Promise<unknown> {
  return send(`${ROOT}/connections/${pathSegment(connectionId)}`, { method: 'DELETE' });
}

export function getAllNodeTypes(
  filters: { category?: string; provider?: string; includeDeprecated?: boolean; search?: string } = {},
): Promise<NodeType[]> {
  const { category, provider, includeDeprecated, search } = filters;
  // Blank texts and false become undefined, so a form with nothing filled in makes the same query
  // as no filters.
  const query = {
    category: category || undefined,
    provider: provider || undefined,
    includeDeprecated: includeDeprecated || undefined,
    search: search || undefined,
  };
  return send(`${ROOT}/node-types/all`, { query, reads: listOf(NodeType) });
}

/**
 * A blank provider filters nothing and therefore asks for the types of all providers.
 */
export function getAllNodeTypesByProvider(provider: string): Promise<NodeType[]> {
  return getAllNodeTypes({ provider });
}

export function getNodeType(type: string): Promise<NodeType> {
  return send(`${ROOT}/node-types/${pathSegment(type)}`, { reads: NodeType });
}

/** Where calls from outside reach webhooks; the path of one follows. */
export async function getWebhookBaseUrl(): Promise<string> {
  // Makes no request; the address is worked out anew at each call.
  return `${workflowServiceUrl()}/hooks`;
}

/** Saves a batch of edits of the canvas. */
export function updateWorkflowCanvas({
  workflowId,
  payload,
}: {
  workflowId: string;
  payload: Fields;
}): Promise<CanvasSave> {
  // The edits travel in one request, and the reply is read as a CanvasSave, not as the changed
  // workflow.
  return send(`${one(workflowId)}/canvas`, { reads: CanvasSave, method: 'PATCH', body: payload });
}
