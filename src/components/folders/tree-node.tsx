'use client';

import { type MouseEvent, useEffect, useState } from 'react';
import { HEAVY_DIRS } from '@/common/files/made-folders.pure';
import { joinPath } from '@/common/files/path-text.pure';
import { formatFileSize } from '@/common/text/byte-size.pure';
import { getFileIcon } from '@/src/components/files/file-icons';
import type { FileTreeNode } from '@/src/components/files/file-tree';
import { cn, FoldMark, Spinner, useBusy } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { rowIndent } from './tree-indent.pure';
import { TreeNameInput } from './tree-name-input';

export interface TreeActions {
  rootPath: string;
  /** The file in front. */
  selectedPath: string | undefined;
  onSelectFile: (relativePath: string) => void;
  onContextMenu: (event: MouseEvent, node: FileTreeNode) => void;
  renamingPath: string | null;
  onRenameSubmit: (relativePath: string, name: string) => void;
  onRenameCancel: () => void;
  /** The folder that gets something new; an empty path for the open folder itself. */
  creatingIn: { parentPath: string; type: 'file' | 'directory' } | null;
  onCreateSubmit: (name: string) => void;
  onCreateCancel: () => void;
  /** Counts what the user made, renamed and deleted here. */
  changes: number;
}

/** Nothing below such a folder is part of the listing. */
const isHeavy = ({ isDirectory, relativePath }: FileTreeNode) =>
  isDirectory && relativePath.split(/[\\/]/).some((name) => HEAVY_DIRS.has(name));

export function CollabTreeNode({
  node,
  depth,
  actions,
}: {
  node: FileTreeNode;
  depth: number;
  actions: TreeActions;
}) {
  const { name, relativePath, isDirectory, size } = node;
  const { rootPath, selectedPath, renamingPath, creatingIn } = actions;
  const heavy = isHeavy(node);
  const [open, setOpen] = useState(depth === 0 && !heavy);
  const [listed, setListed] = useState<FileTreeNode[] | null>(null);
  const [isUnread, setUnread] = useState(false);
  const creating = creatingIn?.parentPath === relativePath ? creatingIn : null;
  useEffect(() => {
    if (creating) setOpen(true);
  }, [creating]);

  /** What isn't part of the listing is looked up once it is wanted. */
  const list = async () => {
    try {
      const entries =
        (await desktopApi()?.collabListDirectoryShallow(joinPath(rootPath, relativePath))) ?? [];
      setListed(
        entries.map((entry) => ({ ...entry, relativePath: `${relativePath}/${entry.name}`, children: [] })),
      );
      setUnread(false);
    } catch (error) {
      console.error('[CollabSidebar] Lazy load failed:', error);
      setUnread(true);
    }
  };
  const [loading, toggle] = useBusy(async () => {
    setOpen(!open);
    if (open || !heavy || listed) return;
    await list();
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was made or renamed here shows at once
  useEffect(() => {
    if (listed) void list();
  }, [actions.changes]);

  if (renamingPath === relativePath) {
    return (
      <TreeNameInput
        initial={name}
        placeholder="Rename..."
        depth={depth}
        isFile={!isDirectory}
        onSubmit={(wanted) => actions.onRenameSubmit(relativePath, wanted)}
        onCancel={actions.onRenameCancel}
      />
    );
  }
  const selected = relativePath === selectedPath;
  return (
    <>
      <button
        type="button"
        aria-expanded={isDirectory ? open : undefined}
        aria-current={selected || undefined}
        onClick={() => (isDirectory ? void toggle() : actions.onSelectFile(relativePath))}
        onContextMenu={(event) => actions.onContextMenu(event, node)}
        style={{ paddingLeft: rowIndent(depth, !isDirectory) }}
        className={cn(
          'bm-focus -outline-offset-2 group flex h-6.5 w-full items-center gap-1 pr-2 text-left text-sm hover:bg-accent',
          heavy && 'opacity-60',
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
      {open && loading ? (
        <div className="py-1" style={{ paddingLeft: rowIndent(depth + 1, true) }}>
          <Spinner label="Loading..." />
        </div>
      ) : null}
      {open && !loading && isUnread && !listed ? (
        <p className="py-1 text-danger text-xs" style={{ paddingLeft: rowIndent(depth + 1, true) }}>
          This folder can’t be read.
        </p>
      ) : null}
      {open && creating ? <NewEntry depth={depth + 1} type={creating.type} actions={actions} /> : null}
      {open &&
        (listed ?? node.children).map((child) => (
          <CollabTreeNode key={child.relativePath} node={child} depth={depth + 1} actions={actions} />
        ))}
    </>
  );
}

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
