import type { ApiFetchResult } from '@/common/daemon/envelope';
import { listOf } from '@/common/records/schema';
import { ExecutionReply, Workflow, type WorkflowNode, WorkflowTrigger } from '@/common/records/workflow';
import { askDaemon, type DaemonRequest } from '@/src/quarn-client/ask-daemon';

/** Workflows as the pages read and change them, through the daemon. No call throws: a failure comes with its reason. */

export type WorkflowParameters = Record<string, unknown>;

async function call<T>(request: DaemonRequest<T>): Promise<ApiFetchResult<T>> {
  const answer = await askDaemon(request);
  if (!answer.ok)
    console.error(`[Quarn Workflow] ${request.method ?? 'GET'} ${request.path} failed:`, answer.error);
  return answer;
}

type Payload<T> = Partial<T> | Record<string, unknown>;

export const getWorkflowById = (workflowId: string) =>
  call({ path: `/workflows/${workflowId}`, query: { includeDetails: 'true' }, reads: Workflow });

export const createWorkflow = ({ projectId, payload }: { projectId: string; payload: Payload<Workflow> }) =>
  call({ path: `/projects/${projectId}/workflows`, method: 'POST', body: payload, reads: Workflow });

export const updateWorkflow = ({ workflowId, payload }: { workflowId: string; payload: Payload<Workflow> }) =>
  call({ path: `/workflows/${workflowId}`, method: 'PUT', body: payload });

export const deleteWorkflow = (workflowId: string) =>
  call({ path: `/workflows/${workflowId}`, method: 'DELETE' });

export const activateWorkflow = (workflowId: string) =>
  call({ path: `/workflows/${workflowId}/activate`, method: 'POST' });

export const deactivateWorkflow = (workflowId: string) =>
  call({ path: `/workflows/${workflowId}/deactivate`, method: 'POST' });

export const addNode = ({ workflowId, payload }: { workflowId: string; payload: Payload<WorkflowNode> }) =>
  call({ path: `/workflows/${workflowId}/nodes`, method: 'POST', body: payload });

export const updateNode = ({ nodeId, payload }: { nodeId: string; payload: Payload<WorkflowNode> }) =>
  call({ path: `/workflows/nodes/${nodeId}`, method: 'PATCH', body: payload });

export const createWorkflowTrigger = (trigger: { workflowId: string; payload: Payload<WorkflowTrigger> }) =>
  call({
    path: `/workflows/${trigger.workflowId}/triggers`,
    method: 'POST',
    reads: WorkflowTrigger,
    body: trigger.payload,
  });

export const getWorkflowTriggers = (workflowId: string) =>
  call({ path: `/workflows/${workflowId}/triggers`, reads: listOf(WorkflowTrigger) });

export const updateWorkflowTrigger = (trigger: { triggerId: string; payload: Payload<WorkflowTrigger> }) =>
  call({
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
  call({
    reads: ExecutionReply,
    path: `/workflows/${workflowId}/execute`,
    method: 'POST',
    query: { wait: String(wait) },
    body: inputData,
  });
