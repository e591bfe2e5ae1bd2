'use client';

import { FilePlus, FolderOpen, FolderPlus, Pencil, Trash2 } from 'lucide-react';
import { useMemo, useState } from 'react';
import { toast } from 'sonner';
import { joinPath } from '@/common/files/path-text.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { buildFileTree, type FileTreeNode } from '@/src/components/common/file-tree';
import {
  Button,
  ConfirmDialog,
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuTrigger,
  EmptyState,
  ErrorNote,
  Skeleton,
} from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { chooseFolder } from './choose-folder';
import { renameEntry, useOpenCollabFile } from './collab-files';
import { activeFile, useCollabStore } from './collab-store';
import { CollabTreeNode, NewEntry, type TreeActions } from './tree-node';
import { useFolderListing } from './use-folder-listing';

/** The folder part of a path; empty at the top. */
const folderOf = (relativePath: string) => relativePath.slice(0, Math.max(0, relativePath.lastIndexOf('/')));
const within = (folder: string, name: string) => (folder ? `${folder}/${name}` : name);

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
  return <FolderTree key={rootPath} rootPath={rootPath} />;
}

function FolderTree({ rootPath }: { rootPath: string }) {
  const entries = useCollabStore(({ fileEntries }) => fileEntries);
  const selectedPath = useCollabStore((store) => activeFile(store)?.relativePath);
  const tree = useMemo(() => buildFileTree(entries), [entries]);
  const { loading, error, retry, relist } = useFolderListing();
  const openFile = useOpenCollabFile();
  const [pointed, setPointed] = useState<FileTreeNode | null>(null);
  const [renamingPath, setRenamingPath] = useState<string | null>(null);
  const [creatingIn, setCreatingIn] = useState<TreeActions['creatingIn']>(null);
  const [deleting, setDeleting] = useState<FileTreeNode | null>(null);
  const [changes, setChanges] = useState(0);

  const change = async (act: () => Promise<void>) => {
    try {
      await act();
    } catch (failure) {
      toast.error(messageOf(failure));
    }
    await relist().catch(() => {});
    setChanges((count) => count + 1);
  };

  const create = async (name: string) => {
    setCreatingIn(null);
    const wanted = name.trim();
    const desktop = desktopApi();
    if (!wanted || !creatingIn || !desktop) return;
    const { parentPath, type } = creatingIn;
    const relativePath = within(parentPath, wanted);
    const path = joinPath(rootPath, relativePath);
    await change(async () => {
      const answer = await (type === 'directory'
        ? desktop.collabCreateDirectory(path)
        : desktop.collabCreateFile(path));
      if (!answer.success) throw new Error(answer.error);
      if (type === 'file') await openFile(relativePath);
    });
  };

  const rename = async (relativePath: string, name: string) => {
    setRenamingPath(null);
    const wanted = within(folderOf(relativePath), name.trim());
    if (!name.trim() || wanted === relativePath) return;
    await change(() => renameEntry(rootPath, relativePath, wanted));
  };

  const remove = async ({ relativePath }: FileTreeNode) => {
    const answer = await desktopApi()?.collabDeleteEntry(joinPath(rootPath, relativePath));
    if (answer?.success === false) return answer.error;
    const { openFiles, closeFile } = useCollabStore.getState();
    for (const file of openFiles) {
      // What was being written can still be saved.
      if (!file.isDirty && `${file.relativePath}/`.startsWith(`${relativePath}/`)) closeFile(file.id);
    }
    await change(async () => {});
    return null;
  };

  const actions: TreeActions = {
    ...{ rootPath, selectedPath, renamingPath, creatingIn, changes },
    onSelectFile: (path) => void openFile(path),
    onContextMenu: (_event, node) => setPointed(node),
    onRenameSubmit: (path, name) => void rename(path, name),
    onRenameCancel: () => setRenamingPath(null),
    onCreateSubmit: (name) => void create(name),
    onCreateCancel: () => setCreatingIn(null),
  };
  const receiving = pointed
    ? pointed.isDirectory
      ? pointed.relativePath
      : folderOf(pointed.relativePath)
    : '';

  return (
    <ContextMenu>
      <ContextMenuTrigger asChild>
        <section
          aria-label="Files"
          onContextMenuCapture={() => setPointed(null)}
          className="h-full overflow-y-auto py-1.5"
        >
          {error ? <ErrorNote reason={error} onRetry={() => void retry()} className="mx-2" /> : null}
          {loading && tree.length === 0 ? <Waiting /> : null}
          {creatingIn?.parentPath === '' ? (
            <NewEntry depth={0} type={creatingIn.type} actions={actions} />
          ) : null}
          {tree.map((node) => (
            <CollabTreeNode key={node.relativePath} node={node} depth={0} actions={actions} />
          ))}
          {!loading && !error && tree.length === 0 && !creatingIn ? (
            <EmptyState title="This folder is empty" className="px-4">
              Ask for something beside, or right-click here to make a file.
            </EmptyState>
          ) : null}
        </section>
      </ContextMenuTrigger>
      <ContextMenuContent
        // The focus belongs to the name that is now to be written.
        onCloseAutoFocus={(event) => (renamingPath !== null || creatingIn) && event.preventDefault()}
      >
        <ContextMenuItem onSelect={() => setCreatingIn({ parentPath: receiving, type: 'file' })}>
          <FilePlus aria-hidden="true" />
          New File
        </ContextMenuItem>
        <ContextMenuItem onSelect={() => setCreatingIn({ parentPath: receiving, type: 'directory' })}>
          <FolderPlus aria-hidden="true" />
          New Folder
        </ContextMenuItem>
        {pointed ? (
          <>
            <ContextMenuItem onSelect={() => setRenamingPath(pointed.relativePath)}>
              <Pencil aria-hidden="true" />
              Rename
            </ContextMenuItem>
            <ContextMenuItem variant="destructive" onSelect={() => setDeleting(pointed)}>
              <Trash2 aria-hidden="true" />
              Delete
            </ContextMenuItem>
          </>
        ) : null}
      </ContextMenuContent>
      {deleting ? (
        <ConfirmDialog
          title={`Delete ${deleting.name}?`}
          description={
            deleting.isDirectory
              ? 'The folder goes with everything in it. It can’t be brought back.'
              : 'The file can’t be brought back.'
          }
          action="Delete"
          onConfirm={() => remove(deleting)}
          onClose={() => setDeleting(null)}
        />
      ) : null}
    </ContextMenu>
  );
}

const Waiting = () => (
  <div className="space-y-2.5 px-3 py-2">
    {['w-24', 'w-32', 'w-20', 'w-28'].map((width) => (
      <Skeleton key={width} className={`h-3.5 ${width}`} />
    ))}
  </div>
);
