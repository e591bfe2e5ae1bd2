import { coreApiBaseUrl } from '@/common/service-urls.pure';

/** Base address of the account's backend, without a slash at its end. */
export function coreApiUrl(): string {
  const exact = process.env.BRIMLET_CORE_API_SERVICE_BASE_URL?.trim();
  return (exact || coreApiBaseUrl()).replace(/\/$/, '');
}
