/*
 * Sends each request about workflows, their nodes, triggers and executions to the daemon. A
 * function builds its path with `to`, hands it to `askDaemon` with the method and body, and passes
 * the promise through `logged`. Where a caller uses the record that comes back, `reads` names its
 * schema. Nothing is kept between calls, so a caller that changes something has to update or
 * reread its own copy.
 */
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { to } from '@/common/daemon/routes';
import { listOf } from '@/common/records/schema';
import {
  ExecutionReply,
  Workflow,
  WorkflowExecution,
  type WorkflowNode,
  WorkflowTrigger,
} from '@/common/records/workflow';
import { askDaemon } from '@/src/quarn-client/ask-daemon';

/** Workflows as the pages read and change them, through the daemon. No call throws: a failure comes with its reason. */

export type WorkflowParameters = Record<string, unknown>;

/**
 * Notes a failure in the console and returns the answer unchanged, so callers still have to look
 * at `ok`. It catches nothing itself and relies on `askDaemon` to resolve failed requests too.
 */
async function logged<T>(request: Promise<ApiFetchResult<T>>): Promise<ApiFetchResult<T>> {
  const answer = await request;
  if (!answer.ok) console.error('[Quarn Workflow] A request failed:', answer.error);
  return answer;
}

/**
 * The same path serves reading, changing and deleting; only the method differs.
 */
const one = (workflowId: string) => to('/workflows/:workflowId', { workflowId });

export const getWorkflowById = (workflowId: string) =>
  logged(askDaemon({ path: one(workflowId), query: { includeDetails: 'true' }, reads: Workflow }));

export const createWorkflow = ({ projectId, payload }: { projectId: string; payload: Partial<Workflow> }) => {
  const path = to('/projects/:projectId/workflows', { projectId });
  return logged(askDaemon({ path, method: 'POST', body: payload, reads: Workflow }));
};

export const updateWorkflow = ({ workflowId, payload }: { workflowId: string; payload: Partial<Workflow> }) =>
  logged(askDaemon({ path: one(workflowId), method: 'PUT', body: payload }));

export const deleteWorkflow = (workflowId: string) =>
  logged(askDaemon({ path: one(workflowId), method: 'DELETE' }));

export const activateWorkflow = (workflowId: string) =>
  logged(askDaemon({ path: to('/workflows/:workflowId/activate', { workflowId }), method: 'POST' }));

export const deactivateWorkflow = (workflowId: string) =>
  logged(askDaemon({ path: to('/workflows/:workflowId/deactivate', { workflowId }), method: 'POST' }));

export const addNode = ({ workflowId, payload }: { workflowId: string; payload: Partial<WorkflowNode> }) => {
  const path = to('/workflows/:workflowId/nodes', { workflowId });
  return logged(askDaemon({ path, method: 'POST', body: payload }));
};

/**
 * The path names the node alone, so the workflow's id isn't needed, unlike when adding one.
 */
export const updateNode = ({ nodeId, payload }: { nodeId: string; payload: Partial<WorkflowNode> }) => {
  const path = to('/workflows/nodes/:nodeId', { nodeId });
  return logged(askDaemon({ path, method: 'PATCH', body: payload }));
};

/**
 * For creating and listing. Changing or deleting a trigger goes by its own id instead.
 */
const triggersOf = (workflowId: string) => to('/workflows/:workflowId/triggers', { workflowId });

export const createWorkflowTrigger = (trigger: { workflowId: string; payload: Partial<WorkflowTrigger> }) =>
  logged(
    askDaemon({
      path: triggersOf(trigger.workflowId),
      method: 'POST',
      body: trigger.payload,
      reads: WorkflowTrigger,
    }),
  );

/**
 * `listOf` because the answer is an array of triggers, each read with the same schema that
 * `createWorkflowTrigger` uses for one.
 */
export const getWorkflowTriggers = (workflowId: string) =>
  logged(askDaemon({ path: triggersOf(workflowId), reads: listOf(WorkflowTrigger) }));

export const updateWorkflowTrigger = (trigger: { triggerId: string; payload: Partial<WorkflowTrigger> }) => {
  const path = to('/workflows/triggers/:triggerId', { triggerId: trigger.triggerId });
  return logged(askDaemon({ path, method: 'PUT', body: trigger.payload }));
};

export const deleteWorkflowTrigger = (triggerId: string) =>
  logged(askDaemon({ path: to('/workflows/triggers/:triggerId', { triggerId }), method: 'DELETE' }));

export const getWorkflowExecutions = (workflowId: string) => {
  const path = to('/workflows/:workflowId/executions', { workflowId });
  return logged(askDaemon({ path, reads: listOf(WorkflowExecution) }));
};

/** Runs a workflow. With `wait` the answer comes when the run is over, else as soon as it has started. */
export const triggerWorkflowExecution = ({
  workflowId,
  inputData = {},
  wait = true,
}: {
  workflowId: string;
  /**
   * Sent as the whole body. Only undefined becomes the empty object; null is passed on as it is.
   */
  inputData?: unknown;
  /**
   * Travels in the query as the text `true` or `false`. Left out, it means waiting for the end of
   * the run.
   */
  wait?: boolean;
}) =>
  logged(
    askDaemon({
      path: to('/workflows/:workflowId/execute', { workflowId }),
      method: 'POST',
      query: { wait: String(wait) },
      body: inputData,
      reads: ExecutionReply,
    }),
  );
