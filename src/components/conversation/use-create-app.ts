'use client';

import { useCallback, useState } from 'react';
import { AppRecord, type AppWish } from '@/common/records/app';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import type { ProposedApp } from './thread/types';

export interface CreateAppInput extends AppWish {
  projectId: string;
  description?: string;
}

export type CreateAppState =
  | { phase: 'infra' }
  | { phase: 'code'; appId: string }
  | { phase: 'done'; appId: string; localPath: string }
  /** With an id the app exists, and only its folder or its code is missing. */
  | { phase: 'error'; message: string; appId?: string };

interface AppToPrepare {
  projectId: string;
  webAppId: string;
  appName: string;
}

/**
 * Makes the app's folder on this computer, or finds the one it has, and brings the app's code into it. An app that has none
 * yet is only a failure where `needsCode` says so.
 */
export async function prepareFolderOf(
  { projectId, webAppId, appName }: AppToPrepare,
  needsCode = false,
): Promise<{ localPath: string } | { error: string }> {
  const reply = await askDaemon({
    path: '/app-folders/prepare',
    method: 'POST',
    body: { projectId, webAppId, appName },
  });
  const localPath = reply.data?.localPath;
  if (!localPath) {
    return {
      error: reply.error?.message || "The app was added, but its folder on this computer wasn't set up.",
    };
  }
  const seeded = await askDaemon({
    path: '/app-folders/seed',
    method: 'POST',
    body: { projectId, webAppId, localPath, requireSource: needsCode },
  });
  if (seeded.data?.ready || !needsCode) return { localPath };
  const why = seeded.error?.message || seeded.data?.message;
  return { error: why || "The app was added, but its code hasn't reached this computer yet." };
}

/**
 * Adds an app to the project and brings its first code into a folder on this computer, where an agent goes on with it.
 * Answers how it ended; an app whose folder failed is there all the same, and `made` names it for another try.
 */
export async function createApp(
  input: CreateAppInput,
  onProgress: (state: CreateAppState) => void = () => {},
  made?: string,
): Promise<CreateAppState> {
  const end = (state: CreateAppState) => {
    onProgress(state);
    return state;
  };
  let appId = made;
  if (!appId) {
    onProgress({ phase: 'infra' });
    const reply = await askDaemon({ reads: AppRecord, path: '/apps', method: 'POST', body: input });
    appId = reply.data?.id;
    if (!appId) {
      const message =
        reply.error?.message || "Couldn't add the app. Nothing was created, so it's safe to try again.";
      return end({ phase: 'error', message });
    }
  }
  onProgress({ phase: 'code', appId });
  const { projectId, name: appName } = input;
  const folder = await prepareFolderOf({ projectId, webAppId: appId, appName }, true);
  if ('error' in folder) return end({ phase: 'error', appId, message: folder.error });
  return end({ phase: 'done', appId, ...folder });
}

export function useCreateApp() {
  const [state, setState] = useState<CreateAppState | null>(null);
  const create = useCallback((input: CreateAppInput, made?: string) => createApp(input, setState, made), []);
  return { state, create };
}

/** Makes the apps that agents ask for in a conversation. Fails with the reason when none came of it. */
export function useCreateAskedApp(projectId: string) {
  const { reload } = useProjectApps(projectId);
  return async (app: ProposedApp): Promise<void> => {
    const end = await createApp({ projectId, ...app });
    // Its folder is made at the latest when an agent starts to work in it.
    if (!('appId' in end) || !end.appId) throw new Error(end.phase === 'error' ? end.message : undefined);
    reload();
  };
}
