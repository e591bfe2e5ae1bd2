'use client';

import { ExternalLink, RotateCw, TriangleAlert } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { openExternalUrl } from '@/src/components/common/open-links';
import { PointButton, PreviewAddress, usePointing } from '@/src/components/composer/use-pointing';
import { IconButton, Spinner } from '@/src/components/kit';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/** A page of this computer in a frame. It runs its scripts, and reaches nothing of Brimlet. */
export function LocalPagePreview({ path, title }: { path: string; title: string }) {
  const call = useQuarnAction();
  const [preview, setPreview] = useState<ApiFetchResult<{ url: string }> | null>(null);
  const [shows, setShows] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: showing it again asks again
  useEffect(() => {
    let left = false;
    setPreview(null);
    void call({ path: '/preview', query: { path } }).then((reply) => left || setPreview(reply));
    return () => {
      left = true;
    };
  }, [call, path, shows]);

  const url = preview?.data?.url;
  const { setFrame, ...point } = usePointing(url);
  return (
    <div className="flex h-full flex-col">
      <div className="flex h-9 shrink-0 items-center gap-1 border-b px-3">
        <PreviewAddress listens={point.listens} address={path} />
        {url ? <PointButton {...point} /> : null}
        <IconButton size="tool" label="Show it again" onClick={() => setShows((count) => count + 1)}>
          <RotateCw />
        </IconButton>
        <IconButton
          size="tool"
          label="Open in your browser"
          disabled={!url}
          onClick={() => openExternalUrl(url)}
        >
          <ExternalLink />
        </IconButton>
      </div>
      {preview?.error ? (
        <p className="flex items-center justify-center gap-2 p-8 text-muted-foreground">
          <TriangleAlert aria-hidden="true" className="size-4 shrink-0 text-warning" />
          {preview.error.message || 'Brimlet could not open a preview for this page.'}
        </p>
      ) : url ? (
        <iframe
          ref={setFrame}
          key={shows}
          src={url}
          title={title}
          sandbox="allow-scripts allow-forms allow-popups allow-modals"
          referrerPolicy="no-referrer"
          className="scheme-light min-h-0 flex-1 bg-white"
        />
      ) : (
        <div className="grid flex-1 place-items-center">
          <Spinner />
        </div>
      )}
    </div>
  );
}
