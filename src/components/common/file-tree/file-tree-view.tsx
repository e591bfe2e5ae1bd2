'use client';

import { ChevronRight } from 'lucide-react';
import { useMemo, useState } from 'react';
import type { FileTreeEntry } from '@/common/channels/files';
import { formatFileSize } from '@/common/text/byte-size.pure';
import { getFileIcon } from '@/src/components/common/file-icons';
import { cn, Spinner } from '@/src/components/kit';
import { buildFileTree, type FileTreeNode } from './build-file-tree.pure';

/** The files of a folder to choose one from. */
export function FileTreeView({
  entries,
  selectedPath,
  onSelectFile,
  loading = false,
  rootLabel,
  leftOut,
  className,
}: {
  /** A flat listing, folders before what they hold. */
  entries: readonly FileTreeEntry[];
  /**
   * Compared as it stands with the `relativePath` of each row, so it has to be written in the same
   * form. Null or undefined marks no row.
   */
  selectedPath?: string | null;
  /**
   * Called for files alone; a click on a folder only opens or closes it.
   */
  onSelectFile: (relativePath: string) => void;
  /**
   * The spinner stands above whatever rows there are already, and holds back "No files yet" until
   * the listing has come.
   */
  loading?: boolean;
  rootLabel?: string;
  /** Names at the top of the folder that aren't shown. */
  leftOut?: readonly string[];
  className?: string;
}) {
  // Both lists are compared by identity: a caller that passes a new array with each render has the
  // tree built anew each time.
  const tree = useMemo(() => buildFileTree(entries, leftOut), [entries, leftOut]);
  return (
    <div className={cn('min-h-0 overflow-y-auto p-1.5', className)}>
      {rootLabel ? (
        <p className="px-2 py-1.5 font-medium text-muted-foreground text-xs">{rootLabel}</p>
      ) : null}
      {loading ? <Spinner className="m-2" /> : null}
      {!loading && tree.length === 0 ? <p className="px-2 py-1 text-faint text-sm">No files yet</p> : null}
      {tree.map((node) => (
        <TreeNode
          key={node.relativePath}
          node={node}
          depth={0}
          selectedPath={selectedPath}
          onSelectFile={onSelectFile}
        />
      ))}
    </div>
  );
}

/**
 * Draws one row and, while it is open, its children by calling itself. Closing a folder unmounts
 * the rows below it, so folders opened in there forget that.
 */
function TreeNode({
  node,
  depth,
  selectedPath,
  onSelectFile,
}: {
  node: FileTreeNode;
  /**
   * Rows aren't nested in the page, so only this moves them in: depth 2 gives 8 + 16 * 2 = 40
   * pixels.
   */
  depth: number;
  selectedPath: string | null | undefined;
  onSelectFile: (relativePath: string) => void;
}) {
  const { name, relativePath, isDirectory, size, children } = node;
  // Read only when the row first appears: a later selection opens no folder that is already drawn.
  // With "src/ui/a.ts" selected, "src" and "src/ui" begin open; the slash keeps "src/u" closed.
  const [open, setOpen] = useState(() => selectedPath?.startsWith(`${relativePath}/`) ?? false);
  const selected = relativePath === selectedPath;
  return (
    <>
      <button
        type="button"
        aria-expanded={isDirectory ? open : undefined}
        aria-current={selected || undefined}
        onClick={() => (isDirectory ? setOpen(!open) : onSelectFile(relativePath))}
        style={{ paddingLeft: 8 + 16 * depth }}
        className={cn(
          'bm-focus -outline-offset-2 flex h-7 w-full items-center gap-1.5 rounded-sm pr-2 text-left text-sm hover:bg-accent',
          selected && 'bg-primary-soft text-link hover:bg-primary-soft',
        )}
      >
        {isDirectory ? (
          <ChevronRight
            aria-hidden="true"
            className={cn('size-3 shrink-0 text-faint transition-transform', open && 'rotate-90')}
          />
        ) : (
          <span className="w-3 shrink-0" />
        )}
        {getFileIcon(name, isDirectory, open, 15)}
        <span className="min-w-0 flex-1 truncate">{name}</span>
        {isDirectory ? null : <span className="shrink-0 text-2xs text-faint">{formatFileSize(size)}</span>}
      </button>
      {open &&
        children.map((child) => (
          <TreeNode
            key={child.relativePath}
            node={child}
            depth={depth + 1}
            selectedPath={selectedPath}
            onSelectFile={onSelectFile}
          />
        ))}
    </>
  );
}
