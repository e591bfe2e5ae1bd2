'use client';

import { useCloudRead } from '@/src/actions/use-cloud-read';
import type { ReadOptions } from '@/src/quarn-client/shared-read';

/** What an organization's AI work costs. An answer without it is a failure, too. */
export function useUsageRead<T>(
  key: string | null,
  read: () => Promise<T | null>,
  options?: Pick<ReadOptions<T | null>, 'keepsLast'>,
) {
  const { data, loading, reload } = useCloudRead(key && `usage/${key}`, read, options);
  return { data, loading, failed: data === null && !loading && key !== null, retry: reload };
}
