'use client';

import { FolderOpen } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import type { FileTreeEntry } from '@/common/channels/files';
import { fileNameOf, joinPath } from '@/common/files/path-text.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { VersionsPanel } from '@/src/components/apps/versions-panel';
import { FileTreeView } from '@/src/components/common/file-tree';
import { Button, EmptyState, ErrorNote, SegmentedTabs } from '@/src/components/kit';
import { ArtifactDialog } from '@/src/components/tasks/artifacts/artifact-dialog';
import { desktopApi } from '@/src/quarn-client/desktop-api';

const TABS = [
  { value: 'files', label: 'Files' },
  { value: 'versions', label: 'Versions' },
] as const;
/** Made from the code, or kept beside it by tools. */
const LEFT_OUT = ['.git', '.next', '.turbo', 'build', 'coverage', 'dist', 'node_modules', 'out'];
const LOOK_MS = 5_000;

/** The code of a project or an app on this computer, next to what was deployed of it. */
export function CodePanel({
  projectId,
  localPath,
  appId,
  label,
}: {
  projectId: string;
  localPath: string | null | undefined;
  appId?: string;
  label?: string;
}) {
  const [tab, setTab] = useState<(typeof TABS)[number]['value']>('files');
  if (!localPath) {
    return (
      <EmptyState icon={<FolderOpen />} title="Nothing here yet">
        There is no folder for it on this computer.
      </EmptyState>
    );
  }
  return (
    <div className="space-y-3">
      <div className="flex items-center gap-2">
        <h2 className="min-w-0 flex-1 truncate font-medium" title={localPath}>
          {label?.trim() || fileNameOf(localPath) || 'Files'}
        </h2>
        <SegmentedTabs size="sm" label="What to show" value={tab} onChange={setTab} options={TABS} />
        <Button size="xs" variant="outline" onClick={() => void desktopApi()?.openLocalFolder(localPath)}>
          Open
        </Button>
      </div>
      {tab === 'files' ? (
        <Files key={localPath} folder={localPath} />
      ) : (
        <>
          <p className="text-muted-foreground text-xs">
            Files show what is on disk now. Versions show what Brimlet deployed: Live is production; the other
            releases are previews.
          </p>
          <VersionsPanel projectId={projectId} appId={appId} />
        </>
      )}
    </div>
  );
}

function Files({ folder }: { folder: string }) {
  const [entries, setEntries] = useState<FileTreeEntry[] | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [shown, setShown] = useState<string | null>(null);
  const list = useCallback(async () => {
    try {
      setEntries((await desktopApi()?.collabListDirectory(folder)) ?? []);
      setError(null);
    } catch (failure) {
      setError(messageOf(failure));
    }
  }, [folder]);
  // Agents write here meanwhile.
  useEffect(() => {
    void list();
    const timer = setInterval(() => document.visibilityState === 'visible' && void list(), LOOK_MS);
    return () => clearInterval(timer);
  }, [list]);

  if (error) return <ErrorNote reason={error} onRetry={list} />;
  const path = shown && joinPath(folder, shown);
  return (
    <>
      <FileTreeView
        entries={entries ?? []}
        loading={entries === null}
        selectedPath={shown}
        onSelectFile={setShown}
        leftOut={LEFT_OUT}
        className="-mx-1.5"
      />
      <ArtifactDialog
        card={
          path
            ? {
                ...{ id: path, kind: 'file', title: fileNameOf(path), note: null, chips: [] },
                ...{ href: path, local: true, path, action: 'open', created_at: '' },
              }
            : null
        }
        cwd={folder}
        onClose={() => setShown(null)}
      />
    </>
  );
}
