'use client';

import { type SharedReadOptions, useSharedRead } from '@/src/quarn-client/shared-read';
import type { CloudError } from './cloud-error';

/**
 * Reads something of the cloud for a page and keeps it fresh; everyone with the same key shares it. The key is written
 * like an address, and names all that the answer depends on. Null: nothing to read now.
 */
export const useCloudRead = <T>(key: string | null, read: () => Promise<T>, options: SharedReadOptions<T>) =>
  useSharedRead<T, CloudError>(key, read, options);
