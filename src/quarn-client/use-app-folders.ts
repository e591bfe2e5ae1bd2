'use client';

import type { AppFolder } from '@/common/apps/app-folder';
import { useQuarnFetch } from './use-quarn';

/** Where the code of a project's apps lies on this computer, if it does. */
export function useAppFolders(projectId: string) {
  const { data } = useQuarnFetch<AppFolder[]>(projectId ? '/app-folders' : null, {
    query: { project: projectId },
  });
  return ({ id }: { id: string }) =>
    data?.find((row) => row.web_app_id === id && row.exists)?.local_path ?? undefined;
}
