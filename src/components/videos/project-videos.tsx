'use client';

import { Clapperboard } from 'lucide-react';
import { Fragment } from 'react';
import { toast } from 'sonner';
import { to } from '@/common/daemon/routes';
import { CanvasSelectionProvider } from '@/src/components/composer/canvas-selection';
import { Button, EmptyState, ErrorNote, PageSkeleton, useBusy } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { FolderVideo } from './video-preview';

/**
 * Goes along with reading, saving and stopping, so that all three speak of the same kind of
 * folder.
 */
const KIND = 'video-editings';

/** The folder of this computer in which a project's videos are made, and how they look now. */
export function ProjectVideos({ projectId }: { projectId: string }) {
  const path = to('/projects/:projectId/creative/workspace', { projectId });
  const call = useQuarnAction();
  const { data: folder, error, reload } = useQuarnFetch(path, { query: { kind: KIND } });

  // Saves the folder, reads it again and then stops the preview of the one before. A refusal ends
  // it early, with the old folder and its preview left as they were.
  const [busy, take] = useBusy(async (chosen: string) => {
    const reply = await call({ path, method: 'PUT', body: { kind: KIND, path: chosen } });
    if (!reply.ok) {
      const description = reply.error.message;
      toast.error('That folder can’t be used. Choose another one.', { description });
      return;
    }
    if (reply.data.detail) toast(reply.data.detail);
    reload();
    // Here folder is still the one from before the save, since reload can't change what this call
    // has captured. Going from A to B stops A. A folder that was only offered isn't stopped, and
    // choosing A again must not stop the preview that stays in use.
    if (!folder?.chosen || !folder.path || folder.path === chosen) return;
    // Nobody looks at the former one any more.
    const former = { kind: KIND, workspacePath: folder.path };
    const stop = to('/projects/:projectId/creative/preview/stop', { projectId });
    // Nobody waits for the reply, so a slow stop doesn't keep the buttons busy.
    void call({ path: stop, method: 'POST', body: former });
  });
  const choose = async () => {
    // Outside the desktop app there may be no picker. That, a picker that fails and one that gives
    // no path all end the same way: nothing is saved.
    const chosen = await desktopApi()
      ?.selectFolder()
      .catch(() => null);
    if (chosen?.path) await take(chosen.path);
  };

  // An error takes the page only while there is no folder to show. It has to come before the
  // skeleton, which would otherwise hide it.
  if (error && !folder) return <ErrorNote className="m-6" reason={error.message} onRetry={reload} />;
  if (!folder) return <PageSkeleton />;
  if (folder.chosen && folder.path) {
    // The key makes another folder mount everything below anew, so no state of the former preview
    // is carried over.
    return (
      <CanvasSelectionProvider key={folder.path} place={`videos:${folder.path}`}>
        <FolderVideo projectId={projectId} kind={KIND} folder={folder.path} onMove={choose} />
      </CanvasSelectionProvider>
    );
  }
  // A path can be known without being chosen. It is then only offered, and one click takes it.
  const { path: offered } = folder;
  return (
    <div className="grid h-full place-items-center p-8">
      <EmptyState
        icon={<Clapperboard />}
        title="Where should videos be made?"
        action={
          <div className="flex gap-2">
            {offered ? (
              <Button size="sm" disabled={busy} onClick={() => take(offered)}>
                Use this folder
              </Button>
            ) : null}
            <Button size="sm" variant="outline" disabled={busy} onClick={choose}>
              {offered ? 'Choose another' : 'Choose a folder'}
            </Button>
          </div>
        }
      >
        {offered ? <FolderName name={folder.label ?? offered} /> : folder.reason}
        {folder.state === 'ours' ? (
          <p className="mt-2">It was used for videos before. Choose another folder to keep them apart.</p>
        ) : null}
      </EmptyState>
    </div>
  );
}

/** A path that ends its lines behind a slash, where one stops reading. */
const FolderName = ({ name }: { name: string }) =>
  name.split(/(?<=[\\/])/).map((part, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a path never changes its order
    <Fragment key={index}>
      {part}
      <wbr />
    </Fragment>
  ));
