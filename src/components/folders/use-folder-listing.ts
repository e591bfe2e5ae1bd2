'use client';

import { useCallback, useEffect, useRef, useState } from 'react';
import { messageOf } from '@/common/text/error-message.pure';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { refreshOpenFiles } from './collab-files';
import { useCollabStore } from './collab-store';

/** Keeps the store's listing of the open folder, and its open files, as they are on the disk. */
export function useFolderListing() {
  const rootPath = useCollabStore((store) => store.rootPath);
  const [state, setState] = useState<{ loading: boolean; error?: string }>({ loading: true });

  const latest = useRef(0);
  const list = useCallback(async (folder: string) => {
    const turn = ++latest.current;
    const entries = (await desktopApi()?.collabListDirectory(folder)) ?? [];
    const store = useCollabStore.getState();
    // A large folder may change again while it is being read.
    if (store.rootPath === folder && turn === latest.current) store.setFileEntries(entries);
  }, []);

  const open = useCallback(async () => {
    const desktop = desktopApi();
    if (!rootPath || !desktop) return setState({ loading: false });
    setState({ loading: true });
    const isCurrent = () => useCollabStore.getState().rootPath === rootPath;
    try {
      // A folder of an earlier run has to be let in again.
      const answer = await desktop.collabApproveDirectory(rootPath);
      if (!answer.success) throw new Error(answer.error);
      await list(rootPath);
      if (isCurrent()) await desktop.collabWatchDirectory(rootPath);
      // Nobody followed them while another page was shown.
      void refreshOpenFiles();
      if (isCurrent()) setState({ loading: false });
    } catch (error) {
      if (isCurrent()) setState({ loading: false, error: messageOf(error) });
    }
  }, [rootPath, list]);

  useEffect(() => {
    void open();
    const stop = desktopApi()?.onCollabFileChanged(() => {
      if (rootPath) void list(rootPath).catch(() => {});
      void refreshOpenFiles();
    });
    return () => {
      stop?.();
      void desktopApi()?.collabUnwatchDirectory();
    };
  }, [open, rootPath, list]);

  return { ...state, retry: open, relist: () => (rootPath ? list(rootPath) : Promise.resolve()) };
}
