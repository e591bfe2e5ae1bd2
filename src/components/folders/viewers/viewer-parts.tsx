'use client';

import { Code, Eye } from 'lucide-react';
import type { ReactNode } from 'react';
import { SegmentedTabs } from '@/src/components/kit';

/** What is to be known and done about a file, above it. */
export function ViewerBar({ children, about }: { children: ReactNode; about?: ReactNode }) {
  return (
    <div className="flex h-9 shrink-0 items-center gap-1.5 border-b pr-2 pl-3 text-muted-foreground text-xs">
      <span className="min-w-0 flex-1 truncate">{about}</span>
      {children}
    </div>
  );
}

export type ViewerMode = 'table' | 'raw';

export function ViewModeToggle({
  mode,
  onChange,
  tableLabel = 'Table',
  rawLabel = 'Raw',
}: {
  mode: ViewerMode;
  onChange: (mode: ViewerMode) => void;
  tableLabel?: string;
  rawLabel?: string;
}) {
  return (
    <SegmentedTabs
      size="sm"
      label="View"
      value={mode}
      onChange={onChange}
      options={[
        { value: 'table', label: tableLabel, icon: <Eye aria-hidden="true" /> },
        { value: 'raw', label: rawLabel, icon: <Code aria-hidden="true" /> },
      ]}
    />
  );
}
