'use client';

import { useEffect, useMemo } from 'react';
import type { AppRecord } from '@/common/apps/app-record';
import { sortApps } from '@/common/apps/app-types.pure';
import { useDeployProgress } from './use-progress';
import { useQuarnFetch } from './use-quarn';

/** A project's apps, the primary one first, then what changed last; without a project those of the account. */
export function useProjectApps(projectId: string | null | undefined) {
  const { data, ...state } = useQuarnFetch<AppRecord[]>(
    '/apps',
    projectId ? { query: { project: projectId } } : {},
  );
  const { reload } = state;
  const deploy = useDeployProgress(projectId ?? null);
  // A publish that ended gives an app its address, and another state.
  useEffect(() => {
    if (deploy?.terminal) reload();
  }, [deploy, reload]);
  const apps = useMemo(
    () => sortApps((data ?? []).filter((app) => !projectId || app.projectId === projectId)),
    [data, projectId],
  );
  return { apps, ...state };
}
