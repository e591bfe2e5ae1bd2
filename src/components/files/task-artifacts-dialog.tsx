'use client';

import { LayoutGrid, List } from 'lucide-react';
import { useMemo, useState } from 'react';
import type { TaskArtifact } from '@/common/records/ai-agent-task';
import { Modal, SegmentedChoice } from '@/src/components/kit';
import { ARTIFACT_FILTERS, filterArtifacts, groupByDay, type TaskArtifactFilter } from './artifact-days.pure';
import { ArtifactItem } from './artifact-item';

/** Every file of a task, by day and narrowed by kind. */
export function TaskArtifactsDialog({
  artifacts,
  onClose,
}: {
  /**
   * Should keep its identity while nothing changes, because both memos below compare it by
   * reference and a new array makes them filter everything again.
   */
  artifacts: readonly TaskArtifact[];
  onClose: () => void;
}) {
  // Filter and view live only as long as the dialog is mounted; opening it anew starts with all
  // files in a list.
  const [filter, setFilter] = useState<TaskArtifactFilter>('all');
  const [view, setView] = useState<'list' | 'grid'>('list');
  // Filters before grouping, so a day appears only through files that pass the filter. With none
  // left the list is empty and the dialog says that no files were found.
  const days = useMemo(() => groupByDay(filterArtifacts(artifacts, filter)), [artifacts, filter]);
  // Counts over all artifacts and not over the filtered ones, so the numbers stay put while
  // somebody switches between filters.
  const pills = useMemo(() => {
    const all: { id: TaskArtifactFilter; label: string }[] = [
      { id: 'all', label: 'All' },
      ...ARTIFACT_FILTERS,
    ];
    // A kind without files gets no pill, but "All" stays even at zero and then shows no number.
    // With three files, two of them of one kind and one of another, the row has three pills,
    // counting 3, 2 and 1, provided each file falls under just one filter.
    return all
      .map(({ id, label }) => ({ id, label, count: filterArtifacts(artifacts, id).length }))
      .filter(({ id, count }) => id === 'all' || count > 0);
  }, [artifacts]);
  // The view changes only the layout: list and grid draw the same days and the same items.
  return (
    <Modal title="All files in this task" width="wide" className="h-[80vh]" onClose={onClose}>
      <div className="mb-4 flex items-center gap-1.5">
        <div className="flex min-w-0 flex-1 gap-1.5 overflow-x-auto p-0.5 [scrollbar-width:none]">
          {pills.map(({ id, label, count }) => (
            <button
              key={id}
              type="button"
              aria-pressed={filter === id}
              onClick={() => setFilter(id)}
              className="bm-focus h-7 shrink-0 rounded-full border px-3 text-muted-foreground hover:bg-accent aria-pressed:border-transparent aria-pressed:bg-primary-soft aria-pressed:font-medium aria-pressed:text-link"
            >
              {count > 0 ? `${label} (${count})` : label}
            </button>
          ))}
        </div>
        <SegmentedChoice
          size="sm"
          label="View"
          value={view}
          onChange={setView}
          options={[
            { value: 'list', label: <span className="sr-only">List View</span>, icon: <List /> },
            { value: 'grid', label: <span className="sr-only">Grid View</span>, icon: <LayoutGrid /> },
          ]}
        />
      </div>
      {days.length === 0 ? <p className="py-12 text-center text-muted-foreground">No files found</p> : null}
      {days.map(({ label, items }) => (
        <section key={label} className="mb-5">
          <h3 className="mb-2 text-muted-foreground text-xs">{label}</h3>
          <div className={view === 'grid' ? 'grid grid-cols-2 gap-3 md:grid-cols-3' : 'space-y-2'}>
            {items.map((artifact) => (
              <ArtifactItem
                key={artifact.id}
                artifact={artifact}
                viewMode={view}
                className={view === 'grid' ? 'h-full' : undefined}
              />
            ))}
          </div>
        </section>
      ))}
    </Modal>
  );
}
