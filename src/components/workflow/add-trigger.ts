import type { ApiFetchResult } from '@/common/daemon/envelope';
import type { WorkflowTrigger } from '@/common/records/workflow';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { createWorkflowTrigger } from './workflow-daemon-client';

/** This computer's clock reads anew what it has to start, and leaves out what is switched off. */
export const syncSchedules = (projectId: string) =>
  void desktopApi()
    ?.workflowSyncTriggers(projectId)
    .catch(() => {});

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

export async function addTrigger(
  projectId: string,
  workflowId: string,
  trigger: Pick<WorkflowTrigger, 'type' | 'configuration'> & { name?: string },
): Promise<ApiFetchResult<WorkflowTrigger>> {
  const payload = { workflow_id: workflowId, ...trigger, enabled: true };
  const created = await createWorkflowTrigger({ workflowId, payload });
  if (created.ok && trigger.type === 'schedule') syncSchedules(projectId);
  return created;
}
