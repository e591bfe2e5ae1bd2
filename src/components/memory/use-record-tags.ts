'use client';

import { useMemo } from 'react';
import { to } from '@/common/daemon/routes';
import { labelColor } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

export interface RecordTag {
  name: string;
  color: string;
}

/** The project's tags, and those that only its loaded records have. */
export function useProjectRecordTags(
  projectId: string,
  used: readonly (readonly string[])[],
): { tags: RecordTag[]; colorForTag: (name: string) => string } {
  const { data } = useQuarnFetch(to('/projects/:projectId/labels', { projectId }));
  // `used` has to keep its identity between renders, as useRecordSearch ensures with its own
  // useMemo, or the map is built anew each time.
  return useMemo(() => {
    const known = new Map<string, RecordTag>();
    const add = (given: string, color?: string | null) => {
      const name = given.trim();
      if (name) known.set(name.toLocaleLowerCase(), { name, color: labelColor(name, color) });
    };
    // The project's tags go in first, so that a record's spelling can replace theirs under the
    // same lower-case key and still take over their colour.
    for (const { name, color } of data ?? []) add(name, color);
    // Records are found by a tag as they spell it.
    for (const name of used.flat()) add(name, known.get(name.trim().toLocaleLowerCase())?.color);
    return {
      tags: [...known.values()].sort((a, b) => a.name.localeCompare(b.name)),
      // A name that is not in the map gets the colour labelColor gives it.
      colorForTag: (name) => known.get(name.trim().toLocaleLowerCase())?.color ?? labelColor(name),
    };
  }, [data, used]);
}
