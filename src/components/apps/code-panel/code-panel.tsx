'use client';

import { FolderOpen } from 'lucide-react';
import { useState } from 'react';
import { fileNameOf } from '@/common/files/path-text.pure';
import { VersionsPanel } from '@/src/components/apps/versions-panel';
import { Button, EmptyState, SegmentedTabs } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { FolderFiles } from './folder-files';

/**
 * Shows a code folder with a switch between the files on disk and the deployed versions. Without a
 * local path it stops at an empty state, which has a button only if the caller can set a folder
 * up. Otherwise the path goes to the file view and the ids go to the versions panel; the chosen
 * tab is the only state kept here.
 */
const TABS = [
  { value: 'files', label: 'Files' },
  { value: 'versions', label: 'Versions' },
] as const;

/** The code of a project or an app on this computer, next to what was deployed of it. */
export function CodePanel({
  projectId,
  localPath,
  onLinkFolder,
  appId,
  agentId,
  label,
}: {
  projectId: string;
  localPath: string | null | undefined;
  /** Sets the folder up. */
  onLinkFolder?: () => void;
  appId?: string;
  agentId?: string;
  label?: string;
}) {
  // The type is the union of the values in TABS, which as const keeps as literals. The drawing
  // below asks only for "files", so a further tab would show the versions until it gets its own
  // branch.
  const [tab, setTab] = useState<(typeof TABS)[number]['value']>('files');
  // This replaces the whole panel, so the versions can't be reached either while there is no
  // folder.
  if (!localPath) {
    return (
      <EmptyState
        icon={<FolderOpen />}
        title="Nothing here yet"
        action={
          onLinkFolder ? (
            <Button size="sm" variant="outline" onClick={onLinkFolder}>
              Set up its folder
            </Button>
          ) : null
        }
      >
        {onLinkFolder
          ? 'This app has no folder on your computer yet.'
          : 'There is no folder for it on this computer.'}
      </EmptyState>
    );
  }
  // The key mounts the file view anew for another folder, so its state isn't carried over. A label
  // of mere blanks counts as none, and the folder's name is used.
  return (
    <div className="flex h-full min-h-72 flex-col gap-3">
      <div className="flex shrink-0 items-center gap-2">
        <h2 className="min-w-0 flex-1 truncate font-medium" title={localPath}>
          {label?.trim() || fileNameOf(localPath) || 'Files'}
        </h2>
        <SegmentedTabs size="sm" label="What to show" value={tab} onChange={setTab} options={TABS} />
        <Button size="xs" variant="outline" onClick={() => void desktopApi()?.openLocalFolder(localPath)}>
          Open
        </Button>
      </div>
      {tab === 'files' ? (
        <FolderFiles key={localPath} folder={localPath} />
      ) : (
        <div className="min-h-0 flex-1 space-y-3 overflow-y-auto">
          <p className="text-muted-foreground text-xs">
            Files show what is on disk now. Versions show what Brimlet deployed: Live is production; the other
            releases are previews.
          </p>
          <VersionsPanel projectId={projectId} appId={appId} agentId={agentId} />
        </div>
      )}
    </div>
  );
}
