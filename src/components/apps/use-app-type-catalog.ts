'use client';

import { useMemo } from 'react';
import { AppTypes } from '@/common/records/app-type';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { appCatalog } from './app-catalog.pure';

/** The kinds of app there are; `stale` while the cloud hasn't said which it offers. */
export function useAppTypeCatalog() {
  const { data, loading } = useQuarnFetch('/app-types', { reads: AppTypes });
  const offered = data?.appTypes;
  const types = useMemo(() => appCatalog(offered), [offered]);
  return { types, loading, stale: !offered?.length };
}
