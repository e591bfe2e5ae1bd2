'use client';

import { useSearchParams } from 'next/navigation';
import { type MemoryPlace, memoryHref } from '@/src/components/common/page-links.pure';
import { cn, SegmentedTabs } from '@/src/components/kit';
import { DecisionsPanel } from './decisions-panel';
import { DocsPanel } from './docs-panel';

const VIEWS = [
  { value: 'decisions', label: 'Decisions' },
  { value: 'documents', label: 'Documents' },
] as const;

/** What a project's team works by. The address says what is open, so that links, going back and the sidebar lead there. */
export function ProjectMemoryView({ projectId }: { projectId: string }) {
  const address = useSearchParams();
  const document = address.get('document');
  const decision = address.get('decision');
  const view = document || address.get('view') === 'documents' ? 'documents' : 'decisions';
  // The page is the same one: it needs nothing from the page server.
  const go = (place: MemoryPlace) => history.pushState(null, '', memoryHref(projectId, place));
  const views = (
    <SegmentedTabs
      size="sm"
      label="Project memory"
      value={view}
      onChange={(next) => go({ view: next })}
      options={VIEWS}
    />
  );
  return (
    <div className={cn('mx-auto w-full max-w-[56rem] px-8 pb-12', (document || decision) && 'pt-6')}>
      {view === 'decisions' ? (
        <DecisionsPanel
          projectId={projectId}
          views={views}
          first={decision}
          onOpen={(id) => go({ decision: id ?? undefined })}
        />
      ) : (
        <DocsPanel
          projectId={projectId}
          views={views}
          first={document}
          onOpen={(id) => go({ view, document: id ?? undefined })}
        />
      )}
    </div>
  );
}
