'use client';

import { useCallback, useRef } from 'react';
import { useViewInAddress } from '@/src/components/common/view-in-address';
import { SegmentedTabs } from '@/src/components/kit';
import { ProjectBoard } from './project-board';
import { WorkItemBoard } from './work-items/work-item-board';

const VIEWS = [
  { value: 'tasks', label: 'Tasks' },
  { value: 'cards', label: 'Cards' },
] as const;

/** The work that the team plans and does, and the cards on which anybody notes what is to be done. */
export function BoardPage({ projectId }: { projectId: string }) {
  const [view, setView] = useViewInAddress(['tasks', 'cards']);
  const changed = useRef(false);
  /** The other board brings a switch of its own, where the keyboard goes on. */
  const keepFocus = useCallback((own: HTMLElement | null) => {
    if (changed.current) own?.querySelector<HTMLElement>('[aria-selected="true"]')?.focus();
  }, []);
  const change = (next: typeof view) => {
    changed.current = true;
    setView(next);
  };
  const views = (
    <div ref={keepFocus} className="flex">
      <SegmentedTabs size="sm" label="Show" value={view} onChange={change} options={VIEWS} />
    </div>
  );
  const Board = view === 'tasks' ? ProjectBoard : WorkItemBoard;
  return <Board projectId={projectId} views={views} />;
}
