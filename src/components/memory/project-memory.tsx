'use client';

import { useState } from 'react';
import { type MemoryPlace, memoryHref } from '@/src/components/common/page-links.pure';
import { cn, SegmentedTabs } from '@/src/components/kit';
import { DecisionsPanel } from './decisions-panel';
import { DocsPanel } from './docs-panel';

const VIEWS = [
  { value: 'decisions', label: 'Decisions' },
  { value: 'documents', label: 'Documents' },
] as const;

/** What a project's team works by. */
export function ProjectMemoryView({ projectId, ...first }: MemoryPlace & { projectId: string }) {
  const [at, setAt] = useState(first);
  const view = at.document || at.view === 'documents' ? 'documents' : 'decisions';
  // Whoever loads the page anew is where they were.
  const stay = (place: MemoryPlace) => {
    setAt(place);
    history.replaceState(null, '', memoryHref(projectId, place));
  };
  const views = (
    <SegmentedTabs
      size="sm"
      label="Project memory"
      value={view}
      onChange={(next) => stay({ view: next })}
      options={VIEWS}
    />
  );
  return (
    <div className={cn('mx-auto w-full max-w-[56rem] px-8 pb-12', (at.document || at.decision) && 'pt-6')}>
      {view === 'decisions' ? (
        <DecisionsPanel
          projectId={projectId}
          views={views}
          first={at.decision}
          onOpen={(id) => stay({ decision: id ?? undefined })}
        />
      ) : (
        <DocsPanel
          projectId={projectId}
          views={views}
          first={at.document}
          onOpen={(id) => stay({ view, document: id ?? undefined })}
        />
      )}
    </div>
  );
}
