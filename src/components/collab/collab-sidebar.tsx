'use client';

import { FolderOpen } from 'lucide-react';
import { useEffect } from 'react';
import { chooseFolder } from '@/src/components/folders/choose-folder';
import { renameInFolder, useOpenCollabFile } from '@/src/components/folders/collab-files';
import { activeFile, useCollabStore } from '@/src/components/folders/collab-store';
import { useOpenFolder } from '@/src/components/folders/folder-reads';
import { FolderTree } from '@/src/components/folders/folder-tree';
import { useWatchedFolder } from '@/src/components/folders/use-watched-folder';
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
  // The key makes another folder mount a new `OpenFolder`, so no state of the former tree, such as
  // its reads or its watcher, is carried over into the new one.
  return <OpenFolder key={rootPath} rootPath={rootPath} />;
}

function OpenFolder({ rootPath }: { rootPath: string }) {
  const selectedPath = useCollabStore((store) => activeFile(store)?.relativePath);
  const folder = useOpenFolder(rootPath);
  // Watching starts once the folder has been opened; until then the hook gets null.
  useWatchedFolder(folder.isOpen ? rootPath : null);
  // Puts the entries into the store, where `CollabWorkspace` reads them to tell the type of the
  // project. While they are still undefined, nothing is written and the store keeps what it had.
  useEffect(() => {
    if (folder.entries) useCollabStore.getState().setFileEntries(folder.entries);
  }, [folder.entries]);
  const openFile = useOpenCollabFile();
  // Closes the tabs of what was deleted, a file or a whole folder. The slash added to both sides
  // keeps lookalikes apart: deleting "src" closes "src/a.ts", since "src/a.ts/" starts with
  // "src/", but not "src2/a.ts". A deleted file matches itself, as both sides are then equal.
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
      folder={folder}
      selectedPath={selectedPath}
      onOpen={openFile}
      onRename={(from, to) => renameInFolder(rootPath, from, to)}
      onDeleted={closeWithin}
      empty="Ask for something beside, or right-click here to make a file."
    />
  );
}
