'use client';

import { useEffect, useMemo, useState } from 'react';
import type { RecordPage } from '@/common/records/project-memory';
import type { Schema } from '@/common/records/schema';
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
  const [search, setSearch] = useState('');
  const [query, setQuery] = useState<RecordQuery>({});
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
    const timer = setTimeout(() => {
      const q = search.trim() || undefined;
      setQuery((known) => (known.q === q ? known : { ...known, q }));
    }, TYPING_MS);
    return () => clearTimeout(timer);
  }, [search]);
  return { list, ...tagging, search, setSearch, query, setQuery };
}
