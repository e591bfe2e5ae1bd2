'use client';

import { type ReadOptions, useSharedRead } from '@/src/quarn-client/shared-read';
import type { CloudError } from './cloud-error';

/**
 * Reads something of the cloud for a page and keeps it fresh; everyone with the same key shares it. The key is written
 * like an address: it begins with the family of the actions that change what is read, and names all that the answer
 * depends on. Null: nothing to read now.
 */
export function useCloudRead<T>(key: string | null, read: () => Promise<T>, options?: ReadOptions<T>) {
  return useSharedRead<T, CloudError>(
    key,
    async () => {
      try {
        return { ok: true, data: await read() };
      } catch (error) {
        return { ok: false, error: error as CloudError };
      }
    },
    options,
  );
}
