'use client';

import { useMemo } from 'react';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { appCatalog, type OfferedAppType } from './app-catalog.pure';

/** The kinds of app there are; `stale` while the cloud hasn't said which it offers. */
export function useAppTypeCatalog() {
  const { data, loading } = useQuarnFetch<{ appTypes?: OfferedAppType[] }>('/app-types');
  const offered = data?.appTypes;
  const types = useMemo(() => appCatalog(offered), [offered]);
  return { types, loading, stale: !offered?.length };
}
