'use client';

import { useEffect, useState } from 'react';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import type { SendCall } from './task-send';

export interface WorkspaceApp {
  appId: string;
  appName: string;
}

type Phase = 'refreshing' | 'preparing';

/** How long getting a known folder ready may take before the notice says that it takes longer. */
const REFRESH_GRACE_MS = 4_000;

export function workspaceNotice(appName: string, phase: Phase, isSlow: boolean): string {
  if (phase === 'preparing') return `Making a folder for ${appName} and fetching its code…`;
  return isSlow ? `${appName} is still being brought up to date…` : `Getting ${appName} ready…`;
}

/** Makes an app's folder on this computer and fills it with its code. */
async function setUpAppFolder(
  call: SendCall,
  projectId: string,
  { appId: webAppId, appName }: WorkspaceApp,
  onCreated: () => void,
): Promise<string | null> {
  const prepared = await call<{ localPath?: string; path?: string; created?: boolean }>({
    path: '/app-folders/prepare',
    method: 'POST',
    body: { projectId, webAppId, appName },
  });
  const localPath = prepared.data?.localPath ?? prepared.data?.path;
  if (!localPath) return `Couldn’t make a folder for ${appName} on this computer.`;
  if (prepared.data?.created) onCreated();
  await call({ path: '/app-folders/seed', method: 'POST', body: { projectId, webAppId, localPath } });
  return null;
}

interface State {
  ready: boolean;
  preparing?: string;
  error?: string;
}

/** Gets the folders of a task's apps ready, one after another, before the work on them starts. */
export function useAppWorkspaces(projectId: string | null | undefined, apps: readonly WorkspaceApp[]): State {
  const call = useQuarnAction();
  const [state, setState] = useState<State>({ ready: apps.length === 0 });
  const key = apps
    .map(({ appId }) => appId)
    .sort()
    .join('\n');

  // biome-ignore lint/correctness/useExhaustiveDependencies: only another set of apps needs other folders
  useEffect(() => {
    if (!projectId || key === '') return setState({ ready: true });
    let left = false;
    let slow: ReturnType<typeof setTimeout>;
    const say = (app: WorkspaceApp, phase: Phase, isSlow = false) => {
      if (!left) setState({ ready: false, preparing: workspaceNotice(app.appName, phase, isSlow) });
    };
    void (async () => {
      for (const app of apps) {
        say(app, 'refreshing');
        slow = setTimeout(() => say(app, 'refreshing', true), REFRESH_GRACE_MS);
        const error = await setUpAppFolder(call, projectId, app, () => {
          clearTimeout(slow);
          say(app, 'preparing');
        });
        clearTimeout(slow);
        if (left) return;
        if (error) return setState({ ready: false, error });
      }
      setState({ ready: true });
    })();
    return () => {
      left = true;
      clearTimeout(slow);
    };
  }, [projectId, key, call]);
  return state;
}
