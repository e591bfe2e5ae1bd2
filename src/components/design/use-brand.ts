'use client';

import { useMemo } from 'react';
import { to } from '@/common/daemon/routes';
import { BusinessSettings, brandColors } from '@/common/records/business';
import type { ImageBrand } from '@/src/components/common/image-generation.pure';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

/** A project's brand as its business details have it. */
export function useBrand(projectId: string) {
  const path = to('/projects/:projectId/business-settings', { projectId });
  const { data: settings, error, loading, reload } = useQuarnFetch(path, { reads: BusinessSettings });
  const brand = useMemo<ImageBrand | null>(() => {
    const colors = brandColors(settings);
    // Settings that aren't read yet, or a description that isn't text, count as no style.
    const style = typeof settings?.brand_description === 'string' ? settings.brand_description : '';
    // One of the two is enough: a description without colours still gives a brand, with an empty
    // list of colours. With neither, the answer is null, so callers needn't look for an empty
    // brand.
    return colors.length > 0 || style ? { colors, style } : null;
  }, [settings]);
  return { settings, brand, error, loading, reload };
}
