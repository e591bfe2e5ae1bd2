'use client';

import { useEffect, useMemo } from 'react';
import type { RecordPage } from '@/common/records/project-memory';
import type { Schema } from '@/common/records/schema';
import { useKeptState } from '@/src/components/common/kept-state';
import type { RecordQuery } from './record-paging.pure';
import { type RecordsPath, useRecordList } from './use-record-list';
import { useProjectRecordTags } from './use-record-tags';

const TYPING_MS = 250;

/** One kind of a project's records, found by words, tags and what else the list can be narrowed to. */
export function useRecordSearch<Row extends { id: string; labels: string[] }>(
  projectId: string,
  path: RecordsPath,
  reads: Schema<RecordPage<Row>>,
) {
  // Whoever opens a record and comes back goes on in what they had found.
  const [search, setSearch] = useKeptState('search', '');
  const [query, setQuery] = useKeptState<RecordQuery>('query', {});
  const list = useRecordList(path, reads, query);
  const { rows } = list.paging;
  const tagging = useProjectRecordTags(
    projectId,
    // The one that is picked can be taken away again, also when nothing has it any more.
    useMemo(
      () => [...rows.map(({ labels }) => labels), query.label ? [query.label] : []],
      [rows, query.label],
    ),
  );
  useEffect(() => {
    const q = search.trim() || undefined;
    if (q === query.q) return;
    const timer = setTimeout(() => setQuery({ ...query, q }), TYPING_MS);
    return () => clearTimeout(timer);
  }, [search, query, setQuery]);
  return { list, ...tagging, search, setSearch, query, setQuery };
}
