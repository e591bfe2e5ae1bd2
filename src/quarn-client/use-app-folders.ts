'use client';

import { AppFolder } from '@/common/records/app-folder';
import { listOf } from '@/common/records/schema';
import { useQuarnFetch } from './use-quarn';

/** Where the code of a project's apps lies on this computer, if it does. */
export function useAppFolders(projectId: string) {
  const { data } = useQuarnFetch(projectId ? '/app-folders' : null, {
    reads: listOf(AppFolder),
    query: { project: projectId },
  });
  return ({ id }: { id: string }) =>
    data?.find((row) => row.web_app_id === id && row.exists)?.local_path ?? undefined;
}
