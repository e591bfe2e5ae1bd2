'use client';

import { type RefreshMs, useSharedRead } from '@/src/quarn-client/shared-read';
import type { CloudError } from './cloud-error';

/**
 * Reads something of the cloud for a page and keeps it fresh; everyone with the same key shares it. The key
 * names the action and all that its answer depends on. Null: nothing to read now.
 */
export function useCloudRead<T>(
  key: string | null,
  read: () => Promise<T>,
  refreshMs?: RefreshMs<T>,
  alsoHidden?: boolean,
) {
  return useSharedRead<T, CloudError>(
    key === null ? null : `cloud ${key}`,
    async () => {
      try {
        return { ok: true, data: await read() };
      } catch (error) {
        return { ok: false, error: error as CloudError };
      }
    },
    refreshMs,
    alsoHidden,
  );
}
