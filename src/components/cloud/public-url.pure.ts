import type { ShipEnvironment } from '@/common/apps/ship-status';
import type { AppRecord } from '@/common/records/app';

/** An app's address in one environment, or the one its customers know when none is meant. */
export function resolvePublicUrl(
  app: Pick<AppRecord, 'previewUrl' | 'productionUrl'> | null | undefined,
  environment?: ShipEnvironment,
): string | null {
  const { previewUrl, productionUrl } = app ?? {};
  if (environment) return (environment === 'production' ? productionUrl : previewUrl) || null;
  return productionUrl || previewUrl || null;
}

export const displayHost = (url: string): string => URL.parse(url)?.host || url;
