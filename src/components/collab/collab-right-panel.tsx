'use client';

import { ExternalLink, X } from 'lucide-react';
import { KeepsState } from '@/src/components/common/kept-state';
import { openArtifact } from '@/src/components/files/artifact-open';
import { activeFile, useCollabStore } from '@/src/components/folders/collab-store';
import { CollabFileTabs } from '@/src/components/folders/file-tabs';
import { CollabFileViewer } from '@/src/components/folders/file-viewer';
import { ToolButton } from '@/src/components/folders/tool-button';
import { PreviewSummaryPanel } from './preview-summary';

/** Beside the talk: the open files, or what came of the tasks. */
export function CollabRightPanel() {
  // Decides both header and body: "file" shows the viewer, every other type the summary. For
  // "none" this panel isn't drawn at all, as `CollabWorkspace` leaves it out.
  const mode = useCollabStore(({ rightPanelContent }) => rightPanelContent.type);
  // Closing the panel only sets the type to "none"; nothing here closes the open files.
  const setContent = useCollabStore(({ setRightPanelContent }) => setRightPanelContent);
  // There may be no active file while the mode is "file". The header then shows the plain title
  // "File" instead of the tabs and the button for the native app, which needs a path, while the
  // body remains the viewer.
  const file = useCollabStore(activeFile);
  return (
    <section aria-label="Preview" className="flex h-full min-w-0 flex-col">
      <header className="flex h-9 shrink-0 items-center gap-0.5 border-b pr-1.5">
        {mode === 'file' && file ? (
          <>
            <CollabFileTabs />
            <ToolButton
              label="Open in native app"
              onClick={() => void openArtifact({ href: file.absolutePath, local: true })}
            >
              <ExternalLink aria-hidden="true" />
            </ToolButton>
          </>
        ) : (
          <h2 className="min-w-0 flex-1 truncate pl-3 font-medium">
            {mode === 'file' ? 'File' : 'Preview & Files'}
          </h2>
        )}
        <ToolButton label="Close panel" onClick={() => setContent({ type: 'none' })}>
          <X aria-hidden="true" />
        </ToolButton>
      </header>
      <div className="min-h-0 flex-1">
        <KeepsState>{mode === 'file' ? <CollabFileViewer /> : <PreviewSummaryPanel />}</KeepsState>
      </div>
    </section>
  );
}
