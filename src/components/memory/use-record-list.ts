'use client';

import { useCallback, useEffect, useState } from 'react';
import type { Address } from '@/common/daemon/routes';
import type { RecordPage } from '@/common/records/project-memory';
import type { Schema } from '@/common/records/schema';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import {
  appendPage,
  emptyPaging,
  type PagingState,
  pageParams,
  queryKey,
  type RecordQuery,
  removeRow,
} from './record-paging.pure';

/** Where the daemon lists records page by page. */
export type RecordsPath = Address<
  '/projects/:projectId/documents' | '/projects/:projectId/architecture-decisions'
>;

/** Reads a list of records page after page. What is on screen stays until there is something to put in its place. */
export function useRecordList<Row extends { id: string }>(
  path: RecordsPath,
  reads: Schema<RecordPage<Row>>,
  query: RecordQuery,
) {
  const key = queryKey(query);
  const [kept, setKept] = useState<PagingState<Row>>(() => emptyPaging(key));
  const [place, setPlace] = useState({ key, offset: 0 });
  // Also for who comes back to a filter: its rows are read anew.
  if (place.key !== key) setPlace({ key, offset: 0 });
  const offset = place.key === key ? place.offset : 0;
  // Also with more in view: new records come on top.
  const first = useQuarnFetch(path, { reads, query: pageParams(query, 0) });
  const later = useQuarnFetch(offset > 0 ? path : null, {
    reads,
    query: pageParams(query, offset),
  });
  const { error, loading, refreshing, awaitingApproval, reload } = offset > 0 ? later : first;
  const paging = kept.key === key || loading ? kept : emptyPaging(key);
  const take = useCallback(
    (page: RecordPage<Row> | null) => {
      if (page) setKept((known) => appendPage(known.key === key ? known : emptyPaging(key), key, page));
    },
    [key],
  );
  useEffect(() => take(first.data), [first.data, take]);
  useEffect(() => take(later.data), [later.data, take]);
  return {
    paging,
    error,
    loading,
    awaitingApproval,
    busy: loading || refreshing,
    more: () => setPlace({ key, offset: paging.rows.length }),
    /** From the top, where new records are. */
    restart: () => (offset === 0 ? reload() : setPlace({ key, offset: 0 })),
    remove: (id: string) => setKept((known) => removeRow(known, id)),
  };
}
