'use client';

import { FolderOpen } from 'lucide-react';
import { useMemo } from 'react';
import { buildFileTree } from '@/src/components/files/file-tree';
import { chooseFolder } from '@/src/components/folders/choose-folder';
import { renameEntry, useOpenCollabFile } from '@/src/components/folders/collab-files';
import { activeFile, useCollabStore } from '@/src/components/folders/collab-store';
import { FolderTree } from '@/src/components/folders/folder-tree';
import { useFolderListing } from '@/src/components/folders/use-folder-listing';
import { Button, EmptyState } from '@/src/components/kit';

/** The files of the open folder, to be opened, made, renamed and deleted. */
export function CollabSidebar() {
  const rootPath = useCollabStore((store) => store.rootPath);
  if (!rootPath) {
    return (
      <EmptyState
        title="No folder open"
        className="px-4"
        action={
          <Button size="sm" variant="outline" onClick={() => void chooseFolder()}>
            <FolderOpen aria-hidden="true" />
            Open folder
          </Button>
        }
      >
        Choose one to see its files here.
      </EmptyState>
    );
  }
  return <OpenFolder key={rootPath} rootPath={rootPath} />;
}

function OpenFolder({ rootPath }: { rootPath: string }) {
  const entries = useCollabStore(({ fileEntries }) => fileEntries);
  const selectedPath = useCollabStore((store) => activeFile(store)?.relativePath);
  const tree = useMemo(() => buildFileTree(entries), [entries]);
  const listing = useFolderListing();
  const openFile = useOpenCollabFile();
  const closeWithin = (relativePath: string) => {
    const { openFiles, closeFile } = useCollabStore.getState();
    for (const file of openFiles) {
      // What was being written can still be saved.
      if (!file.isDirty && `${file.relativePath}/`.startsWith(`${relativePath}/`)) closeFile(file.id);
    }
  };
  return (
    <FolderTree
      rootPath={rootPath}
      tree={tree}
      listing={listing}
      selectedPath={selectedPath}
      onOpen={openFile}
      onRename={(from, to) => renameEntry(rootPath, from, to)}
      onDeleted={closeWithin}
      empty="Ask for something beside, or right-click here to make a file."
    />
  );
}
