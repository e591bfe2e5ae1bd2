'use client';

import type { AppFolder } from '@/common/apps/app-folder';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

const LOOK_MS = 5_000;

/** Where an app's code lies on this computer, and whether there is any yet; agents write it meanwhile. */
export function useAppFolder(projectId: string, appId: string | null) {
  const { data, reload } = useQuarnFetch<AppFolder[]>(appId ? '/app-folders' : null, {
    query: { project: projectId, webAppId: appId },
    refreshMs: LOOK_MS,
  });
  const folder = data?.find(({ web_app_id }) => web_app_id === appId) ?? null;
  return { folder, isNew: data !== null && !folder?.has_source, reload };
}
