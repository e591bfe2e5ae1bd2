'use client';

import { type MouseEvent, useEffect, useId, useMemo, useRef, useState } from 'react';
import type { FileTreeEntry } from '@/common/channels/files';
import { HEAVY_DIRS } from '@/common/files/made-folders.pure';
import { joinPath } from '@/common/files/path-text.pure';
import { formatFileSize } from '@/common/text/byte-size.pure';
import { getFileIcon } from '@/src/components/files/file-icons';
import { cn, FoldMark, Spinner, useFirstRows } from '@/src/components/kit';
import { useFolder } from './folder-reads';
import { rowIndent } from './tree-indent.pure';
import { TreeNameInput } from './tree-name-input';

/**
 * Draws an entry of a file tree as a button and, below an open folder, reads and draws what is in
 * it, node inside node. One actions object is handed down unchanged, so that selection, renaming,
 * creation and focus are decided above, while a node itself keeps only whether it is open. A node
 * learns that something concerns it by comparing its relative path with those in the actions. Its
 * row gives way to a name field while it is renamed, and the field for a new entry stands above
 * the contents of its folder.
 */
export interface TreeActions {
  rootPath: string;
  /** The file in front. */
  selectedPath: string | undefined;
  onSelectFile: (relativePath: string) => void;
  onContextMenu: (event: MouseEvent, node: FileTreeEntry) => void;
  renamingPath: string | null;
  /**
   * Enter hands on the name just as it was typed, even empty, unchanged or with spaces around it;
   * only leaving the field filters the empty and the unchanged ones. The receiver has to cope with
   * them.
   */
  onRenameSubmit: (relativePath: string, name: string, byKey: boolean) => void;
  onRenameCancel: (relativePath: string, byKey: boolean) => void;
  /** Where the keyboard goes on, as soon as that is there. */
  focusedPath: string | null;
  onFocused: () => void;
  /** The folder that gets something new; an empty path for the open folder itself. */
  creatingIn: { parentPath: string; type: 'file' | 'directory' } | null;
  /**
   * Gets no path, unlike the callbacks for renaming: the folder is the one named in `creatingIn`.
   */
  onCreateSubmit: (name: string, byKey: boolean) => void;
  onCreateCancel: (byKey: boolean) => void;
}

/** What lies below such a folder was made, not written. */
const isHeavy = ({ isDirectory, relativePath }: FileTreeEntry) =>
  isDirectory && relativePath.split(/[\\/]/).some((name) => HEAVY_DIRS.has(name));

