import { type ReactNode, useState } from 'react';
import type { ViewMode } from '@/src/components/cloud/table-schema.pure';
import { SegmentedTabs } from '@/src/components/kit';

const MODES = [
  { value: 'simple', label: 'Simple' },
  { value: 'advanced', label: 'Advanced' },
] as const;

function ViewModeToggle({ mode, onChange }: { mode: ViewMode; onChange: (mode: ViewMode) => void }) {
  return <SegmentedTabs size="sm" label="Details" value={mode} onChange={onChange} options={MODES} />;
}

/** How much a panel tells, and the choice of it: none where the page has that choice itself. */
export function useViewMode(isAdvanced?: boolean): [mode: ViewMode, toggle: ReactNode] {
  const [own, setOwn] = useState<ViewMode>('simple');
  if (isAdvanced !== undefined) return [isAdvanced ? 'advanced' : 'simple', null];
  return [own, <ViewModeToggle key="mode" mode={own} onChange={setOwn} />];
}
