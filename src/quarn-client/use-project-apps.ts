'use client';

import { useMemo } from 'react';
import type { AppRecord } from '@/common/apps/app-record';
import { sortApps } from '@/common/apps/app-types.pure';
import { useQuarnFetch } from './use-quarn';

/** A project's apps, the primary one first, then what changed last; without a project those of the account. */
export function useProjectApps(projectId: string | null | undefined) {
  const { data, ...state } = useQuarnFetch<AppRecord[]>(
    '/apps',
    projectId ? { query: { project: projectId } } : {},
  );
  const apps = useMemo(
    () => sortApps((data ?? []).filter((app) => !projectId || app.projectId === projectId)),
    [data, projectId],
  );
  return { apps, ...state };
}
