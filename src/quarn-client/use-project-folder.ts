'use client';

import { askDaemon } from './ask-daemon';
import { useQuarnFetch } from './use-quarn';

/** The project's folder on this computer, which is made in the background where there is none yet. */
export function useEnsureProjectFolder(projectId: string | null | undefined) {
  const { data, error, loading, reload } = useQuarnFetch(projectId && '/app-folders/project', {
    query: { projectId },
  });
  return { path: data?.path ?? null, error, loading, reload };
}

/** The same for a single use, right before the folder is needed. */
export async function getOrCreateProjectWorkspacePath(projectId: string): Promise<string | null> {
  const reply = await askDaemon({ path: '/app-folders/project', query: { projectId } });
  return reply.data?.path ?? null;
}
