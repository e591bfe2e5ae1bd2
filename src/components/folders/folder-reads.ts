'use client';

import type { Query } from '@tanstack/react-query';
import { useCallback, useEffect, useState } from 'react';
import type { FileTreeEntry, FolderChange } from '@/common/channels/files';
import { inListing } from '@/common/files/listing-order.pure';
import { joinPath } from '@/common/files/path-text.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { readAgain, readOf, reads, restOf } from '@/src/quarn-client/reads';
import { changeKept, useSharedRead } from '@/src/quarn-client/shared-read';

/**
 * A folder is read when somebody looks into it, and again when something in it has changed. What lies elsewhere costs
 * nothing, however much that is.
 */

/** While an agent goes on filling a large folder, it rests after each reading: so long for every entry. */
const REST_MS = 0.04;
/** Where nobody tells of changes. */
const LOOK_MS = 5_000;

const keyOf = (folder: string) => `folder ${folder}`;

const readFolder = async (folder: string) => (await desktopApi()?.collabListDirectoryShallow(folder)) ?? [];

/** How much longer the read of a folder rests. */
const folderRest = (read: Query) =>
  restOf(read, ((read.state.data as FileTreeEntry[] | null)?.length ?? 0) * REST_MS);

/** What lies directly in a folder, folders first. */
export const useFolder = (folder: string | null) =>
  useSharedRead(folder && keyOf(folder), () => readFolder(folder!), { about: null });

/** Something came into the folder, left it or was changed. */
export function folderChanged(folder: string, { names, entries }: FolderChange): void {
  const read = readOf(keyOf(folder));
  // Nobody has looked into it.
  if (entries && !read) return;
  // An answer that is on its way may be older than this, and what couldn't be read may be readable now.
  if (!entries || read?.state.fetchStatus !== 'idle' || read.state.error) {
    for (const each of openBelow(folder)) void readAgain(each, folderRest(each));
    return;
  }
  const changed = new Set(names);
  changeKept<FileTreeEntry[]>(keyOf(folder), (known) =>
    [...known.filter(({ name }) => !changed.has(name)), ...entries].sort(inListing),
  );
}

function openBelow(root: string): Query[] {
  const start = joinPath(keyOf(root), '');
  return reads.getQueryCache().findAll({
    type: 'active',
    predicate: ({ queryKey: [key] }) => joinPath(String(key), '').startsWith(start),
  });
}

/** Reads all that is on screen of a folder again, and answers when that is done. */
export async function readOpenFolders(root: string): Promise<void> {
  await Promise.all(openBelow(root).map((read) => readAgain(read)));
}

export interface OpenFolder {
  /** Pages may look into it. */
  isOpen: boolean;
  entries: readonly FileTreeEntry[] | null;
  loading: boolean;
  error: string | null;
  retry: () => void;
}

/** A folder that a page works in. Its owner may have to let Brimlet in first. */
export function useOpenFolder(root: string): OpenFolder {
  const [{ isOpen, refusal }, setState] = useState<{ isOpen: boolean; refusal: string | null }>({
    isOpen: false,
    refusal: null,
  });
  const enter = useCallback(async () => {
    try {
      const answer = await desktopApi()?.collabApproveDirectory(root);
      const refused = answer?.success === false ? answer.error : null;
      setState({ isOpen: refused === null, refusal: refused });
    } catch (error) {
      setState({ isOpen: false, refusal: messageOf(error) });
    }
  }, [root]);
  useEffect(() => void enter(), [enter]);
  const { data: entries, error, reload } = useFolder(isOpen ? root : null);
  const reason = refusal ?? (error && messageOf(error));
  return {
    isOpen,
    entries,
    loading: !entries && !reason,
    error: reason,
    retry: isOpen ? reload : () => void enter(),
  };
}

/** Looks at what is on screen of a folder again and again, for changes that nobody tells of. */
export function useLooks(root: string | null, alsoLook?: () => void): void {
  useEffect(() => {
    if (!root) return;
    const look = () => {
      if (document.visibilityState !== 'visible') return;
      for (const read of openBelow(root)) {
        if (folderRest(read) <= 0) void readAgain(read);
      }
      alsoLook?.();
    };
    const timer = setInterval(look, LOOK_MS);
    return () => clearInterval(timer);
  }, [root, alsoLook]);
}

const listAll = async (folder: string) => (await desktopApi()?.collabListDirectory(folder)) ?? [];
const allKey = (folder: string) => `all files ${folder}`;

/** Everything below a folder: for finding a file by its name. */
export const useWholeFolder = (folder: string) =>
  useSharedRead(allKey(folder), () => listAll(folder), { about: null });

const FRESH_MS = 30_000;

/** The paths of all files below a folder, as they were a moment ago. */
export async function filePathsIn(folder: string): Promise<string[]> {
  const entries = await reads.fetchQuery({
    queryKey: [allKey(folder)],
    queryFn: () => listAll(folder),
    staleTime: FRESH_MS,
  });
  return entries.flatMap(({ isDirectory, relativePath }) => (isDirectory ? [] : relativePath));
}
