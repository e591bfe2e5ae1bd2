'use client';

import { useEffect, useState } from 'react';
import { joinPath } from '@/common/files/path-text.pure';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { refreshOpenFiles } from './collab-files';
import { folderChanged, readOpenFolders, useLooks } from './folder-reads';

/** Has the system tell what changes in a folder, so that its tree and its open files follow. */
export function useWatchedFolder(root: string | null): void {
  const [isWatched, setWatched] = useState(true);
  useEffect(() => {
    const desktop = desktopApi();
    if (!root || !desktop) return;
    let isCurrent = true;
    const stops = [
      desktop.onCollabFileChanged(({ folder, folders }) => {
        // On its way while the page went on to another one.
        if (folder !== root) return;
        for (const change of folders) folderChanged(change.path ? joinPath(root, change.path) : root, change);
        void refreshOpenFiles(folders);
      }),
      desktop.onCollabWatchEnded(({ folder }) => folder === root && setWatched(false)),
    ];
    const watch = async () => {
      const { success } = await desktop.collabWatchDirectory(root);
      if (!isCurrent) return;
      setWatched(success);
      // Nobody told of what came before.
      await Promise.all([readOpenFolders(root), refreshOpenFiles()]);
    };
    watch().catch(() => isCurrent && setWatched(false));
    return () => {
      isCurrent = false;
      for (const stop of stops) stop();
      void desktop.collabUnwatchDirectory();
    };
  }, [root]);
  // Some folders have more in them than the system can watch.
  useLooks(isWatched ? null : root, refreshOpenFiles);
}
