'use client';

import { useCallback } from 'react';
import { BINARY_FILE, type FolderChange } from '@/common/channels/files';
import { fileNameOf, joinPath, parentPathOf } from '@/common/files/path-text.pure';
import { getFilePreviewType, isBinaryPreviewFile } from '@/common/files/preview-kind.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { type CollabOpenFile, useCollabStore } from './collab-store';
import { type FileSaveOutcome, moveEntry, saveFileText } from './disk-files';

/** How the files of the open folder get into the workspace and back to the disk. */

const fileWith = (id: string) => useCollabStore.getState().openFiles.find((file) => file.id === id);

async function readFile(path: string): Promise<string> {
  const desktop = desktopApi();
  if (!desktop) throw new Error('Files can be opened in the desktop app only.');
  return isBinaryPreviewFile(fileNameOf(path))
    ? desktop.collabReadFileAsDataUrl(path)
    : desktop.collabReadFile(path);
}

/** Puts a text in place that is what the disk has. */
function fill(id: string, content: string): void {
  const { updateFileContent, markFileSaved } = useCollabStore.getState();
  updateFileContent(id, content);
  markFileSaved(id);
}

/** Shows a file of the folder in the right panel. One that is open already keeps what was written into it. */
export function useOpenCollabFile() {
  return useCallback(async (relativePath: string) => {
    const { rootPath, openFiles, addOpenFile, openFileInPanel } = useCollabStore.getState();
    if (!rootPath) return;
    const known = openFiles.find((file) => file.relativePath === relativePath);
    if (known) return openFileInPanel(known.id);

    const id = crypto.randomUUID();
    const absolutePath = joinPath(rootPath, relativePath);
    const fileType = getFilePreviewType(fileNameOf(relativePath));
    addOpenFile({
      id,
      relativePath,
      absolutePath,
      content: '',
      savedContent: '',
      language: '',
      isDirty: false,
      isLoading: true,
      fileType,
    });
    openFileInPanel(id);
    try {
      fill(id, await readFile(absolutePath));
    } catch (error) {
      // A letter or an archive is no broken text: it stays empty, and its own program is offered.
      if (fileType === 'generic' && messageOf(error) === BINARY_FILE) {
        return useCollabStore.getState().setFileLoading(id, false);
      }
      console.error('[useOpenCollabFile] Failed to read file:', error);
      fill(id, `// Error reading file: ${messageOf(error) || 'Unknown error'}`);
      useCollabStore.getState().setFileUnreadable(id);
    }
    useCollabStore.getState().setFileLoading(id, false);
  }, []);
}

const isIn = (folder: string, { path, entries }: FolderChange) =>
  folder === path || (entries === null && (path === '' || folder.startsWith(`${path}/`)));

/**
 * Follows what others, agents above all, change in the open files: in all of them, or where something has changed. What is
 * being written here stays.
 */
export async function refreshOpenFiles(changes?: readonly FolderChange[]): Promise<void> {
  const shown = useCollabStore
    .getState()
    .openFiles.filter((file) => !file.isLoading && !['video', 'audio'].includes(file.fileType))
    .filter(
      ({ relativePath }) => !changes || changes.some((change) => isIn(parentPathOf(relativePath), change)),
    );
  await Promise.all(
    shown.map(async ({ id, absolutePath, isDirty, isUnreadable }) => {
      if (isDirty || isUnreadable) return;
      // A file that is gone stays as it was last seen.
      const content = await readFile(absolutePath).catch(() => null);
      const now = fileWith(id);
      if (content !== null && now && !now.isDirty && now.content !== content) fill(id, content);
    }),
  );
}

/** Writes a file, unless somebody else changed it since it was read; `overwrite` says that this doesn't matter. */
export async function saveFile(id: string, overwrite = false): Promise<FileSaveOutcome> {
  const file = fileWith(id);
  if (!file?.isDirty || file.isUnreadable) return { saved: true };
  const { absolutePath, content, savedContent } = file;
  const outcome = await saveFileText(absolutePath, content, savedContent, overwrite);
  // Not what was typed while it was being written.
  if (outcome.saved) useCollabStore.getState().markFileSaved(id, content);
  return outcome;
}

/** Takes what the disk has in place of what was written here. */
export async function reloadFile({ id, absolutePath }: CollabOpenFile): Promise<void> {
  fill(id, await readFile(absolutePath));
}

/** Gives an entry of the folder another name or place, also where it is open. */
export async function renameInFolder(rootPath: string, from: string, to: string): Promise<void> {
  await moveEntry(rootPath, from, to);
  useCollabStore.getState().moveOpenFiles(from, to);
}
