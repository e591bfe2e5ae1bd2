'use client';

import { useState } from 'react';
import { to } from '@/common/daemon/routes';
import { BusinessConfig, BusinessSettings } from '@/common/records/business';
import { useQuarnAvailable, useQuarnFetch } from '@/src/quarn-client/use-quarn';

/**
 * What the project was set up as; a project that never was has no record. `loading` tells of the first answer alone: what
 * is open on the page stays when everything is read anew.
 */
export function useBusinessConfig(projectId: string) {
  const available = useQuarnAvailable();
  const path = projectId && to('/projects/:projectId/business-config', { projectId });
  const { data, loading, error, reload } = useQuarnFetch(path, { reads: BusinessConfig });
  const [answered, setAnswered] = useState(false);
  if (available && !loading && !answered) setAnswered(true);
  const hasBusinessConfig = data !== null;
  return {
    data,
    error,
    reload,
    loading: loading && !answered,
    hasBusinessConfig,
    /** Known not to be set up, not merely unread. */
    missing: available && !loading && !error && !hasBusinessConfig,
  };
}

/** Its brand and contact details. Whoever reloads them does it for every part of the page that shows them. */
export const useBusinessProfile = (projectId: string) =>
  useQuarnFetch(projectId && to('/projects/:projectId/business-settings', { projectId }), {
    reads: BusinessSettings,
  });
