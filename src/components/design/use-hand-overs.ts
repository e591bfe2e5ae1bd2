'use client';

import { useMemo } from 'react';
import type { DesignPage } from '@/common/design/design-records';
import { ConversationArtifact } from '@/common/records/conversation';
import { listOf } from '@/common/records/schema';
import { toDeliverable } from '@/src/components/files/deliverables.pure';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { handOversOf } from './hand-over.pure';

/** Which pages the team has handed over as finished, with the last time. */
export function useHandOvers(pages: readonly DesignPage[], projectId: string) {
  // The request names no project, so rows of other projects are sorted out below; a row without a
  // project_id field is kept.
  const { data } = useQuarnFetch('/project-artifacts', { reads: listOf(ConversationArtifact) });
  return useMemo(() => {
    // Until the rows are read, the list is empty. A row without a promotion time counts from when
    // it was created, and one without either gets an empty time.
    const files = (data ?? [])
      .filter((row) => !('project_id' in row) || row.project_id === projectId)
      .map((row) => ({
        path: toDeliverable(row).path,
        at: row.promoted_at ?? row.created_at ?? '',
        note: row.promoted_note?.trim() ?? '',
      }));
    return handOversOf(pages, files);
  }, [data, pages, projectId]);
}
