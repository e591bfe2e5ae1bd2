import { type ReactNode, useState } from 'react';
import type { TableViewMode } from '@/src/components/cloud/table-schema.pure';
import { SegmentedChoice } from '@/src/components/kit';

const MODES = [
  { value: 'simple', label: 'Simple' },
  { value: 'advanced', label: 'Advanced' },
] as const;

function ViewModeToggle({
  mode,
  onChange,
}: {
  mode: TableViewMode;
  onChange: (mode: TableViewMode) => void;
}) {
  return <SegmentedChoice size="sm" label="Details" value={mode} onChange={onChange} options={MODES} />;
}

/** How much a panel tells, and the choice of it: none where the page has that choice itself. */
export function useViewMode(isAdvanced?: boolean): [mode: TableViewMode, toggle: ReactNode] {
  const [own, setOwn] = useState<TableViewMode>('simple');
  if (isAdvanced !== undefined) return [isAdvanced ? 'advanced' : 'simple', null];
  return [own, <ViewModeToggle key="mode" mode={own} onChange={setOwn} />];
}
