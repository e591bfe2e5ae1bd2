'use client';

import { Code, ExternalLink, Eye } from 'lucide-react';
import type { ReactNode } from 'react';
import { fileNameOf } from '@/common/files/path-text.pure';
import { openArtifact } from '@/src/components/files/artifact-open';
import { getFileIcon } from '@/src/components/files/file-icons';
import type { CollabOpenFile } from '@/src/components/folders/collab-store';
import { Button, SegmentedTabs } from '@/src/components/kit';

/** What is to be known and done about a file, above it. */
export function ViewerBar({ children, about }: { children: ReactNode; about?: ReactNode }) {
  // The span is drawn even without `about`, because it takes up the free width and so keeps the
  // controls at the right edge. A long text is cut short instead of pushing them out.
  return (
    <div className="flex h-9 shrink-0 items-center gap-1.5 border-b pr-2 pl-3 text-muted-foreground text-xs">
      <span className="min-w-0 flex-1 truncate">{about}</span>
      {children}
    </div>
  );
}

/**
 * The values stay the same whatever the labels say: Markdown calls them Preview and Edit. Viewers
 * compare with these values, so a new label needs no change there.
 */
export type ViewerMode = 'table' | 'raw';

/**
 * Keeps no state of its own: the viewer holds the mode and has to pass the new one back in, or the
 * switch doesn't move.
 */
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

/** Stands in place of a file that only its own program can show. */
export function OpenElsewhere({
  file,
  children,
}: {
  /**
   * The two paths have different uses: the relative one gives the name and the icon, the absolute
   * one is what gets opened. No content is needed, so a file that couldn't be shown can still be
   * offered.
   */
  file: Pick<CollabOpenFile, 'relativePath' | 'absolutePath'>;
  /**
   * The reason or the kind of file, in a line below the name; with null that line is left out.
   */
  children?: ReactNode;
}) {
  const name = fileNameOf(file.relativePath);
  return (
    <div className="grid h-full place-content-center justify-items-center gap-3 p-6 text-center">
      {getFileIcon(name, false, false, 44)}
      <div>
        <p className="font-medium text-base">{name}</p>
        {children ? <p className="text-muted-foreground">{children}</p> : null}
      </div>
      <Button onClick={() => void openArtifact({ href: file.absolutePath, local: true })}>
        <ExternalLink aria-hidden="true" />
        Open in App
      </Button>
    </div>
  );
}
