'use client';

import type { AppFolder } from '@/common/records/app-folder';
import type { Deployment } from '@/common/records/deployment';
import { readTime } from '@/common/text/relative-time.pure';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

/** Whether the code on this computer was changed, or put back, after it was last on the test site. */
export function useIsNewerHere(folder: AppFolder | null, deployments: readonly Deployment[] | null): boolean {
  const cwd = folder?.local_path;
  const { data } = useQuarnFetch(cwd && '/undo', { query: { cwd } });
  const built = deployments?.find(({ environment }) => environment === 'preview')?.created_at;
  return readTime(data?.points.at(0)?.at) > readTime(built);
}
