'use client';

import type { ApiFetchRequest, ApiFetchResult } from '@/common/daemon/envelope';
import { useQuarnFetch } from './use-quarn';

interface Folder {
  path: string;
  /** It was made just now. */
  created: boolean;
}

const request = (projectId: string) => ({ path: '/app-folders/project', query: { projectId } });

/** The project's folder on this computer, which is made in the background where there is none yet. */
export function useEnsureProjectFolder(projectId: string | null | undefined) {
  const { data, error, loading, reload } = useQuarnFetch<Folder>(
    projectId ? '/app-folders/project' : null,
    projectId ? { query: request(projectId).query } : {},
  );
  return { path: data?.path ?? null, error, loading, reload };
}

/** The same for a single use, right before the folder is needed. */
export async function getOrCreateProjectWorkspacePath(
  call: <T>(request: ApiFetchRequest) => Promise<ApiFetchResult<T>>,
  projectId: string,
): Promise<string | null> {
  const reply = await call<Folder>(request(projectId));
  return reply.data?.path ?? null;
}
