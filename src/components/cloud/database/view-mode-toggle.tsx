import type { ViewMode } from '@/src/components/cloud/table-schema.pure';
import { SegmentedTabs } from '@/src/components/kit';

const MODES = [
  { value: 'simple', label: 'Simple' },
  { value: 'advanced', label: 'Advanced' },
] as const;

export function ViewModeToggle({ mode, onChange }: { mode: ViewMode; onChange: (mode: ViewMode) => void }) {
  return <SegmentedTabs size="sm" label="Details" value={mode} onChange={onChange} options={MODES} />;
}
