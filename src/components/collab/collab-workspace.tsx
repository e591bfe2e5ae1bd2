'use client';

import { type ContextType, type RefObject, useEffect, useRef, useState } from 'react';
import { useOpenCollabFile } from '@/src/components/folders/collab-files';
import { useCollabStore } from '@/src/components/folders/collab-store';
import { FileToType } from '@/src/components/folders/file-to-type';
import { hasUnsavedFiles } from '@/src/components/folders/folders';
import { NewProjectFolderDialog } from '@/src/components/folders/new-project-folder-dialog';
import { detectProjectType } from '@/src/components/folders/project-type.pure';
import { QuickOpenDialog } from '@/src/components/folders/quick-open';
import { isShortcut, shortcutKey } from '@/src/components/kit/shortcut';
import { useWindowKeys } from '@/src/components/kit/use-window-keys';
import { unsavedHolder } from '@/src/quarn-client/unsaved';
import { CollabChatPanel } from './collab-chat-panel';
import { CollabRightPanel } from './collab-right-panel';
import { CollabSidebar } from './collab-sidebar';
import { CollabToolbar } from './collab-toolbar';
import {
  draggedRight,
  draggedSidebar,
  draggedTerminal,
  fitPanels,
  START_TERMINAL_HEIGHT,
  START_WIDTHS,
} from './panel-sizes.pure';
import { PanelSplitter } from './panel-splitter';
import { TerminalPanel } from './terminal-panel';

/** One folder of this computer: its files, its shells, and an agent that works on it. */
export function CollabWorkspace() {
  const { showSidebar, showTerminal, rightPanelContent } = useCollabStore();
  const [quickOpen, setQuickOpen] = useState(false);
  // The file last picked in quick open. It goes down to the right panel through the `FileToType`
  // context. Each pick makes a new object, so picking the same path twice still counts as a
  // change.
  const [fileToType, setFileToType] = useState<ContextType<typeof FileToType>>(null);
  const [newFolder, setNewFolder] = useState(false);
  const [terminalHeight, setTerminalHeight] = useState(START_TERMINAL_HEIGHT);
  const showRight = rightPanelContent.type !== 'none';
  const place = useRef<HTMLDivElement>(null);
  const { widths, setWidths, total } = useFittedPanels(place, showSidebar, showRight);
  // The size an area had when its drag began. One ref serves all three splitters, as each sets it
  // at its own start. `PanelSplitter` tells the distance since that start, so sizes must be worked
  // out from here: from 240, moves of 10 and then 30 give 250 and 270, where adding to the current
  // width would give 280.
  const dragged = useRef(0);

  useWorkspaceKeys(() => setQuickOpen((shown) => !shown));
  useLeavingGuard();
  useProjectType();

  return (
    <div className="flex h-full min-h-0 flex-col border-t bg-surface">
      <h1 className="sr-only">Collab</h1>
      <CollabToolbar onNewFolder={() => setNewFolder(true)} />
      <NewProjectFolderDialog open={newFolder} onClose={() => setNewFolder(false)} />
      <div ref={place} className="flex min-h-0 flex-1">
        {/* Hidden, it still follows the open files. */}
        <div className="min-h-0 shrink-0" hidden={!showSidebar} style={{ width: widths.sidebar }}>
          <CollabSidebar />
        </div>
        {showSidebar ? (
          <PanelSplitter
            direction="col"
            label="Width of the files"
            size={widths.sidebar}
            onDragStart={() => {
              dragged.current = widths.sidebar;
            }}
            onDrag={(moved) =>
              setWidths((now) => ({ ...now, sidebar: draggedSidebar(dragged.current, moved) }))
            }
          />
        ) : null}
        <div className="flex min-w-0 flex-1 flex-col">
          <div className="min-h-0 flex-1">
            <CollabChatPanel />
          </div>
          {showTerminal ? (
            <>
              <PanelSplitter
                direction="row"
                label="Height of the terminal"
                size={terminalHeight}
                onDragStart={() => {
                  // The terminal lies below its splitter, so dragging up makes it higher: from
                  // 250, a move of -50 gives 300. `draggedTerminal` keeps it between 100 and 600.
                  dragged.current = terminalHeight;
                }}
                onDrag={(moved) => setTerminalHeight(draggedTerminal(dragged.current, moved))}
              />
              <div className="min-h-0 shrink-0" style={{ height: terminalHeight }}>
                <TerminalPanel />
              </div>
            </>
          ) : null}
        </div>
        {showRight ? (
          <>
            <PanelSplitter
              direction="col"
              label="Width of the open file"
              size={widths.right}
              onDragStart={() => {
                // This panel lies right of its splitter, so a move to the left widens it. A hidden
                // sidebar counts as 0 although its width is kept. With a total of 1200 and a
                // sidebar of 240 the most is 1200 - 240 - 320 = 640, so from 500 a move of -200
                // ends at 640, not 700.
                dragged.current = widths.right;
              }}
              onDrag={(moved) =>
                setWidths((now) => ({
                  ...now,
                  right: draggedRight(dragged.current, moved, total(), showSidebar ? now.sidebar : 0),
                }))
              }
            />
            <div className="min-h-0 shrink-0" style={{ width: widths.right }}>
              <FileToType value={fileToType}>
                <CollabRightPanel />
              </FileToType>
            </div>
          </>
        ) : null}
      </div>
      <QuickOpen
        open={quickOpen}
        onOpen={(path) => setFileToType({ path, place: {} })}
        onClose={() => setQuickOpen(false)}
      />
    </div>
  );
}

