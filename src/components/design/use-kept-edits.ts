'use client';

import { useCallback, useMemo, useRef, useState } from 'react';
import type { Unsaved } from './edit-history.pure';
import { editsFrom, type PageEdits } from './page-edits.pure';

export interface KeptEdits {
  /** As they are drawn. */
  edits: PageEdits;
  /** As they are now, for what happens between two drawings. */
  now: () => PageEdits;
  change: (make: (edits: PageEdits) => PageEdits) => void;
}

const keyOf = (projectId: string) => `brimlet.design.unsaved:${projectId}`;

/** The edits of a project's pages. What their files don't have yet is kept from one visit to the next. */
export function useKeptEdits(projectId: string): KeptEdits {
  const [edits, show] = useState(() => editsFrom(readUnsaved(projectId)));
  const latest = useRef(edits);
  const change = useCallback(
    (make: (edits: PageEdits) => PageEdits) => {
      const { unsaved } = latest.current;
      latest.current = make(latest.current);
      show(latest.current);
      if (latest.current.unsaved !== unsaved) keepUnsaved(projectId, latest.current.unsaved);
    },
    [projectId],
  );
  return useMemo(() => ({ edits, now: () => latest.current, change }), [edits, change]);
}

function readUnsaved(projectId: string): Unsaved {
  try {
    return JSON.parse(localStorage.getItem(keyOf(projectId)) ?? '{}') as Unsaved;
  } catch {
    return {};
  }
}

function keepUnsaved(projectId: string, unsaved: Unsaved): void {
  try {
    if (Object.keys(unsaved).length > 0) localStorage.setItem(keyOf(projectId), JSON.stringify(unsaved));
    else localStorage.removeItem(keyOf(projectId));
  } catch {
    // They stay for as long as the board is open.
  }
}
