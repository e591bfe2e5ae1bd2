'use client';

import type { ReactNode } from 'react';
import { to } from '@/common/daemon/routes';
import { TableSummary } from '@/common/records/database';
import { listOf } from '@/common/records/schema';
import { StorageTotals, StoredObjects } from '@/common/records/stored-object';
import { isWorkflowActive, Workflow } from '@/common/records/workflow';
import { formatFileSize } from '@/common/text/byte-size.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { Skeleton } from '@/src/components/kit';
import { type QuarnFetchState, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { LibraryRow } from './library-card';

/**
 * `count` is missing whenever `body` is a sentence or a placeholder instead of a list.
 */
interface CardSummary {
  body: ReactNode;
  count?: string;
}

interface Row {
  id: string;
  primary: string;
  secondary?: string;
}

/**
 * Limits the rows of a card and is also sent as `latest`, so no more files are asked for than can
 * be shown.
 */
const SHOWN = 5;

/**
 * Adds a plain "s" for everything but 1, so `one` must be a noun with a regular plural: "1 row",
 * "0 rows".
 */
const countOf = (total: number, one: string) => `${total.toLocaleString()} ${total === 1 ? one : `${one}s`}`;

/** What a card says while there is nothing to list; null when there is. */
function sentenceFor(
  { data, error, loading, awaitingApproval }: QuarnFetchState<unknown>,
  noun: string,
  empty: string,
  count: number,
): ReactNode {
  // Loading and failing matter only while there is no data; once there is some, the list stays up
  // through a new read or an error. Waiting for approval comes before the error and replaces the
  // list even when data is known.
  if (loading && !data) return <Skeleton className="h-16 w-full" />;
  if (awaitingApproval) return 'Waiting for your approval.';
  if (error && !data) return `Couldn't load ${noun}.`;
  return count === 0 ? empty : null;
}

/**
 * `total` may be larger than the number of rows handed in: with 5 files read and 120 stored, the
 * last line says "and 115 more".
 */
function List({ rows, total }: { rows: readonly Row[]; total: number }) {
  const shown = rows.slice(0, SHOWN);
  return (
    <ul>
      {shown.map(({ id, ...row }) => (
        <LibraryRow key={id} {...row} />
      ))}
      {total > shown.length ? (
        <li className="pt-1 text-faint text-xs">and {(total - shown.length).toLocaleString()} more</li>
      ) : null}
    </ul>
  );
}

export function useTablesSummary(projectId: string | null): CardSummary {
  const read = useQuarnFetch(projectId && to('/projects/:projectId/db/tables', { projectId }), {
    reads: listOf(TableSummary),
  });
  const tables = read.data ?? [];
  const sentence = sentenceFor(read, 'tables', 'No tables yet.', tables.length);
  if (sentence) return { body: sentence };
  const rows = tables.map(({ table_name, row_count }) => ({
    id: table_name,
    primary: table_name,
    secondary: row_count === null ? undefined : countOf(row_count, 'row'),
  }));
  return { count: countOf(tables.length, 'table'), body: <List rows={rows} total={tables.length} /> };
}

/** The last part of a key; slashes at its end name a folder. */
export const fileLabel = (key: string): string => {
  const path = key.replace(/\/+$/, '');
  return path.split('/').at(-1) || path;
};

/**
 * Makes two requests, one for the latest files and one for the totals. Only the first decides
 * whether the card shows a list.
 */
export function useFilesSummary(projectId: string | null): CardSummary {
  const read = useQuarnFetch(projectId && to('/projects/:projectId/storage/hierarchy', { projectId }), {
    query: { latest: SHOWN },
    reads: StoredObjects,
  });
  const { data: totals } = useQuarnFetch(
    projectId && to('/projects/:projectId/storage/stats', { projectId }),
    { reads: StorageTotals },
  );
  // `toSorted` leaves the fetched data as it is. A date that can't be read counts as 0 and goes to
  // the end; NaN in the comparison would spoil the order.
  const files = (read.data?.files ?? []).toSorted(
    (a, b) => (readTime(b.lastModified) || 0) - (readTime(a.lastModified) || 0),
  );
  const sentence = sentenceFor(read, 'files', 'No files yet.', files.length);
  if (sentence) return { body: sentence };
  // Until the totals are there, or if they never come, the files that were read are counted
  // instead and the size is left out.
  const total = totals?.totalFiles ?? files.length;
  const totalSize = totals?.totalSize ?? null;
  const rows = files.map(({ key, size }) => ({
    id: key,
    primary: fileLabel(key),
    secondary: formatFileSize(size),
  }));
  return {
    count: countOf(total, 'file') + (totalSize === null ? '' : ` · ${formatFileSize(totalSize)}`),
    body: <List rows={rows} total={total} />,
  };
}

export function useAutomationsSummary(projectId: string | null): CardSummary {
  const read = useQuarnFetch(projectId ? '/workflows' : null, {
    reads: listOf(Workflow),
    query: { project: projectId },
  });
  const workflows = read.data ?? [];
  // Approval is set to false here, so this card never says that it waits for one.
  const sentence = sentenceFor(
    { ...read, awaitingApproval: false },
    'automations',
    'Nothing runs on its own yet.',
    workflows.length,
  );
  if (sentence) return { body: sentence };
  const active = workflows.filter(isWorkflowActive).length;
  const rows = workflows.map((workflow) => ({
    id: workflow.id,
    primary: workflow.name,
    secondary: isWorkflowActive(workflow) ? 'Active' : 'Paused',
  }));
  // With 2 of 5 active it says "2 active", with none "5 paused". An empty list has already
  // returned above, so "0 paused" can't appear.
  return {
    count: active > 0 ? `${active} active` : `${workflows.length} paused`,
    body: <List rows={rows} total={workflows.length} />,
  };
}
