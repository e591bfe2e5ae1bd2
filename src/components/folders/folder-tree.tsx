'use client';

import { FilePlus, FolderOpen, FolderPlus, Pencil, Trash2, Upload } from 'lucide-react';
import { type ReactNode, useCallback, useMemo, useState } from 'react';
import { toast } from 'sonner';
import type { FileTreeEntry } from '@/common/channels/files';
import { joinPath } from '@/common/files/path-text.pure';
import { messageOf } from '@/common/text/error-message.pure';
import {
  ConfirmDialog,
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuTrigger,
  EmptyState,
  ErrorNote,
  Skeleton,
  useScrolledTo,
} from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { type OpenFolder, readOpenFolders } from './folder-reads';
import { TreeKeys } from './tree-keys';
import { CollabTreeNode, NewEntry, type TreeActions } from './tree-node';

/**
 * One shared list, so that what is shown stays the same object while there are no entries, even if
 * isShown changes.
 */
const NONE: readonly FileTreeEntry[] = [];

/** The folder part of a path; empty at the top. */
const folderOf = (relativePath: string) => relativePath.slice(0, Math.max(0, relativePath.lastIndexOf('/')));
/** What was typed as a name. With a slash in front it would be the same file under another path. */
const nameIn = (typed: string) => typed.trim().replace(/^[\\/]+/, '');
/**
 * At the top no slash is put in front: "a.ts" stays "a.ts", while in "src" it becomes "src/a.ts".
 * That is the form in which relative paths are compared here.
 */
const within = (folder: string, name: string) => (folder ? `${folder}/${name}` : name);

export interface FolderTreeProps {
  rootPath: string;
  folder: OpenFolder;
  /** Leaves out what lies directly in the folder and is nobody's to open. */
  isShown?: (entry: FileTreeEntry) => boolean;
  /** The file in front. */
  selectedPath: string | undefined;
  /**
   * What it returns is awaited after a file was made, so a rejection there is told in a toast and
   * the making counts as not done.
   */
  onOpen: (relativePath: string) => unknown;
  /** Gives an entry another name; fails with the reason. */
  onRename: (from: string, to: string) => Promise<void>;
  /** The entry is gone. */
  onDeleted: (relativePath: string) => void;
  /** Puts files from elsewhere into a folder; an empty path for the folder itself. */
  onUpload?: (folder: string) => void;
  /** Shows an entry where the system keeps it. */
  onReveal?: (relativePath: string) => void;
  empty: ReactNode;
}

