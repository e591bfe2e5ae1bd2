import type { ApiFetchResult } from '@/common/daemon/envelope';
import type { WorkflowTrigger } from '@/common/records/workflow';
import { createWorkflowTrigger } from './workflow-daemon-client';

/** What starts a workflow when it is called; unless told otherwise, at an address of its own. */
export const newWebhook = (workflowId: string, { method = 'POST', path = '', isPublic = false } = {}) => ({
  webhook: {
    method,
    path: path.trim() || `/webhook/${workflowId}`,
    headers: {},
    authentication: false,
    is_public: isPublic,
    body: {},
    query: {},
  },
});

export const addTrigger = (
  workflowId: string,
  trigger: Pick<WorkflowTrigger, 'type' | 'configuration'> & { name?: string },
): Promise<ApiFetchResult<WorkflowTrigger>> =>
  createWorkflowTrigger({ workflowId, payload: { workflow_id: workflowId, ...trigger, enabled: true } });
