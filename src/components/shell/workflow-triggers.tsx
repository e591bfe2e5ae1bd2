'use client';

import { useEffect } from 'react';
import { useAuth } from '@/src/auth/auth-context';
import { desktopApi, quarnApi } from '@/src/quarn-client/desktop-api';
import { useBridgeStatus } from '@/src/quarn-client/use-bridge-status';
import { useProjectStore } from '@/src/stores/project';

const TAG = '[Schedule Trigger]';

async function startWorkflow({ workflowId, workflowName }: { workflowId: string; workflowName?: string }) {
  console.log(`${TAG} Fired: "${workflowName}" ${workflowId}`);
  const path = `/workflows/${encodeURIComponent(workflowId)}/execute`;
  try {
    const answer = await quarnApi()?.fetch({ path, method: 'POST', query: { wait: 'false' }, body: {} });
    if (!answer?.ok) throw new Error(answer?.error?.message ?? 'No daemon answered.');
    console.log(`${TAG} Execution started: ${workflowId}`);
  } catch (error) {
    console.error(`${TAG} Failed to start ${workflowId}:`, error);
  }
}

/**
 * Hands the project's schedules to the desktop, which watches the clock, and starts what it says is due.
 * Stands in the frame of the main window alone: the push reaches every window, and each would start it.
 */
export function WorkflowTriggers() {
  const projectId = useProjectStore(({ id }) => id);
  const token = useAuth().session?.access_token;
  const signedIn = useBridgeStatus().status?.isLoggedIn === true;

  useEffect(() => desktopApi()?.onWorkflowTriggerFired(startWorkflow), []);

  useEffect(() => {
    if (token)
      desktopApi()
        ?.workflowSetAuthToken(token)
        .catch(() => {});
  }, [token]);

  // The schedules are read with the computer's sign-in, which follows that of the person.
  useEffect(() => {
    if (projectId && signedIn)
      desktopApi()
        ?.workflowSyncTriggers(projectId)
        .catch(() => {});
  }, [projectId, signedIn]);

  return null;
}
