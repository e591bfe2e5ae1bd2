'use client';

import { Code, ExternalLink, Eye } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button, SegmentedTabs } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/** What is to be known and done about a file, above it. */
export function ViewerBar({ children, about }: { children: ReactNode; about?: ReactNode }) {
  // The text on the left takes the room that is left and is cut off when too long, so the buttons
  // stay in view.
  return (
    <div className="flex h-9 shrink-0 items-center gap-1.5 border-b pr-2 pl-3 text-muted-foreground text-xs">
      <span className="min-w-0 flex-1 truncate">{about}</span>
      {children}
    </div>
  );
}

/**
 * The large form stands as a main action, the small one fits a bar. Where there is no desktop API
 * the click does nothing.
 */
export function OpenInAppButton({ path, large = false }: { path: string; large?: boolean }) {
  return (
    <Button
      size={large ? 'default' : 'xs'}
      variant={large ? 'default' : 'ghost'}
      title="Open in native app"
      onClick={() => void desktopApi()?.collabOpenInNativeApp(path)}
    >
      <ExternalLink aria-hidden="true" />
      Open in App
    </Button>
  );
}

/**
 * These values stay the same whatever the labels say: a caller may show 'Preview' and still gets
 * 'table'.
 */
export type ViewMode = 'table' | 'raw';

/**
 * Keeps no mode of its own: the caller has to store what onChange reports and pass it back as
 * mode.
 */
export function ViewModeToggle({
  mode,
  onChange,
  tableLabel = 'Table',
  rawLabel = 'Raw',
}: {
  mode: ViewMode;
  onChange: (mode: ViewMode) => void;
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