/** The files of a folder, to be opened, made, renamed and deleted. */
export function FolderTree({
  rootPath,
  folder: { entries, loading, error, retry },
  isShown,
  selectedPath,
  onOpen,
  onRename,
  onDeleted,
  onUpload,
  onReveal,
  empty,
}: FolderTreeProps) {
  const shown = useMemo(
    () => (isShown && entries ? entries.filter(isShown) : (entries ?? NONE)),
    [entries, isShown],
  );
  const [rows, end] = useScrolledTo(shown);
  // The entry that the context menu was opened on, or null for the free space around the rows. The
  // section clears it in the capture phase, before a row's own handler can set it. It outlasts the
  // menu, as cancelling a new entry needs it for the focus.
  const [pointed, setPointed] = useState<(FileTreeEntry & { rowId: string }) | null>(null);
  const [renamingPath, setRenamingPath] = useState<string | null>(null);
  // The row that is to take the keyboard focus next. It is set only after something was finished
  // by key, and onFocused clears it.
  const [focusedPath, setFocusedPath] = useState<string | null>(null);
  const onFocused = useCallback(() => setFocusedPath(null), []);
  // An empty parentPath means the top of the folder, which differs from null, when nothing is
  // being made.
  const [creatingIn, setCreatingIn] = useState<TreeActions['creatingIn']>(null);
  const [deleting, setDeleting] = useState<FileTreeEntry | null>(null);

  /** Where an entry of that name stands. A name may begin with new folders, and leads out of none. */
  const placeOf = (folder: string, name: string) => {
    // Compares whole parts, split at both kinds of slash: "a/../b" is refused, "a..b" is allowed.
    // It throws, so it has to be called inside the act given to change, which turns that into a
    // toast.
    if (name.split(/[\\/]/).includes('..'))
      throw new Error('A name can’t lead out of its folder. Choose another one.');
    return within(folder, name);
  };

  // Runs a change to the disk, tells of its failure in a toast and answers whether it worked. The
  // act has to be an async function: a throw before there is a promise would get past the handler.
  const change = async (act: () => Promise<void>): Promise<boolean> => {
    const done = await act().then(
      () => true,
      (failure) => {
        toast.error(messageOf(failure));
        return false;
      },
    );
    // Reads again after a failure too, because part of the act may have happened, such as a file
    // that was made but couldn't be opened.
    await readOpenFolders(rootPath);
    return done;
  };

  const create = async (name: string, byKey: boolean) => {
    // Closes the field at once. The creatingIn read below is still the value of this render, so
    // the place isn't lost.
    setCreatingIn(null);
    const wanted = nameIn(name);
    const desktop = desktopApi();
    // An empty name counts as giving up: nothing is made and nothing is told.
    if (!wanted || !creatingIn || !desktop) return;
    const { parentPath, type } = creatingIn;
    const isDone = await change(async () => {
      const relativePath = placeOf(parentPath, wanted);
      const path = joinPath(rootPath, relativePath);
      const answer = await (type === 'directory'
        ? desktop.collabCreateDirectory(path)
        : desktop.collabCreateFile(path));
      // The desktop answers a refusal as a value; thrown, it takes the same way to the toast as
      // other failures.
      if (!answer.success) throw new Error(answer.error);
      if (type === 'file') await onOpen(relativePath);
    });
    // Of a name with new folders, the first one is there to be seen.
    if (byKey && isDone) setFocusedPath(within(parentPath, wanted.split(/[\\/]/)[0]!));
  };

  // The typed name is taken from the entry's own folder: for "src/a.ts", "b.ts" gives "src/b.ts"
  // and "lib/b.ts" gives "src/lib/b.ts", which moves it.
  const rename = async (relativePath: string, name: string, byKey: boolean) => {
    setRenamingPath(null);
    const folder = folderOf(relativePath);
    const wanted = nameIn(name);
    // An empty name stands for the old path, so the comparison below ends it without touching the
    // disk.
    const renamed = wanted ? within(folder, wanted) : relativePath;
    const isDone =
      renamed !== relativePath && (await change(async () => onRename(relativePath, placeOf(folder, wanted))));
    // The field had the focus and is gone now. It goes to the new row after success, and back to
    // the old one if the name stayed or was refused.
    if (byKey) setFocusedPath(isDone ? renamed : relativePath);
  };

  const remove = async ({ relativePath }: FileTreeEntry) => {
    const answer = await desktopApi()?.collabDeleteEntry(joinPath(rootPath, relativePath));
    // The reason goes back to the dialog that asked, not into a toast; null means there is none.
    if (answer?.success === false) return answer.error;
    onDeleted(relativePath);
    // There is nothing left to do here; this is for the reading that change does afterwards.
    await change(async () => {});
    return null;
  };

  const actions: TreeActions = {
    rootPath,
    selectedPath,
    renamingPath,
    creatingIn,
    onSelectFile: (path) => void onOpen(path),
    // The row's id is taken while the event is being handled, as currentTarget is reset
    // afterwards. The menu gets its name from it.
    onContextMenu: (event, node) => setPointed({ ...node, rowId: event.currentTarget.id }),
    focusedPath,
    onFocused,
    onRenameSubmit: (path, name, byKey) => void rename(path, name, byKey),
    onRenameCancel: (path, byKey) => {
      setRenamingPath(null);
      if (byKey) setFocusedPath(path);
    },
    onCreateSubmit: (name, byKey) => void create(name, byKey),
    onCreateCancel: (byKey) => {
      setCreatingIn(null);
      // Goes back to the entry the menu was opened on. From the free space there is none, and the
      // focus is left as it is.
      if (byKey && pointed) setFocusedPath(pointed.relativePath);
    },
  };
  // Where new and uploaded files go: into a folder that was pointed at, or beside a file. "src"
  // gives "src", "src/a.ts" gives "src" too, and "a.ts" or the free space gives the top.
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
          {error ? <ErrorNote reason={error} onRetry={retry} className="mx-2" /> : null}
          {loading ? <Waiting /> : null}
          {creatingIn?.parentPath === '' ? (
            <NewEntry depth={0} type={creatingIn.type} actions={actions} />
          ) : null}
          {shown.length > 0 ? (
            <TreeKeys label="Files">
              {rows.map((entry) => (
                <CollabTreeNode key={entry.relativePath} node={entry} depth={0} actions={actions} />
              ))}
            </TreeKeys>
          ) : null}
          {end}
          {!loading && !error && shown.length === 0 && !creatingIn ? (
            <EmptyState title="This folder is empty" className="px-4">
              {empty}
            </EmptyState>
          ) : null}
        </section>
      </ContextMenuTrigger>
      <ContextMenuContent
        // Names the menu, and is where the keyboard goes on after a question that was asked from it.
        aria-labelledby={pointed?.rowId}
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
        {onUpload ? (
          <ContextMenuItem onSelect={() => onUpload(receiving)}>
            <Upload aria-hidden="true" />
            Upload here…
          </ContextMenuItem>
        ) : null}
        {pointed ? (
          <>
            <ContextMenuItem onSelect={() => setRenamingPath(pointed.relativePath)}>
              <Pencil aria-hidden="true" />
              Rename
            </ContextMenuItem>
            {onReveal ? (
              <ContextMenuItem onSelect={() => onReveal(pointed.relativePath)}>
                <FolderOpen aria-hidden="true" />
                Show in its folder
              </ContextMenuItem>
            ) : null}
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

/**
 * The widths serve as keys as well, so they have to differ from each other.
 */
const Waiting = () => (
  <div className="space-y-2.5 px-3 py-2">
    {['w-24', 'w-32', 'w-20', 'w-28'].map((width) => (
      <Skeleton key={width} className={`h-3.5 ${width}`} />
    ))}
  </div>
);
