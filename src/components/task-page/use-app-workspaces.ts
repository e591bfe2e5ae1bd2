'use client';

import { useCallback, useEffect, useRef, useState } from 'react';
import { prepareFolderOf } from '@/src/components/conversation/use-create-app';

export interface WorkspaceApp {
  appId: string;
  appName: string;
}

/** Most folders are there already: only what takes longer is worth a word. */
const GRACE_MS = 1_000;

interface State {
  ready: boolean;
  preparing?: string;
  error?: string;
}

/**
 * Makes sure that a task's apps have their folders on this computer, one after another, before work on them starts:
 * agents would otherwise write an app's code into the project's own folder.
 */
export function useAppWorkspaces(
  projectId: string | null | undefined,
  apps: readonly WorkspaceApp[],
): State & {
  /** Ends when nothing is made ready any more, also where that failed. */
  settled: () => Promise<unknown>;
  retry: () => void;
} {
  const [state, setState] = useState<State>({ ready: apps.length === 0 });
  const work = useRef<Promise<unknown>>(null);
  const [attempt, setAttempt] = useState(0);
  const key = apps
    .map(({ appId }) => appId)
    .sort()
    .join('\n');

  // biome-ignore lint/correctness/useExhaustiveDependencies: only another set of apps needs other folders
  useEffect(() => {
    if (!projectId || key === '') return setState({ ready: true });
    let left = false;
    let slow: ReturnType<typeof setTimeout> | undefined;
    setState({ ready: false });
    work.current = (async () => {
      for (const { appId: webAppId, appName } of apps) {
        slow = setTimeout(
          () => setState({ ready: false, preparing: `Getting the folder of ${appName} ready…` }),
          GRACE_MS,
        );
        const made = await prepareFolderOf({ projectId, webAppId, appName });
        clearTimeout(slow);
        if (left) return;
        if ('error' in made) {
          return setState({
            ready: false,
            error: `Couldn’t make a folder for ${appName} on this computer. ${made.error}`,
          });
        }
      }
      setState({ ready: true });
    })();
    return () => {
      left = true;
      clearTimeout(slow);
    };
  }, [projectId, key, attempt]);
  return {
    ...state,
    settled: useCallback(async () => work.current, []),
    retry: () => setAttempt(attempt + 1),
  };
}