export function CollabTreeNode({
  node,
  depth,
  actions,
}: {
  node: FileTreeEntry;
  depth: number;
  actions: TreeActions;
}) {
  const { name, relativePath, isDirectory, size } = node;
  const { selectedPath, renamingPath, creatingIn, focusedPath, onFocused } = actions;
  const row = useRef<HTMLButtonElement>(null);
  const id = useId();
  const isFocused = focusedPath === relativePath;
  // The path may be set before its row exists, for instance for an entry just created: the effect
  // then runs when that node mounts. `onFocused` is called only after a row really took the focus,
  // so a request stays open as long as there is no button to give it to.
  useEffect(() => {
    if (!isFocused || !row.current) return;
    row.current.focus();
    onFocused();
  }, [isFocused, onFocused]);
  const heavy = isHeavy(node);
  // Just the starting value: folders at depth 0 begin unfolded unless they are heavy, deeper ones
  // folded. From then on clicks decide, and the creation of an entry inside.
  const [open, setOpen] = useState(depth === 0 && !heavy);
  const creating = creatingIn?.parentPath === relativePath ? creatingIn : null;
  // The name field is drawn only in an open folder. The folder stays open when the creation ends
  // or is cancelled.
  useEffect(() => {
    if (creating) setOpen(true);
  }, [creating]);

  // Has to stand below the hooks, as React needs the same ones on each render. The node stays
  // mounted during the renaming and so keeps `open`, but its contents are taken away, and folders
  // further down start folded again.
  if (renamingPath === relativePath) {
    return (
      <TreeNameInput
        initial={name}
        placeholder="Rename..."
        depth={depth}
        isFile={!isDirectory}
        onSubmit={(wanted, byKey) => actions.onRenameSubmit(relativePath, wanted, byKey)}
        onCancel={(byKey) => actions.onRenameCancel(relativePath, byKey)}
      />
    );
  }
  const selected = relativePath === selectedPath;
  return (
    <>
      <button
        ref={row}
        id={id}
        type="button"
        role="treeitem"
        aria-level={depth + 1}
        tabIndex={-1}
        aria-selected={selected}
        aria-expanded={isDirectory ? open : undefined}
        onClick={() => (isDirectory ? setOpen(!open) : actions.onSelectFile(relativePath))}
        onContextMenu={(event) => actions.onContextMenu(event, node)}
        style={{ paddingLeft: rowIndent(depth, !isDirectory) }}
        className={cn(
          'bm-focus -outline-offset-2 group flex h-6.5 w-full items-center gap-1 pr-2 text-left text-sm hover:bg-accent',
          heavy && 'bm-recedes',
          selected && 'bg-primary-soft hover:bg-primary-soft',
        )}
      >
        {isDirectory ? <FoldMark open={open} className="size-3 shrink-0 text-faint" /> : null}
        {getFileIcon(name, isDirectory, open, 15)}
        <span className="ml-0.5 min-w-0 flex-1 truncate" title={name}>
          {name}
        </span>
        {!isDirectory && size ? (
          <span className="hidden shrink-0 text-2xs text-faint group-hover:block">
            {formatFileSize(size)}
          </span>
        ) : null}
      </button>
      {open && creating ? <NewEntry depth={depth + 1} type={creating.type} actions={actions} /> : null}
      {open && isDirectory ? <Contents folder={relativePath} depth={depth + 1} actions={actions} /> : null}
    </>
  );
}

/** Other folders stand below. */
const STEP = 200;

/**
 * Mounted only while its folder is open, so a folded folder asks for no listing. Folding also
 * forgets which folders below were open.
 */
function Contents({ folder, depth, actions }: { folder: string; depth: number; actions: TreeActions }) {
  const { data, error } = useFolder(joinPath(actions.rootPath, folder));
  // Paths are built from the folder down: `src` and `a.ts` give `src/a.ts`. They serve as React
  // keys and are compared with the paths in the actions, so those have to be written with the same
  // slashes. The folder must not be empty here, or the paths would begin with a slash.
  const entries = useMemo(
    () => (data ?? []).map((entry) => ({ ...entry, relativePath: `${folder}/${entry.name}` })),
    [data, folder],
  );
  const [rows, more] = useFirstRows(entries, STEP);
  // An error is shown only when there is no listing at all; where there is one, it is drawn
  // whatever the error says.
  if (!data) {
    return (
      <div className="py-1" style={{ paddingLeft: rowIndent(depth, true) }}>
        {error ? (
          <p className="text-danger text-xs">This folder can’t be read.</p>
        ) : (
          <Spinner label="Loading..." />
        )}
      </div>
    );
  }
  return (
    <>
      {rows.map((entry) => (
        <CollabTreeNode key={entry.relativePath} node={entry} depth={depth} actions={actions} />
      ))}
      {more}
    </>
  );
}

/**
 * Also usable outside a node, for an entry of the open folder itself, which has no row of its own.
 * It starts without a name, so leaving the untouched field cancels.
 */
export function NewEntry({
  depth,
  type,
  actions,
}: {
  depth: number;
  type: 'file' | 'directory';
  actions: Pick<TreeActions, 'onCreateSubmit' | 'onCreateCancel'>;
}) {
  return (
    <TreeNameInput
      placeholder={type === 'directory' ? 'New folder name...' : 'New file name...'}
      depth={depth}
      isFile={type === 'file'}
      onSubmit={actions.onCreateSubmit}
      onCancel={actions.onCreateCancel}
    />
  );
}
