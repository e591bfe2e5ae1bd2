'use client';

import { useState } from 'react';
import { toast } from 'sonner';
import { isAwaitingApproval } from '@/common/daemon/envelope';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

export interface LiveTarget {
  webAppId: string;
  /** The newest one that was ready on the test site when left out. */
  version?: number | string;
}

/** Puts a version that was on the test site in front of the customers; the owner is asked first, by the daemon. */
export function useMakeLive(projectId: string, onChanged: () => void) {
  const call = useQuarnAction();
  /** What the owner is being asked about. */
  const [asking, setAsking] = useState<LiveTarget | null>(null);
  const makeLive = async (target: LiveTarget) => {
    if (asking) return;
    const { webAppId, version } = target;
    const name = version === undefined ? 'The latest version' : `Version ${version}`;
    setAsking(target);
    const reply = await call({
      path: `/projects/${encodeURIComponent(projectId)}/deployments/promote`,
      method: 'POST',
      body: { webAppId, ...(version !== undefined && { version: String(version) }) },
    });
    setAsking(null);
    if (reply.ok) toast.success(`${name} is going live.`);
    else if (isAwaitingApproval(reply)) toast.info('It wasn’t approved, so nothing has changed.');
    else toast.error(reply.error.message || `${name} couldn’t be made live. Try again.`);
    onChanged();
  };
  return { asking, makeLive };
}
