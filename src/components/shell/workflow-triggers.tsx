'use client';

import { useEffect } from 'react';
import { useAuth } from '@/src/auth/auth-context';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useBridgeStatus } from '@/src/quarn-client/use-bridge-status';
import { useProjectStore } from '@/src/stores/project';

/** Schedules run while their project is open: with none open, those of the last one rest. */
async function watch(projectId: string): Promise<void> {
  const desktop = desktopApi();
  if (projectId) await desktop?.workflowSyncTriggers(projectId);
  else
    for (const { triggerId } of (await desktop?.workflowGetTriggerStatus()) ?? [])
      await desktop?.workflowUnregisterTrigger(triggerId);
}

/** Hands the project's schedules to the desktop, which watches the clock and starts what is due. */
export function WorkflowTriggers() {
  const projectId = useProjectStore(({ id }) => id);
  const token = useAuth().session?.access_token;
  const signedIn = useBridgeStatus().status?.isLoggedIn === true;

  useEffect(() => {
    if (token)
      desktopApi()
        ?.workflowSetAuthToken(token)
        .catch(() => {});
  }, [token]);

  // The schedules are read with the computer's sign-in, which follows that of the person.
  useEffect(() => {
    if (signedIn) void watch(projectId).catch(() => {});
  }, [projectId, signedIn]);

  return null;
}
