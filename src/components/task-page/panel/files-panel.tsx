'use client';

import { ChevronLeft, ChevronRight, ExternalLink } from 'lucide-react';
import { useEffect, useState } from 'react';
import { fileAddressOf, fileNameOf, localArtifactPath } from '@/common/files/path-text.pure';
import type { PanelTab } from '@/src/components/common/panel-tabs.pure';
import { ArtifactContent } from '@/src/components/files/artifact-content';
import { openArtifact } from '@/src/components/files/artifact-open';
import { ErrorNote, IconButton } from '@/src/components/kit';

/** Files that belong together, such as the pictures of one step, to leaf through. */
export function FilesPanel({ tab, cwd }: { tab: PanelTab; cwd?: string | null }) {
  const { files = [], record } = tab;
  // A position in `files`, not an id. The buttons are disabled at both ends, which keeps it in
  // range: with three files, 0 reads "1 / 3" and blocks Previous, 2 reads "3 / 3" and blocks Next.
  const [shown, setShown] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever opens the tab again chose a file of it
  useEffect(() => {
    // Runs for each new tab object, also when it holds the same files, and so drops the place that
    // was leafed to. A `record` that isn't among the files gives -1, which becomes the first file.
    setShown(
      Math.max(
        0,
        files.findIndex(({ id }) => id === record),
      ),
    );
  }, [tab]);
  // The position may still be that of the tab before, as the effect sets it only after this
  // render. With position 4 and a new tab of two files, `files[4]` is undefined and the first file
  // stands in.
  const file = files[shown] ?? files[0];
  // Only an empty list gets here, since any other has a first file.
  if (!file) return null;
  // Empty when the path can't be placed on this computer, as for a file inside the project while
  // no folder is linked. The button is then disabled and a note takes the place of the content.
  const path = localArtifactPath(file.path, cwd);
  // The content is keyed by its path, so leafing to another file mounts it afresh and no state of
  // the last one carries over.
  return (
    <div className="flex h-full flex-col">
      <div className="flex h-9 shrink-0 items-center gap-1 border-b px-3">
        <span title={path ?? file.path} className="min-w-0 flex-1 truncate">
          {file.title}
        </span>
        {files.length > 1 ? (
          <>
            <IconButton label="Previous" disabled={shown === 0} onClick={() => setShown(shown - 1)}>
              <ChevronLeft />
            </IconButton>
            <span className="text-muted-foreground text-xs tabular-nums">
              {shown + 1} / {files.length}
            </span>
            <IconButton
              label="Next"
              disabled={shown === files.length - 1}
              onClick={() => setShown(shown + 1)}
            >
              <ChevronRight />
            </IconButton>
          </>
        ) : null}
        <IconButton
          label="Open in its own app"
          disabled={!path}
          onClick={() => void openArtifact({ href: path, local: true })}
        >
          <ExternalLink />
        </IconButton>
      </div>
      <div className="min-h-0 flex-1 overflow-auto p-4">
        {path ? (
          <ArtifactContent key={path} artifact={{ name: fileNameOf(path), url: fileAddressOf(path) }} asked />
        ) : (
          <ErrorNote reason="This points at a file inside the project folder, and no folder is linked yet." />
        )}
      </div>
    </div>
  );
}
