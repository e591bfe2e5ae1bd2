import type { ApiFetchRequest, ApiFetchResult } from '@/common/daemon/envelope';
import { askDaemon } from '@/src/quarn-client/ask-daemon';

/** Workflows as the pages read and change them, through the daemon. No call throws: a failure comes with its reason. */

export type WorkflowParameters = Record<string, unknown>;

export interface WorkflowNode {
  id: string;
  /** What people see, and what references to its output name. */
  name: string;
  /** The `name` of a `NodeType`. */
  node_type: string;
  position_x: number;
  position_y: number;
  parameters: WorkflowParameters | null;
}

interface WorkflowConnection {
  id: string;
  /** A node, or a trigger. */
  source_node_id: string;
  target_node_id: string;
  source_output: string;
  target_input: string;
}

export interface WorkflowTrigger {
  id: string;
  workflow_id: string;
  /** The pages make "schedule", "webhook" and "app_event". */
  type: string;
  name?: string | null;
  enabled?: boolean;
  /** An object, or the same as JSON text: `triggerConfiguration` reads both. */
  configuration: unknown;
}

export interface Workflow {
  id: string;
  name: string;
  description?: string | null;
  status?: string;
  /** "computer_use" can't be run from here. */
  workflow_type?: string;
  project_id?: string;
  version?: string;
  updated_at?: string;
  nodes?: WorkflowNode[];
  connections?: WorkflowConnection[];
  triggers?: WorkflowTrigger[];
}

export interface WorkflowExecution {
  id: string;
  workflow_id: string;
  workflow_name?: string | null;
  /** "pending", "running", "success", "error", "cancelled" or "timeout". */
  status: string;
  mode?: string | null;
  trigger_type?: string | null;
  input?: unknown;
  output?: unknown;
  error?: string | null;
  started_at: string;
  duration_ms?: number | null;
}

export interface NodeRun {
  id: string;
  /** The order in which the nodes ran. */
  execution_order: number;
  node_id: string;
  node_name: string;
  node_type: string;
  status: string;
  input?: unknown;
  output?: unknown;
  error?: string | null;
  duration_ms?: number | null;
}

/** The run, or why there is none. */
export type ExecutionReply = Partial<WorkflowExecution> & { message?: string };

export interface NodeType {
  id: string;
  name: string;
  display_name: string;
  description?: string | null;
  category?: string | null;
  provider?: string | null;
  output_schema?: unknown;
}

async function call<T>(request: ApiFetchRequest): Promise<ApiFetchResult<T>> {
  const answer = await askDaemon<T>(request);
  if (!answer.ok)
    console.error(`[Quarn Workflow] ${request.method ?? 'GET'} ${request.path} failed:`, answer.error);
  return answer;
}

type Payload<T> = Partial<T> | Record<string, unknown>;

export const getWorkflowById = (workflowId: string) =>
  call<Workflow>({ path: `/workflows/${workflowId}`, query: { includeDetails: 'true' } });

export const createWorkflow = ({ projectId, payload }: { projectId: string; payload: Payload<Workflow> }) =>
  call<Workflow>({ path: `/projects/${projectId}/workflows`, method: 'POST', body: payload });

export const updateWorkflow = ({ workflowId, payload }: { workflowId: string; payload: Payload<Workflow> }) =>
  call<Workflow>({ path: `/workflows/${workflowId}`, method: 'PUT', body: payload });

export const deleteWorkflow = (workflowId: string) =>
  call({ path: `/workflows/${workflowId}`, method: 'DELETE' });

export const activateWorkflow = (workflowId: string) =>
  call<Workflow>({ path: `/workflows/${workflowId}/activate`, method: 'POST' });

export const deactivateWorkflow = (workflowId: string) =>
  call<Workflow>({ path: `/workflows/${workflowId}/deactivate`, method: 'POST' });

export const addNode = ({ workflowId, payload }: { workflowId: string; payload: Payload<WorkflowNode> }) =>
  call<WorkflowNode>({ path: `/workflows/${workflowId}/nodes`, method: 'POST', body: payload });

export const updateNode = ({ nodeId, payload }: { nodeId: string; payload: Payload<WorkflowNode> }) =>
  call<WorkflowNode>({ path: `/workflows/nodes/${nodeId}`, method: 'PATCH', body: payload });

export const createWorkflowTrigger = (trigger: { workflowId: string; payload: Payload<WorkflowTrigger> }) =>
  call<WorkflowTrigger>({
    path: `/workflows/${trigger.workflowId}/triggers`,
    method: 'POST',
    body: trigger.payload,
  });

export const getWorkflowTriggers = (workflowId: string) =>
  call<WorkflowTrigger[]>({ path: `/workflows/${workflowId}/triggers` });

export const updateWorkflowTrigger = (trigger: { triggerId: string; payload: Payload<WorkflowTrigger> }) =>
  call<WorkflowTrigger>({
    path: `/workflows/triggers/${trigger.triggerId}`,
    method: 'PUT',
    body: trigger.payload,
  });

export const deleteWorkflowTrigger = (triggerId: string) =>
  call({ path: `/workflows/triggers/${triggerId}`, method: 'DELETE' });

/** Runs a workflow. With `wait` the answer comes when the run is over, else as soon as it has started. */
export const triggerWorkflowExecution = ({
  workflowId,
  inputData = {},
  wait = true,
}: {
  workflowId: string;
  inputData?: unknown;
  wait?: boolean;
}) =>
  call<ExecutionReply>({
    path: `/workflows/${workflowId}/execute`,
    method: 'POST',
    query: { wait: String(wait) },
    body: inputData,
  });
