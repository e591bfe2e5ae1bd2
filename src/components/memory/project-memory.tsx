'use client';

import { useState } from 'react';
import { memoryHref } from '@/src/components/common/page-links.pure';
import { SegmentedTabs } from '@/src/components/kit';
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
  return (
    <div className="mx-auto w-full max-w-[56rem] px-8 pt-6 pb-12">
      <SegmentedTabs
        label="Project memory"
        value={view}
        onChange={setView}
        options={VIEWS}
        className="mb-5"
      />
      {view === 'decisions' ? (
        <DecisionsPanel
          projectId={projectId}
          first={at.decision}
          onOpen={(id) => stay({ decision: id ?? undefined })}
        />
      ) : (
        <DocsPanel
          projectId={projectId}
          first={at.document}
          onOpen={(id) => stay({ document: id ?? undefined })}
        />
      )}
    </div>
  );
}