/** Widths of the panels; they give way when the workspace gets narrower. */
function useFittedPanels(place: RefObject<HTMLDivElement | null>, sidebar: boolean, right: boolean) {
  const [widths, setWidths] = useState(START_WIDTHS);
  // A function and not a value, because the element exists only after mounting and its width is
  // wanted at the moment of the drag.
  const total = () => place.current?.clientWidth ?? window.innerWidth;
  // An observer reports once as soon as it starts, so the widths are also fitted on mounting and
  // whenever a panel is shown or hidden. With 240 and 500 in a workspace of 1000, the sidebar
  // becomes 1000 - 780 = 220 and the right panel 1000 - 520 = 480. The smaller widths replace the
  // former ones, so more room later doesn't bring those back.
  useEffect(() => {
    const element = place.current!;
    const observer = new ResizeObserver(() =>
      setWidths((now) => fitPanels(now, { sidebar, right }, element.clientWidth)),
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, [place, sidebar, right]);
  return { widths, setWidths, total };
}

function useWorkspaceKeys(toggleQuickOpen: () => void): void {
  useWindowKeys((event) => {
    if (!event.metaKey && !event.ctrlKey) return;
    // Read at the key press, so the handler acts on the current state and not on that of some
    // earlier render.
    const { showTerminal, setShowTerminal, rootPath } = useCollabStore.getState();
    // `code` names the physical key, so this works on keyboard layouts that put another character
    // there.
    if (event.code === 'Backquote') {
      event.preventDefault();
      setShowTerminal(!showTerminal);
    } else if (isShortcut(event) && shortcutKey(event) === 'p') {
      // Nobody wants to print the workspace.
      event.preventDefault();
      // Quick open searches a folder, so without one the key does nothing, though printing is held
      // back all the same.
      if (rootPath) toggleQuickOpen();
    }
  });
}

/**
 * Outside the component, so that it outlives it: coming back to the workspace must not subscribe a
 * second time.
 */
let guarded = false;

/** A reload or a closed window would take along what isn't saved, also while another page is shown. */
function useLeavingGuard(): void {
  // There is no cleanup, because the subscription has to go on after the workspace is left: the
  // open files live in the store, not in this component. Each change of the store reports anew
  // whether something is unsaved.
  useEffect(() => {
    if (guarded) return;
    guarded = true;
    const tellUnsaved = unsavedHolder('files');
    useCollabStore.subscribe(() => tellUnsaved(hasUnsavedFiles()));
  }, []);
}

function QuickOpen({
  open,
  onOpen,
  onClose,
}: {
  open: boolean;
  onOpen: (path: string) => void;
  onClose: () => void;
}) {
  const rootPath = useCollabStore((store) => store.rootPath);
  const openFile = useOpenCollabFile();
  // Mounted only while open, so each opening starts the dialog afresh. Without a folder it stays
  // away even if `open` is true.
  return rootPath && open ? (
    <QuickOpenDialog
      folder={rootPath}
      onPick={(path) => {
        // Told before the file is opened, so that the viewer finds the mark when the file appears.
        onOpen(path);
        void openFile(path);
      }}
      onClose={onClose}
    />
  ) : null;
}

/**
 * Works from the entries that the sidebar puts into the store, which is one reason why the sidebar
 * stays mounted while hidden. Only the names count, not where in the folder they lie.
 */
function useProjectType(): void {
  const entries = useCollabStore(({ fileEntries }) => fileEntries);
  useEffect(() => {
    // An empty list tells nothing about the project, so the type found before is left as it is.
    if (entries.length === 0) return;
    useCollabStore.getState().setProjectType(detectProjectType(new Set(entries.map(({ name }) => name))));
  }, [entries]);
}
