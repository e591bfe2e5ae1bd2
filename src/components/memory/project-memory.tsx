'use client';

import { useState } from 'react';
import { SegmentedTabs } from '@/src/components/kit';
import { DecisionsPanel } from './decisions-panel';
import { DocsPanel } from './docs-panel';

const VIEWS = [
  { value: 'decisions', label: 'Decisions' },
  { value: 'documents', label: 'Documents' },
] as const;

/** What a project's team works by. */
export function ProjectMemory({
  projectId,
  document,
  decision,
}: {
  projectId: string;
  /** The record that is opened first. */
  document?: string;
  decision?: string;
}) {
  const [view, setView] = useState<(typeof VIEWS)[number]['value']>(document ? 'documents' : 'decisions');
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
        <DecisionsPanel projectId={projectId} first={decision} />
      ) : (
        <DocsPanel projectId={projectId} first={document} />
      )}
    </div>
  );
}
