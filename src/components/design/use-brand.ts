'use client';

import { useMemo } from 'react';
import type { BusinessSettings } from '@/src/components/business/business-records';
import type { ImageBrand } from '@/src/components/common/image-generation.pure';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

/** A project's brand as its business details have it. */
export function useBrand(projectId: string) {
  const path = `/projects/${encodeURIComponent(projectId)}/business-settings`;
  const { data: settings, error, loading, reload } = useQuarnFetch<BusinessSettings | null>(path);
  const brand = useMemo<ImageBrand | null>(() => {
    const colors = Object.entries(settings?.brand_colors ?? {})
      .filter(([, value]) => typeof value === 'string' && value.trim())
      .map(([role, value]) => ({ role, value }));
    const style = typeof settings?.brand_description === 'string' ? settings.brand_description : '';
    return colors.length > 0 || style ? { colors, style } : null;
  }, [settings]);
  return { settings, brand, error, loading, reload };
}
