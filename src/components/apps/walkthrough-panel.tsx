'use client';

import { GalleryHorizontalEnd } from 'lucide-react';
import { to } from '@/common/daemon/routes';
import { EmptyState, PanelCaption, PanelFailed, panelFailure, Spinner } from '@/src/components/kit';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { PhotographedPage, PhotographsHeader } from './photographed-page';
import { usePhotographs } from './use-photographs';
import { LOOKS_AGAIN } from './written-files';

/** The main way through an app, page by page, as it looks now. */
export function WalkthroughPanel({ appId }: { appId: string }) {
  // Read again every five seconds, so that steps an agent has just written show up without a
  // reload.
  const { data, error, loading, reload } = useQuarnFetch(
    to('/apps/:appId/walkthrough', { appId }),
    LOOKS_AGAIN,
  );
  // Nothing is photographed until the header's control calls for it. The pictures are kept apart
  // from `data`, so reading the walkthrough again doesn't discard them.
  const photographs = usePhotographs(() =>
    askDaemon({ path: to('/apps/:appId/walkthrough/capture', { appId }), method: 'POST' }),
  );
  const failure = panelFailure(error);
  // A failure takes over the panel only while there is no data. With steps in hand, a failed
  // refresh goes unmentioned.
  if (!data) {
    return failure ? (
      <PanelFailed failure={failure} onRetry={reload} />
    ) : loading ? (
      <Spinner label="Reading the walkthrough…" />
    ) : null;
  }
  const { title, steps, notes, caption } = data;
  // A walkthrough can be declared and still have no steps; then its own title and notes are shown.
  // If none is declared, the hint `NONE` follows the notes. The caption is used only when both are
  // empty.
  if (steps.length === 0) {
    return (
      <EmptyState icon={<GalleryHorizontalEnd />} title={data.declared ? title : 'No walkthrough yet'}>
        {[...notes, data.declared ? '' : NONE].filter(Boolean).join(' ') || caption}
      </EmptyState>
    );
  }
  // Pictures belong to steps by position: `shots[2]` goes with the third step. Before the first
  // capture `taken` is null, and the pages are shown without one.
  const { taken, busy } = photographs;
  return (
    <div className="space-y-3">
      <PhotographsHeader title={title} photographs={photographs} notes={notes} />
      <ol className="grid grid-cols-[repeat(auto-fill,minmax(14rem,1fr))] gap-3">
        {steps.map(({ route, caption: words }, i) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a way may come back to a page
          <li key={i} className="grid">
            <PhotographedPage name={`${i + 1}. ${words}`} route={route} shot={taken?.shots[i]} />
          </li>
        ))}
      </ol>
      <PanelCaption role="status">
        {busy ? 'Photographing the pages, one after another…' : (taken?.caption ?? caption)}
      </PanelCaption>
    </div>
  );
}

/**
 * Read only when the panel renders, by which time the module has loaded, so it can stand below its
 * use.
 */
const NONE = 'Ask your agent for one: the main pages of this app in order, with a line about each.';
