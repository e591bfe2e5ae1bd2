'use client';

import { useEffect, useState } from 'react';
import type { DeployProgressEvent, LogProgressEvent } from '@/common/channels/quarn';
import type { BuildLogLine } from '@/common/records/deployment';
import { quarnApi } from './desktop-api';

/** The latest news of a project's deploys, or of one app's; null before the first. */
export function useDeployProgress(projectId: string | null, webAppId?: string): DeployProgressEvent | null {
  const [latest, setLatest] = useState<DeployProgressEvent | null>(null);
  useEffect(() => {
    setLatest(null);
    if (!projectId) return;
    return quarnApi()?.onDeployProgress((event) => {
      if (event.projectId === projectId && (!webAppId || event.webAppId === webAppId)) setLatest(event);
    });
  }, [projectId, webAppId]);
  return latest;
}

export type LogSource = Partial<Pick<LogProgressEvent, 'webAppId' | 'environment'>>;

/** What a project's apps print while one is being published, or only one of them: each line as it is pushed. */
export function useLogStream(
  projectId: string | null,
  { webAppId, environment }: LogSource = {},
  maxLines = 500,
): BuildLogLine[] {
  const [lines, setLines] = useState<BuildLogLine[]>([]);
  useEffect(() => {
    setLines([]);
    if (!projectId) return;
    return quarnApi()?.onLogProgress((event) => {
      if (event.projectId !== projectId) return;
      if (webAppId && event.webAppId !== webAppId) return;
      if (environment && event.environment !== environment) return;
      setLines((known) => [...known, ...event.entries].slice(-maxLines));
    });
  }, [projectId, webAppId, environment, maxLines]);
  return lines;
}
