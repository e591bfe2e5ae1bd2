'use client';

import { useEffect, useState } from 'react';
import type { DeployProgressEvent, LogProgressEvent } from '@/common/channels/quarn';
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

type LogLine = LogProgressEvent['entries'][number];

/** A project's log as it is written, its last lines only. */
export function useLogStream(projectId: string | null, maxLines = 500): LogLine[] {
  const [lines, setLines] = useState<LogLine[]>([]);
  useEffect(() => {
    setLines([]);
    if (!projectId) return;
    return quarnApi()?.onLogProgress((event) => {
      if (event.projectId === projectId) setLines((known) => [...known, ...event.entries].slice(-maxLines));
    });
  }, [projectId, maxLines]);
  return lines;
}
