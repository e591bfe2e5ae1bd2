'use client';

import { useState } from 'react';
import { listOf, type Schema } from '@/common/records/schema';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

const PAGE_SIZE = 25;

/** Where the daemon answers what is asked about a project's business. */
export const businessPath = (projectId: string, ...parts: string[]) =>
  ['/projects', projectId, ...parts].map((part, at) => (at ? encodeURIComponent(part) : part)).join('/');

const NOTHING: never[] = [];

/** All records of one kind, with what their table has to know about the reading. */
export function useRecords<Row>(path: string | null, row: Schema<Row>, query?: Record<string, unknown>) {
  const read = useQuarnFetch(path, { reads: listOf(row), query });
  const { loading, refreshing, awaitingApproval, reload } = read;
  return {
    all: (read.data ?? NOTHING) as readonly Row[],
    reload,
    reading: {
      loading,
      refreshing,
      awaitingApproval,
      error: read.error?.message ?? null,
      onRefresh: reload,
    },
  };
}

/** The page of a list that is shown. When its last record is gone, the page before it takes its place. */
export function usePage<Row>(all: readonly Row[]) {
  const [wanted, onPageChange] = useState(0);
  const last = Math.max(0, Math.ceil(all.length / PAGE_SIZE) - 1) * PAGE_SIZE;
  const offset = Math.min(wanted, last);
  return {
    rows: all.slice(offset, offset + PAGE_SIZE),
    total: all.length,
    offset,
    pageSize: PAGE_SIZE,
    onPageChange,
  };
}
