'use client';

import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import type { BusinessConfig, BusinessSettings } from './business-records';
import { businessPath } from './records/use-records';

/** What the project was set up as; a project that never was has no record. */
export function useBusinessConfig(projectId: string) {
  const path = projectId ? businessPath(projectId, 'business-config') : null;
  const { data, loading, error, reload } = useQuarnFetch<BusinessConfig | null>(path);
  return { data, loading, error, reload, hasBusinessConfig: data !== null };
}

/** Its brand and contact details. Whoever reloads them does it for every part of the page that shows them. */
export const useBusinessProfile = (projectId: string) =>
  useQuarnFetch<BusinessSettings | null>(projectId ? businessPath(projectId, 'business-settings') : null);
