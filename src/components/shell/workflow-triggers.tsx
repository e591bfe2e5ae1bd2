'use client';

import { useEffect } from 'react';
import type { WorkflowTriggerFired } from '@/common/channels/workspace';
import { useAuth } from '@/src/auth/auth-context';
import { desktopApi, quarnApi } from '@/src/quarn-client/desktop-api';
import { useBridgeStatus } from '@/src/quarn-client/use-bridge-status';
import { useProjectStore } from '@/src/stores/project';

const TAG = '[Schedule Trigger]';

/** How long a window keeps others from starting what it started: they hear of it at the same moment. */
const CLAIM_MS = 10_000;

/** Every window hears that a workflow is due. The first to claim it starts it. */
function claimAndStart(fired: WorkflowTriggerFired): void {
  const claim = `workflow ${fired.triggerId} ${fired.timestamp}`;
  void navigator.locks.request(claim, { ifAvailable: true }, async (own) => {
    if (!own) return;
    await startWorkflow(fired);
    await new Promise((done) => setTimeout(done, CLAIM_MS));
  });
}

async function startWorkflow({ workflowId, workflowName }: WorkflowTriggerFired) {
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

/** Hands the project's schedules to the desktop, which watches the clock, and starts what it says is due. */
export function WorkflowTriggers() {
  const projectId = useProjectStore(({ id }) => id);
  const token = useAuth().session?.access_token;
  const signedIn = useBridgeStatus().status?.isLoggedIn === true;

  useEffect(() => desktopApi()?.onWorkflowTriggerFired(claimAndStart), []);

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
