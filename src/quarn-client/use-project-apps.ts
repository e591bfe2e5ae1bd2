'use client';

import { useEffect, useMemo } from 'react';
import { sortApps } from '@/common/apps/app-types.pure';
import { AppRecord } from '@/common/records/app';
import { listOf } from '@/common/records/schema';
import { recallApps, rememberLastApps } from './last-apps';
import { useDeployProgress } from './use-progress';
import { useQuarnAvailable, useQuarnFetch } from './use-quarn';

/** A project's apps, the primary one first, then what changed last; without a project those of the account. */
export function useProjectApps(projectId: string | null | undefined) {
  const { data, ...state } = useQuarnFetch('/apps', {
    reads: listOf(AppRecord),
    query: projectId ? { project: projectId } : undefined,
  });
  const { reload } = state;
  const deploy = useDeployProgress(projectId ?? null);
  // A publish that ended gives an app its address, and another state.
  useEffect(() => {
    if (deploy?.terminal) reload();
  }, [deploy, reload]);
  const available = useQuarnAvailable();
  useEffect(() => {
    if (data && projectId) rememberLastApps(projectId, data);
  }, [data, projectId]);
  const apps = useMemo(() => {
    const known = data ?? (available && projectId ? recallApps(projectId) : null);
    return sortApps((known ?? []).filter((app) => !projectId || app.projectId === projectId));
  }, [available, data, projectId]);
  return { apps, ...state };
}
