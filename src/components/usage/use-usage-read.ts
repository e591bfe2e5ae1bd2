'use client';

import { useCloudRead } from '@/src/actions/use-cloud-read';
import type { SharedReadOptions } from '@/src/quarn-client/shared-read';

/** What an organization's AI work costs. */
export function useUsageRead<T>(
  key: string | null,
  read: () => Promise<T>,
  options?: Pick<SharedReadOptions<T>, 'keepsLast'>,
) {
  const { data, loading, reload } = useCloudRead(key && `usage/${key}`, read, {
    about: { kind: 'usage' },
    ...options,
  });
  // Data that is still there outweighs a failed read, and a null key means that nothing was asked
  // for, so neither counts as failed.
  return { data, loading, failed: data === null && !loading && key !== null, retry: reload };
}
