'use client';

import { useState } from 'react';
import { SegmentedTabs } from '@/src/components/kit';
import { ProjectBoard } from './project-board';
import { WorkItemBoard } from './work-items/work-item-board';

const VIEWS = [
  { value: 'tasks', label: 'Tasks' },
  { value: 'cards', label: 'Cards' },
] as const;

/** The work that the team plans and does, and the cards on which anybody notes what is to be done. */
export function BoardPage({ projectId }: { projectId: string }) {
  const [view, setView] = useState<(typeof VIEWS)[number]['value']>('tasks');
  const views = <SegmentedTabs size="sm" label="Show" value={view} onChange={setView} options={VIEWS} />;
  const Board = view === 'tasks' ? ProjectBoard : WorkItemBoard;
  return <Board projectId={projectId} views={views} />;
}
