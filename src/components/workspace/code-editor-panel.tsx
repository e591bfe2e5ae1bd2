'use client';

import { FileText, X } from 'lucide-react';
import { useMemo, useState } from 'react';
import type { FileTreeEntry } from '@/common/channels/files';
import { formatFileSize } from '@/common/text/byte-size.pure';
import { CodeEditor } from '@/src/components/common/code-editor';
import { getFileIcon } from '@/src/components/files/file-icons';
import { buildFileTree, type FileTreeNode } from '@/src/components/files/file-tree';
import { cn, EmptyState, ErrorNote, FoldMark, IconButton, Mono, Spinner } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useWorkspaceRead } from './use-workspace-read';

/** Nobody's keys come on screen unasked. */
const opensFirst = ({ isDirectory, name }: FileTreeEntry) => !isDirectory && !name.startsWith('.env');

/** The files of a folder of the workspace, to be read. */
export function CodeEditorPanel({
  rootPath,
  title,
  subtitle,
  onClose,
}: {
  /**
   * Joined to relative paths with a slash, so it is expected without one at its end.
   */
  rootPath: string;
  title?: string;
  subtitle?: string;
  /**
   * With neither this nor a title there is no header, and a subtitle alone doesn't bring one.
   */
  onClose?: () => void;
}) {
  // The folder is part of the key, so another folder is another read. Without the desktop bridge
  // the result is an empty list, not an error, and the panel says that there are no files.
  const {
    data: entries,
    error,
    reload,
  } = useWorkspaceRead<FileTreeEntry[]>(
    `folder ${rootPath}`,
    async () => (await desktopApi()?.workspaceListDirectoryFiles(rootPath)) ?? [],
  );
  // The choice remembers the folder it was made in. When `rootPath` changes, it no longer matches
  // and needs no effect to reset it.
  const [chosen, setChosen] = useState<{ rootPath: string; entry: FileTreeEntry } | null>(null);
  // Without a valid choice, the first suitable entry in the order of the listing opens: of
  // `.env.local`, the folder `src` and `README.md`, it is `README.md`. An `.env` file can still be
  // opened with a click.
  const selected = chosen?.rootPath === rootPath ? chosen.entry : (entries?.find(opensFirst) ?? null);
  const file = selected && `${rootPath}/${selected.relativePath}`;
  // The key is null while nothing is selected, and `file!` relies on the reader not being called
  // then.
  const content = useWorkspaceRead(
    file && `file ${file}`,
    async () => (await desktopApi()?.workspaceReadFileContent(file!)) ?? '',
  );
  // Null means still reading. `??` lets an empty file through as empty text, where `||` would
  // leave the spinner on for good. A failure is shown as text in the editor, unless there is
  // content to show.
  const text = content.data ?? (content.error ? '// Failed to read file' : null);
  // Choosing a file renders the panel again, but the tree is rebuilt only for new entries.
  const tree = useMemo(() => buildFileTree(entries ?? []), [entries]);

  return (
    <div className="flex h-full flex-col">
      {title || onClose ? (
        <header className="flex items-center gap-3 border-b px-4 py-2">
          <span className="font-medium">{title}</span>
          <Mono className="min-w-0 flex-1 truncate text-faint">{subtitle}</Mono>
          {onClose ? (
            <IconButton size="md" label="Close" onClick={onClose}>
              <X aria-hidden="true" className="size-4" />
            </IconButton>
          ) : null}
        </header>
      ) : null}
      <div className="flex min-h-0 flex-1">
        <nav aria-label="Files" className="w-72 max-w-[40%] shrink-0 overflow-y-auto border-r py-2">
          {entries || error ? null : <Spinner label="Loading..." className="px-3" />}
          {error && !entries ? (
            <ErrorNote reason="This folder can’t be read." onRetry={reload} className="mx-3" />
          ) : null}
          {entries?.length === 0 ? (
            <p className="px-3 text-muted-foreground">There are no files here yet.</p>
          ) : null}
          {tree.map((node) => (
            <TreeRow
              key={node.relativePath}
              node={node}
              depth={0}
              selected={selected?.relativePath}
              onSelect={(entry) => setChosen({ rootPath, entry })}
            />
          ))}
        </nav>
        {selected ? (
          <div className="flex min-w-0 flex-1 flex-col">
            <p className="flex items-center gap-2 border-b px-3 py-1.5">
              {getFileIcon(selected.name)}
              <span className="font-medium">{selected.name}</span>
              <Mono className="min-w-0 flex-1 truncate text-faint">{selected.relativePath}</Mono>
              <span className="shrink-0 text-faint text-xs">Read only</span>
            </p>
            <div className="min-h-0 flex-1">
              {text === null ? (
                <Spinner label="Reading…" className="p-4" />
              ) : (
                <CodeEditor value={text} filename={selected.name} label={selected.name} readOnly />
              )}
            </div>
          </div>
        ) : (
          <EmptyState icon={<FileText />} title="Select a file to view" />
        )}
      </div>
    </div>
  );
}

/**
 * Draws one entry and, for an open folder, itself again for the children. Children exist only
 * while their folder is open, so closing it also forgets which folders inside were open.
 */
function TreeRow({
  node,
  depth,
  selected,
  onSelect,
}: {
  node: FileTreeNode;
  /**
   * Sets the indent: 8 pixels at the top, 40 at depth 2.
   */
  depth: number;
  /**
   * A relative path and not a name, since two folders can each hold an `index.ts`.
   */
  selected: string | undefined;
  /**
   * Called for files only; a click on a folder opens or closes it.
   */
  onSelect: (entry: FileTreeEntry) => void;
}) {
  // Folders start closed, even one that holds the selected file.
  const [open, setOpen] = useState(false);
  const { name, relativePath, isDirectory, size, children } = node;
  const isSelected = relativePath === selected;
  // The fold mark of a file is invisible but still takes its room, so that names of files and
  // folders line up.
  return (
    <>
      <button
        type="button"
        aria-expanded={isDirectory ? open : undefined}
        aria-current={isSelected || undefined}
        onClick={() => (isDirectory ? setOpen(!open) : onSelect(node))}
        style={{ paddingLeft: depth * 16 + 8 }}
        className={cn(
          'bm-focus -outline-offset-2 flex h-7 w-full items-center gap-1.5 pr-3 text-left hover:bg-accent',
          isSelected && 'bg-primary-soft hover:bg-primary-soft',
        )}
      >
        <FoldMark open={open} className={cn('size-3 shrink-0 text-faint', !isDirectory && 'invisible')} />
        {getFileIcon(name, isDirectory, open, 15)}
        <span className="min-w-0 flex-1 truncate">{name}</span>
        {isDirectory ? null : <span className="shrink-0 text-faint text-xs">{formatFileSize(size)}</span>}
      </button>
      {open
        ? children.map((child) => (
            <TreeRow
              key={child.relativePath}
              node={child}
              depth={depth + 1}
              selected={selected}
              onSelect={onSelect}
            />
          ))
        : null}
    </>
  );
}
