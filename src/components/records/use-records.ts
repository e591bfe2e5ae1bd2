'use client';

import { useState } from 'react';
import type { BusinessRecords } from '@/common/business/business-records';
import { type Address, to } from '@/common/daemon/routes';
import { listOf, type Schema } from '@/common/records/schema';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import type { BusinessRecord } from './record-body.pure';
import type { WriteReply } from './use-write';

const PAGE_SIZE = 25;

/** Records that lie in no other one. */
export type RecordList = Exclude<BusinessRecords, `${string}/:${string}`>;

/** Adds a record, or changes the one with that id. */
export function saveRecord(
  projectId: string,
  list: RecordList,
  recordId: string | undefined,
  body: BusinessRecord,
): Promise<WriteReply> {
  if (!recordId)
    return askDaemon({ path: to(`/projects/:projectId/${list}`, { projectId }), method: 'POST', body });
  const path = to(`/projects/:projectId/${list}/:recordId`, { projectId, recordId });
  return askDaemon({ path, method: 'PATCH', body });
}

const NOTHING: never[] = [];

/** All records of one kind, with what their table has to know about the reading. */
export function useRecords<Row extends { id: string }>(
  path: Address<`/projects/:projectId/${BusinessRecords}`> | '' | null,
  row: Schema<Row>,
  query?: { status?: string; mode?: string },
) {
  const read = useQuarnFetch(path, { reads: listOf(row), query });
  const { loading, refreshing, awaitingApproval, reload } = read;
  return {
    all: (read.data ?? NOTHING) satisfies readonly Row[],
    /** Only then does one that isn't there not exist. */
    isRead: read.data !== null,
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
