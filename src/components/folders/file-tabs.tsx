'use client';

import { X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { fileNameOf } from '@/common/files/path-text.pure';
import { getFileIcon } from '@/src/components/files/file-icons';
import { ConfirmDialog, cn, scrollSideways } from '@/src/components/kit';
import { shortcutKey } from '@/src/components/kit/shortcut';
import { useWindowKeys } from '@/src/components/kit/use-window-keys';
import { type CollabOpenFile, useCollabStore } from './collab-store';

/** The open files of the folder; nothing while there are none. */
export function CollabFileTabs() {
  const { openFiles, activeFileId, closeFile } = useCollabStore();
  // The file whose closing waits for an answer; null while nothing is asked.
  const [asked, setAsked] = useState<CollabOpenFile | null>(null);
  // The cross, the middle button and the key all come through here, so a file with unsaved changes
  // is asked about whichever way it is closed. Without such changes it closes at once.
  const close = (file: CollabOpenFile) => (file.isDirty ? setAsked(file) : closeFile(file.id));
  const active = openFiles.find(({ id }) => id === activeFileId);
  // Stands before the early return, because hooks have to run in the same order on each render.
  // Without an active file it gets undefined, and the key is then left alone.
  useCloseKey(active && (() => close(active)));
  if (openFiles.length === 0) return null;
  return (
    <nav
      aria-label="Open files"
      onWheel={scrollSideways}
      className="flex h-full min-w-0 flex-1 overflow-x-auto [scrollbar-width:none]"
    >
      {openFiles.map((file) => (
        <FileTab key={file.id} file={file} onClose={() => close(file)} />
      ))}
      {asked ? (
        <ConfirmDialog
          title={`"${fileNameOf(asked.relativePath)}" has unsaved changes. Close without saving?`}
          action="Close without saving"
          onConfirm={async () => {
            // Goes to closeFile directly: close would find the file still dirty and ask again.
            closeFile(asked.id);
            return null;
          }}
          onClose={() => setAsked(null)}
        />
      ) : null}
    </nav>
  );
}

/** Cmd or Ctrl + W. Left to the system it closes the window, and outside of a Mac the app with all that agents do in it. */
function useCloseKey(close: (() => void) | undefined): void {
  useWindowKeys((event) => {
    // With Shift held the event passes on untouched, as it does while no file is active.
    if (!close || !(event.metaKey || event.ctrlKey) || event.shiftKey || shortcutKey(event) !== 'w') return;
    // Comes after the check, so that the key is kept from the system just when there is a tab to
    // close.
    event.preventDefault();
    close();
  });
}

function FileTab({ file, onClose }: { file: CollabOpenFile; onClose: () => void }) {
  const active = useCollabStore(({ activeFileId }) => activeFileId === file.id);
  const setActiveFile = useCollabStore((store) => store.setActiveFile);
  const tab = useRef<HTMLDivElement>(null);
  const name = fileNameOf(file.relativePath);
  useEffect(() => {
    // The parent is the nav that scrolls, since each tab lies directly in it. With an element put
    // between them, that one would be watched instead.
    const row = tab.current?.parentElement;
    // Tabs that aren't in front don't watch the row; otherwise each would scroll it to itself.
    if (!active || !row) return;
    // Called at once, and again when the row gets narrower.
    const observer = new ResizeObserver(() =>
      tab.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' }),
    );
    // The row is watched and not the tab, which is shrink-0 and keeps its width when the row gets
    // narrower.
    observer.observe(row);
    // Runs when another tab comes to the front or this one goes, so that one observer at most is
    // left per tab.
    return () => observer.disconnect();
  }, [active]);
  return (
    <div
      ref={tab}
      className={cn(
        'group relative flex h-full shrink-0 items-center border-r text-muted-foreground hover:text-foreground',
        active &&
          'text-foreground after:absolute after:inset-x-0 after:bottom-0 after:h-0.5 after:bg-primary',
      )}
    >
      <button
        type="button"
        aria-current={active || undefined}
        title={file.relativePath}
        onClick={() => setActiveFile(file.id)}
        onAuxClick={({ button }) => button === 1 && onClose()}
        // The middle button would start scrolling.
        onMouseDown={(event) => event.button === 1 && event.preventDefault()}
        className="bm-focus flex h-full items-center gap-1.5 pl-3"
      >
        {getFileIcon(name, false, false, 14)}
        <span className="max-w-36 truncate">{name}</span>
      </button>
      <button
        type="button"
        aria-label={file.isDirty ? `Close ${name}, which has unsaved changes` : `Close ${name}`}
        onClick={onClose}
        className="bm-focus mx-1.5 grid size-4.5 shrink-0 place-items-center rounded-sm hover:bg-secondary"
      >
        {file.isDirty ? (
          <span aria-hidden="true" className="size-1.5 rounded-full bg-foreground group-hover:hidden" />
        ) : null}
        <X
          aria-hidden="true"
          className={cn(
            'size-3',
            file.isDirty
              ? 'hidden group-hover:block'
              : 'opacity-0 group-focus-within:opacity-100 group-hover:opacity-100',
          )}
        />
      </button>
    </div>
  );
}
