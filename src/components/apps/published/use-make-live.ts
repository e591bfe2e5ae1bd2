'use client';

import { useState } from 'react';
import { to } from '@/common/daemon/routes';
import { toldChange } from '@/src/components/records/cloud-calls';
import { askDaemon } from '@/src/quarn-client/ask-daemon';

export interface LiveTarget {
  webAppId: string;
  /** The newest one that was ready on the test site when left out. */
  version?: number | string;
}

/** Puts a version that was on the test site in front of the customers; the owner is asked first, by the daemon. */
export function useMakeLive(projectId: string, onChanged: () => void) {
  /** What the owner is being asked about. */
  const [asking, setAsking] = useState<LiveTarget | null>(null);
  const makeLive = async (target: LiveTarget) => {
    if (asking) return;
    const { webAppId, version } = target;
    setAsking(target);
    await toldChange(
      askDaemon({
        path: to('/projects/:projectId/deployments/promote', { projectId }),
        method: 'POST',
        body: { webAppId, ...(version !== undefined && { version: String(version) }) },
      }),
      {
        done: `Promoting ${version === undefined ? 'latest' : `v${version}`}…`,
        failed: `Failed to make ${version === undefined ? 'the latest version' : `v${version}`} live.`,
      },
    );
    setAsking(null);
    onChanged();
  };
  return { asking, makeLive };
}
