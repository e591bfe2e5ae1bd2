'use client';

import { FolderOpen, FolderPlus, LayoutList, PanelLeft, SquareTerminal, X } from 'lucide-react';
import { usePathname, useRouter } from 'next/navigation';
import { useEffect, useRef, useState } from 'react';
import { closeTerminal } from '@/src/components/common/terminal-view';
import { FolderGlyph } from '@/src/components/files/file-icons';
import { chooseFolder } from '@/src/components/folders/choose-folder';
import { type CollabTab, useCollabStore } from '@/src/components/folders/collab-store';
import { closeCollabFolder, switchFolder, unsavedIn } from '@/src/components/folders/folders';
import { ToolButton } from '@/src/components/folders/tool-button';
import { ConfirmDialog, cn, SegmentedTabs, scrollSideways } from '@/src/components/kit';
import { isApple } from '@/src/components/kit/shortcut';

/**
 * Holds hardly any state of its own: the buttons flip flags in the collab store, and
 * `CollabWorkspace` shows or hides its areas by them. Only "New folder" is passed up, because its
 * dialog stands in the workspace. The folder tabs lie in a strip of their own that scrolls
 * sideways, so many open folders don't push the other buttons out.
 */
export function CollabToolbar({ onNewFolder }: { onNewFolder: () => void }) {
  const { collabTabs, showSidebar, showTerminal, rightPanelContent } = useCollabStore();
  const { setShowSidebar, setShowTerminal, setRightPanelContent } = useCollabStore();
  // The right side shows one thing at a time. From an open file the button leads to the summary,
  // and from the summary to "none", which closes the panel; it doesn't go back to the file.
  const showsSummary = rightPanelContent.type === 'preview-summary';
  return (
    <div
      role="toolbar"
      aria-label="Workspace"
      className="flex h-10 shrink-0 items-center gap-1 border-b bg-surface px-2"
    >
      <CollabNavSwitch />
      <Divider />
      <ToolButton label="Toggle file tree" pressed={showSidebar} onClick={() => setShowSidebar(!showSidebar)}>
        <PanelLeft aria-hidden="true" />
      </ToolButton>
      <div
        onWheel={scrollSideways}
        className="flex min-w-0 items-center gap-0.5 overflow-x-auto [scrollbar-width:none]"
      >
        {collabTabs.map((tab) => (
          <CollabFolderTab key={tab.id} tab={tab} />
        ))}
      </div>
      <ToolButton label="Open folder" onClick={() => void chooseFolder()}>
        <FolderOpen aria-hidden="true" />
      </ToolButton>
      <ToolButton label="New folder" onClick={onNewFolder}>
        <FolderPlus aria-hidden="true" />
      </ToolButton>
      <span className="flex-1" />
      <Divider />
      <ToolButton
        // With Cmd the key changes windows on a Mac.
        label={`Terminal (${isApple() ? '⌃' : 'Ctrl+'}\`)`}
        pressed={showTerminal}
        onClick={() => setShowTerminal(!showTerminal)}
      >
        <SquareTerminal aria-hidden="true" />
      </ToolButton>
      <ToolButton
        label="Preview Summary"
        pressed={showsSummary}
        onClick={() => setRightPanelContent({ type: showsSummary ? 'none' : 'preview-summary' })}
      >
        <LayoutList aria-hidden="true" />
      </ToolButton>
    </div>
  );
}

const Divider = () => <span aria-hidden="true" className="mx-1 h-4 w-px shrink-0 bg-border" />;

function CollabNavSwitch() {
  const router = useRouter();
  // Every path that doesn't start with "/collab" counts as the dashboard, so one of the two tabs
  // is always marked. Choosing the marked one pushes no route, which keeps repeated clicks out of
  // the browser's history.
  const current = usePathname().startsWith('/collab') ? '/collab' : '/dashboard';
  return (
    <SegmentedTabs
      size="sm"
      label="What to work with"
      value={current}
      onChange={(href) => href !== current && router.push(href)}
      options={[
        { value: '/dashboard', label: 'Tasks' },
        { value: '/collab', label: 'Collab' },
      ]}
      className="shrink-0"
    />
  );
}

/**
 * Two buttons side by side in a div, because a button must not hold another: one switches to the
 * folder, the other closes it. The close button of a tab that isn't current is merely transparent,
 * so the keyboard still reaches it and focus makes it visible.
 */
function CollabFolderTab({ tab }: { tab: CollabTab }) {
  const current = useCollabStore(({ activeCollabTabId }) => activeCollabTabId === tab.id);
  const shown = useRef<HTMLDivElement>(null);
  const [asking, setAsking] = useState(false);
  // A folder can become current while its tab is scrolled out of the strip. "nearest" moves the
  // strip just as far as needed, so a tab already in full view stays where it is.
  useEffect(() => {
    if (current) shown.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [current]);
  // The folder is closed first; what that returns names the terminals, which are then closed by
  // their ids. Both ways of closing, with and without the question, come through here.
  const close = () => {
    for (const { id } of closeCollabFolder(tab.id)) closeTerminal(id);
  };
  // Counted only while the question is shown, to spare the lookup on other renders. The close
  // button doesn't use this number but asks `unsavedIn` at the click, since a file may have
  // changed without this tab being drawn again.
  const unsaved = asking ? unsavedIn(tab.rootPath).length : 0;
  return (
    <div
      ref={shown}
      className={cn(
        'group flex h-7 shrink-0 items-center rounded-md text-muted-foreground hover:bg-accent',
        current && 'bg-secondary text-foreground hover:bg-secondary',
      )}
    >
      <button
        type="button"
        title={tab.rootPath}
        aria-current={current || undefined}
        onClick={() => switchFolder(tab.id)}
        className="bm-focus flex h-full min-w-0 items-center gap-1.5 rounded-md pl-2"
      >
        <FolderGlyph size={14} open={current} />
        <span className="max-w-36 truncate">{tab.rootName}</span>
      </button>
      <button
        type="button"
        aria-label={`Close ${tab.rootName}`}
        onClick={() => (unsavedIn(tab.rootPath).length > 0 ? setAsking(true) : close())}
        className={cn(
          'bm-focus mx-1 grid size-4.5 place-items-center rounded-sm hover:bg-secondary',
          !current && 'opacity-0 focus-visible:opacity-100 group-hover:opacity-100',
        )}
      >
        <X aria-hidden="true" className="size-3" />
      </button>
      {asking ? (
        <ConfirmDialog
          title={`Close ${tab.rootName} without saving?`}
          description={
            unsaved === 1 ? 'One file has unsaved changes.' : `${unsaved} files have unsaved changes.`
          }
          action="Close without saving"
          onConfirm={async () => {
            close();
            return null;
          }}
          onClose={() => setAsking(false)}
        />
      ) : null}
    </div>
  );
}
