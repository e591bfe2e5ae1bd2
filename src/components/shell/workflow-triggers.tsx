'use client';

import { useEffect } from 'react';
import type { WorkflowTriggerFired } from '@/common/channels/workspace';
import { useAuth } from '@/src/auth/auth-context';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useBridgeStatus } from '@/src/quarn-client/use-bridge-status';
import { useProjectStore } from '@/src/stores/project';

const TAG = '[Schedule Trigger]';

/** Every window hears that a workflow is due. The first to claim it starts it. */
async function claimAndStart({ triggerId, timestamp, workflowId, workflowName }: WorkflowTriggerFired) {
  const isOurs = await desktopApi()
    ?.workflowClaimFiring(triggerId, timestamp)
    .catch(() => false);
  if (!isOurs) return;
  console.log(`${TAG} Fired: "${workflowName}" ${workflowId}`);
  const path = `/workflows/${encodeURIComponent(workflowId)}/execute`;
  try {
    const query = { wait: 'false', trigger: triggerId };
    const answer = await askDaemon({ path, method: 'POST', query, body: {} });
    if (!answer.ok) throw new Error(answer.error.message);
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

  useEffect(() => desktopApi()?.onWorkflowTriggerFired((fired) => void claimAndStart(fired)), []);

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
