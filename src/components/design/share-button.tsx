'use client';

import { ExternalLink, Share2 } from 'lucide-react';
import { useState } from 'react';
import type { PublishResult } from '@/common/design/design-records';
import { SharedCanvas } from '@/common/records/shared-canvas';
import { readTime } from '@/common/text/relative-time.pure';
import { plural } from '@/common/text/title-case.pure';
import { openExternalUrl } from '@/src/components/common/open-links';
import {
  Button,
  CopyButton,
  ErrorNote,
  IconButton,
  Popover,
  PopoverContent,
  PopoverTrigger,
  Spinner,
  Surface,
  useTry,
} from '@/src/components/kit';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';

/**
 * One address for reading, publishing with POST and ending the share with DELETE.
 */
const PATH = '/design-pages/publish';

interface Shares {
  projectId: string;
  /** Of all pages: agents put some there that one may never have scrolled to. */
  titles: readonly string[];
  /** The pictures are taken of the files, so what is shown here has to be in them first. */
  hasUnsaved: boolean;
  /**
   * False when something couldn't be saved, which stops the sharing. It is asked before every
   * share or update, also when `hasUnsaved` is false, as that only changes the words on the
   * button.
   */
  onSave: () => Promise<boolean>;
}

/** Shows the board to people without Brimlet, as pictures at an address. */
export function ShareButton(shares: Shares) {
  const [open, setOpen] = useState(false);
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <Surface elevation="floating" radius="md" data-board-panel>
        <PopoverTrigger asChild>
          <Button size="sm" variant="ghost" className="text-foreground">
            <Share2 aria-hidden="true" />
            Share
          </Button>
        </PopoverTrigger>
      </Surface>
      <PopoverContent align="end" className="w-80">
        <Shared {...shares} />
      </PopoverContent>
    </Popover>
  );
}

/**
 * Reads how the board is shared now and offers to share, update or stop. What it shows about the
 * share comes from that reading, not from the answer to a click, so each success has to be
 * followed by a reload.
 */
function Shared({ projectId, titles, hasUnsaved, onSave }: Shares) {
  const call = useQuarnAction();
  const { data, error, loading, reload } = useQuarnFetch(PATH, {
    query: { projectId },
    reads: SharedCanvas,
  });
  // The answer to the last publish in this panel, kept for the pages it had to skip. The reading
  // above is used for the link and the time.
  const [result, setResult] = useState<PublishResult | null>(null);

  // One action for both buttons: true shares or updates, false stops. A text that it returns is
  // the failure to show, and returning nothing means success.
  const [busy, run, failure] = useTry('Shared board', async (shares: boolean) => {
    // Pages skipped last time must not stay on show while a new attempt runs or after it fails.
    setResult(null);
    // Saving comes before the request, and a failed save ends it here, so what was shared before
    // stays as it was. Stopping needs no save.
    if (shares && !(await onSave()))
      return 'Some of your changes couldn’t be saved, so nothing new is shared.';
    const sharing = shares ? await call({ path: PATH, method: 'POST', body: { projectId } }) : null;
    // Null means that stopping was asked for. A failed POST is still an answer and not null, so it
    // goes on to the check below and never turns into a DELETE.
    const answer = sharing ?? (await call({ path: PATH, method: 'DELETE', query: { projectId } }));
    // Leaves before the reload, so the panel keeps showing the last known state beside the error.
    if (!answer.ok) return answer.error.message || 'The board couldn’t be shared. Try again.';
    // After stopping there is no publish to report, so this is null.
    setResult(sharing?.data ?? null);
    // Fetches the state again, from which the heading, the link and the button for stopping
    // follow.
    reload();
  });

  if (loading) return <Spinner />;
  // Without a time of publishing the board counts as not shared, even if an answer came.
  const shared = data?.publishedAt ? data : null;
  const skipped = result?.skipped ?? [];
  // Also used in lower case after a save: with unsaved changes on a shared board the button says
  // "Save and update".
  const action = shared ? 'Update' : 'Share';
  return (
    <div className="flex flex-col gap-3 text-sm">
      <div>
        <p className="font-medium">{shared ? 'The board is shared' : 'Share this board'}</p>
        <p className="mt-0.5 text-muted-foreground text-xs">
          {shared
            ? `${plural(shared.pages.length, 'page')} as of ${new Date(readTime(shared.publishedAt)).toLocaleString([], { dateStyle: 'medium', timeStyle: 'short' })}. Later changes show once you update it.`
            : 'Whoever has the link sees pictures of all pages with your arrows and notes.'}
        </p>
        <p className="mt-1.5 max-h-32 overflow-y-auto text-xs">
          {shared ? 'An update shows' : 'These are'}: {titles.join(', ')}.
        </p>
      </div>
      {shared?.url ? (
        <div className="flex items-center gap-1 rounded-md border bg-sunken py-1 pr-1 pl-2">
          <span className="min-w-0 flex-1 truncate font-mono text-2xs">{shared.url}</span>
          <CopyButton text={shared.url} />
          <IconButton size="xs" label="Open in your browser" onClick={() => openExternalUrl(shared.url)}>
            <ExternalLink />
          </IconButton>
        </div>
      ) : null}
      {skipped.length > 0 ? (
        <div className="max-h-32 overflow-y-auto text-warning text-xs">
          {[...new Set(skipped.map(({ reason }) => reason))].map((reason) => {
            // Puts the pages with the same reason on one line. Within this callback `titles` means
            // the skipped pages and hides the prop with all titles.
            const titles = skipped.filter((page) => page.reason === reason).map(({ title }) => title);
            return (
              <p key={reason}>
                Without a picture ({reason}): {titles.join(', ')}
              </p>
            );
          })}
        </div>
      ) : null}
      {failure || error ? <ErrorNote compact reason={failure || error?.message} /> : null}
      <div className="flex gap-2">
        <Button size="sm" onClick={() => run(true)} loading={busy}>
          {busy ? 'Taking pictures…' : hasUnsaved ? `Save and ${action.toLowerCase()}` : action}
        </Button>
        {shared ? (
          <Button size="sm" variant="ghost" disabled={busy} onClick={() => run(false)}>
            Stop sharing
          </Button>
        ) : null}
      </div>
    </div>
  );
}
