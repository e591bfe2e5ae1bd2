'use client';

import { ExternalLink, RotateCw, TriangleAlert } from 'lucide-react';
import { useEffect, useState } from 'react';
import { openExternalUrl } from '@/src/components/common/open-links';
import { PointButton, PreviewAddress, usePointing } from '@/src/components/composer/use-pointing';
import { IconButton, Spinner } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

/** A page of this computer in a frame. It runs its scripts, and reaches nothing of Brimlet. */
export function LocalPagePreview({ path, title }: { path: string; title: string }) {
  const { data, error, reload } = useQuarnFetch('/preview', { query: { path } });
  // Serves as the `key` of the frame: a new value makes React throw the frame away and load the
  // page afresh, even at the same `url`. `Date.now` is passed uncalled, so it runs for the first
  // render only.
  const [shownAt, setShownAt] = useState(Date.now);
  const url = data?.url;
  const { setFrame, loads, ...point } = usePointing(url);
  // Somebody may have gone on from this page to another one.
  const shown = data?.shownChangedAt;
  // The latest change that concerns the frame. `shown.pages` counts only after a second load: with
  // 100 for the file, 120 for `used` and 150 for `pages`, one load gives 120 and two give 150.
  // Without `shown` it is 0, which never causes a reload.
  const changedAt = data && shown ? Math.max(data.changedAt, shown.used, loads > 1 ? shown.pages : 0) : 0;
  // `shownAt` must end up no smaller than `changedAt`, or the effect would fire again and again.
  // If it is 1000 now and the file says 5000, the larger one is stored and the next run finds
  // nothing to do.
  useEffect(() => {
    // A file can come from a computer whose clock is ahead.
    if (changedAt > shownAt) setShownAt(Math.max(Date.now(), changedAt));
  }, [changedAt, shownAt]);

  return (
    <div className="flex h-full flex-col">
      <div className="flex h-9 shrink-0 items-center gap-1 border-b px-3">
        <PreviewAddress listens={point.listens} address={path} />
        {url ? <PointButton {...point} /> : null}
        <IconButton
          size="tool"
          label="Show it again"
          onClick={() => {
            // The new key reloads the frame at once; `reload` also asks for the address and the
            // times of change again.
            setShownAt(Date.now());
            reload();
          }}
        >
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
      {error ? (
        <p className="flex items-center justify-center gap-2 p-8 text-muted-foreground">
          <TriangleAlert aria-hidden="true" className="size-4 shrink-0 text-warning" />
          {error.message || 'Brimlet could not open a preview for this page.'}
        </p>
      ) : url ? (
        <iframe
          ref={setFrame}
          key={shownAt}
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
