'use client';

import { Clapperboard, ExternalLink, Folder, FolderPen, RotateCw } from 'lucide-react';
import { useMemo, useState } from 'react';
import { framedAddress } from '@/common/apps/preview-address.pure';
import { to } from '@/common/daemon/routes';
import type { VideoPreviewStart } from '@/common/records/video-workspace';
import { PreviewFrame } from '@/src/components/apps/running/preview-frame';
import { openExternalUrl, openInlineMention } from '@/src/components/common/open-links';
import { PointButton, PreviewAddress, usePointing } from '@/src/components/composer/use-pointing';
import { EmptyState, ErrorNote, FoldSummary, IconButton, Spinner } from '@/src/components/kit';
import { ProjectComposer } from '@/src/components/projects/project-composer';
import { useSharedRead } from '@/src/quarn-client/shared-read';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/** Seen with every message that is sent from here; what only agents need stands where the line is cut off. */
const FOR_AGENTS = 'Where the videos of this project are made. `npx hyperframes docs` says how.';

/** What lies in the folder, as a film; below it one asks for changes. */
export function FolderVideo({
  projectId,
  kind,
  folder,
  onMove,
}: {
  projectId: string;
  kind: string;
  folder: string;
  onMove: () => void;
}) {
  const call = useQuarnAction();
  // Reading also starts the preview, by a POST. A refused call is handed on as data with a null
  // url and its message, so NotShown can tell of it like any other failure to start.
  const {
    data: started,
    refreshing,
    reload,
  } = useSharedRead<VideoPreviewStart>(
    `video preview ${kind} ${folder}`,
    async () => {
      const path = to('/projects/:projectId/creative/preview', { projectId });
      const reply = await call({ path, method: 'POST', body: { kind, workspacePath: folder } });
      return reply.ok ? reply.data : { url: null, error: reply.error.message };
    },
    // An agent may have begun the video, or mended what kept it from showing.
    { about: { kind: 'app-files', of: { projectId } } },
  );
  // Serves as the key of the frame. A raised count mounts a new one, even if the address stays the
  // same.
  const [shows, setShows] = useState(0);
  // Undefined until there is an address, and much hangs on that: the frame, the pointing button
  // and whether the browser button can be pressed.
  const framed = started?.url ? framedAddress(started.url, 'videos') : undefined;
  // The frame itself gets setFrame, and the toolbar shares the rest.
  const { setFrame, ...point } = usePointing(framed);

  // Both steps are needed: the first asks for the preview again, the second loads the page in the
  // frame afresh.
  const again = () => {
    reload();
    setShows((count) => count + 1);
  };
  // Keeps the same array between renders while the folder stays, so the composer doesn't see a new
  // one each time.
  const about = useMemo(
    () => [{ type: 'folder', label: 'Videos', value: folder, note: FOR_AGENTS }],
    [folder],
  );
  // Labels double as React keys, so they must differ. The browser button is recognized by its
  // ExternalLink icon when it is disabled; with another icon it would stay enabled without an
  // address. It opens the address as started, not the framed one.
  const tools = [
    { label: 'Load it again', icon: <RotateCw />, run: again },
    { label: 'Open in your browser', icon: <ExternalLink />, run: () => openExternalUrl(started?.url) },
    { label: 'Open the folder', icon: <Folder />, run: () => openInlineMention('folder', folder) },
    { label: 'Use another folder', icon: <FolderPen />, run: onMove },
  ];
  // Without a frame, the middle shows either NotShown or a spinner. A failure gives way to the
  // spinner while it is read again, but an empty folder keeps its invitation, so that it doesn't
  // flicker whenever files change. Before the first answer there is only the spinner.
  return (
    <section aria-label="Videos" className="flex h-full min-h-0 flex-col bg-surface">
      <div className="flex h-10 shrink-0 items-center gap-1 border-b px-3">
        <PreviewAddress listens={point.listens} address={folder} />
        {framed ? <PointButton {...point} /> : null}
        {tools.map(({ label, icon, run }) => (
          <IconButton
            key={label}
            size="tool"
            label={label}
            disabled={icon.type === ExternalLink && !framed}
            onClick={run}
          >
            {icon}
          </IconButton>
        ))}
      </div>
      {framed ? (
        <PreviewFrame ref={setFrame} key={shows} url={framed} title="Videos" className="min-h-0 flex-1" />
      ) : (
        <div className="grid min-h-0 flex-1 place-items-center overflow-y-auto p-8">
          {started && (isEmpty(started) || !refreshing) ? (
            <NotShown {...started} onRetry={again} />
          ) : (
            <Spinner label="Getting the preview ready…" />
          )}
        </div>
      )}
      <div className="mx-auto w-full max-w-[52rem] shrink-0 px-6 py-4">
        <ProjectComposer
          projectId={projectId}
          draft={`videos:${projectId}`}
          placeholder="What should the video show?"
          about={about}
        />
      </div>
    </section>
  );
}

/**
 * Known only by these words in the detail. Should they change, an empty folder would be shown as
 * an error.
 */
const isEmpty = ({ detail }: VideoPreviewStart) => Boolean(detail?.includes('No composition found'));

/**
 * The rest of the props is the start as it was read, put together again so that isEmpty can judge
 * it here as FolderVideo does.
 */
function NotShown({ onRetry, ...started }: VideoPreviewStart & { onRetry: () => void }) {
  const { error, detail } = started;
  // Comes before the error, because a folder without a video may bring one along, and here it only
  // means that nothing has been made yet.
  if (isEmpty(started)) {
    return (
      <EmptyState icon={<Clapperboard />} title="No video yet">
        Say below what it should show. Once your team has begun, you watch it here.
      </EmptyState>
    );
  }
  // An empty message also gets the general sentence, and the longer detail stays folded until
  // somebody asks for it.
  return (
    <div className="w-full max-w-xl space-y-2">
      <ErrorNote reason={error || "The editor didn't start."} onRetry={onRetry} />
      {detail ? (
        <details className="group text-xs">
          <FoldSummary className="text-muted-foreground hover:text-foreground">What it said</FoldSummary>
          <pre className="mt-1 max-h-60 overflow-auto whitespace-pre-wrap rounded-md bg-muted p-3">
            {detail}
          </pre>
        </details>
      ) : null}
    </div>
  );
}
