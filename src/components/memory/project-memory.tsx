'use client';

import { useState } from 'react';
import { memoryHref } from '@/src/components/common/page-links.pure';
import { cn, SegmentedTabs } from '@/src/components/kit';
import { DecisionsPanel } from './decisions-panel';
import { DocsPanel } from './docs-panel';

const VIEWS = [
  { value: 'decisions', label: 'Decisions' },
  { value: 'documents', label: 'Documents' },
] as const;

/** The record that is open. */
interface RecordAt {
  document?: string;
  decision?: string;
}

/** What a project's team works by. */
export function ProjectMemory({ projectId, document, decision }: RecordAt & { projectId: string }) {
  const [view, setView] = useState<(typeof VIEWS)[number]['value']>(document ? 'documents' : 'decisions');
  const [at, setAt] = useState<RecordAt>({ document, decision });
  // Whoever loads the page anew is where they were.
  const stay = (record: RecordAt) => {
    setAt(record);
    history.replaceState(null, '', memoryHref(projectId, record));
  };
  const views = (
    <SegmentedTabs size="sm" label="Project memory" value={view} onChange={setView} options={VIEWS} />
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
          onOpen={(id) => stay({ document: id ?? undefined })}
        />
      )}
    </div>
  );
}
