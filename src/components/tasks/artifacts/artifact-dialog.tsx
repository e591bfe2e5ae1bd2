'use client';

import { type ReactNode, useEffect, useState } from 'react';
import { type ArtifactViewer, artifactViewer, viewerRenders } from '@/common/files/open-rules.pure';
import { localArtifactPath } from '@/common/files/path-text.pure';
import { Button, ErrorNote, Modal, Mono, Spinner } from '@/src/components/kit';
import { SummaryText } from '@/src/components/tasks/thread/summary-text';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { openArtifact } from './artifact-open';
import type { Deliverable } from './deliverables.pure';
import { readPreviewText } from './preview-builders';

/**
 * Written in lower case because the card's kind is trimmed and lowered before the comparison: '
 * Completion_Summary ' matches.
 */
const SUMMARIES = ['summary', 'completion_summary'];

/** Shows one thing that an agent made, as far as a page can. */
export function ArtifactDialog({
  card,
  cwd,
  onClose,
}: {
  card: Deliverable | null;
  cwd?: string | null;
  onClose: () => void;
}) {
  // Both this and the hook below run before the early return, because React needs the same hooks
  // on every render. A null card therefore passes through them as viewer 'file' with no href.
  const viewer = card ? artifactViewer(card.kind, card.href) : 'file';
  const content = useContent(card, viewer, cwd);
  if (!card) return null;
  const { href, local, summary } = card;
  // Either the kind says so, or the card has a summary and no href. An image with an href and a
  // summary is still shown as an image.
  const isSummary = SUMMARIES.includes(card.kind.trim().toLowerCase()) || (!href && Boolean(summary));

  return (
    <Modal
      title={card.title}
      description={isSummary ? undefined : card.note}
      width="wide"
      onClose={onClose}
      footer={
        href ? (
          <>
            <Mono className="min-w-0 flex-1 truncate text-faint" title={href}>
              {href}
            </Mono>
            <Button variant="outline" size="sm" onClick={() => openArtifact(card, cwd)}>
              {local ? 'Open in its own app' : 'Open in browser'}
            </Button>
          </>
        ) : undefined
      }
    >
      {isSummary ? (
        <SummaryText text={card.note?.trim() || summary || ''} />
      ) : content.state === 'loading' ? (
        <Spinner label="Opening it…" className="flex min-h-40 justify-center" />
      ) : content.state === 'failed' ? (
        <ErrorNote reason={content.reason} />
      ) : (
        (viewOf(viewer, content, card) ?? (
          <p className="py-8 text-center text-muted-foreground">
            {href
              ? 'Brimlet can’t show this kind of file here — open it in the app you normally use for it.'
              : 'This one recorded no file to open.'}
          </p>
        ))
      )}
    </Modal>
  );
}

/**
 * A 'ready' with neither source nor text is a valid end: nothing failed, but there is nothing to
 * draw, and the dialog puts a sentence there instead.
 */
type Content =
  | { state: 'loading' }
  | { state: 'ready'; source?: string; text?: string }
  | { state: 'failed'; reason: string };

/**
 * Null means that this viewer has nothing to draw, which makes the dialog fall back to its
 * sentence. Text wins over the viewer, so a 'table' appears as plain text too.
 */
function viewOf(
  viewer: ArtifactViewer,
  { source, text }: Extract<Content, { state: 'ready' }>,
  { title }: Deliverable,
): ReactNode {
  if (text) {
    return <pre className="whitespace-pre-wrap break-words font-mono text-xs leading-relaxed">{text}</pre>;
  }
  if (!source) return null;
  switch (viewer) {
    case 'image':
      // biome-ignore lint/performance/noImgElement: any file of this computer, as it is
      return <img src={source} alt={title} className="mx-auto max-h-[70vh] max-w-full object-contain" />;
    case 'video':
      // biome-ignore lint/a11y/useMediaCaption: an agent's recording brings none
      return <video src={source} controls className="max-h-[70vh] w-full rounded-md bg-black" />;
    case 'audio':
      // biome-ignore lint/a11y/useMediaCaption: an agent's recording brings none
      return <audio src={source} controls className="w-full" />;
    case 'pdf':
      return (
        <iframe
          src={source}
          title={title}
          referrerPolicy="no-referrer"
          className="h-[70vh] w-full rounded-md"
        />
      );
    default:
      return null;
  }
}

/**
 * Turns a card into something to draw. Without an href or a rendering viewer it is ready and
 * empty; a web address becomes the source unread; a local file goes through read and ends as text
 * or as a source.
 */
function useContent(card: Deliverable | null, viewer: ArtifactViewer, cwd?: string | null): Content {
  const [content, setContent] = useState<Content>({ state: 'ready' });
  const { href = null, local = false } = card ?? {};

  useEffect(() => {
    if (!href || !viewerRenders(viewer)) return setContent({ state: 'ready' });
    // A web address is not fetched as text, so with viewer 'text' there is a source but no text,
    // and viewOf gives null for it.
    if (!local) return setContent({ state: 'ready', source: href });
    const path = localArtifactPath(href, cwd);
    if (!path) {
      const reason = 'This points at a file inside the project folder, and no folder is linked yet.';
      return setContent({ state: 'failed', reason });
    }
    // Set by the cleanup when the card changes or the dialog goes away. Without it, a slow read of
    // the first file could finish late and replace the content of the second.
    let overtaken = false;
    setContent({ state: 'loading' });
    const asText = viewer === 'text' || viewer === 'table';
    read(path, asText).then(
      (found) =>
        overtaken || setContent({ state: 'ready', ...(asText ? { text: found } : { source: found }) }),
      (error: unknown) => {
        // The message thrown by read reaches the reader here; an error without one, or a rejection
        // that is no Error, gets the general sentence.
        const reason = error instanceof Error && error.message ? error.message : GONE;
        if (!overtaken) setContent({ state: 'failed', reason });
      },
    );
    return () => {
      overtaken = true;
    };
  }, [href, local, viewer, cwd]);

  return content;
}

const GONE = 'Couldn’t open that — it may have been moved.';

/**
 * Reads a local file through the desktop app as a data address, and decodes that address if text
 * is wanted. Being async, it turns the throw below into a rejection, which useContent shows as a
 * failure.
 */
async function read(path: string, asText: boolean): Promise<string> {
  const desktop = desktopApi();
  if (!desktop) throw new Error('Open Brimlet Desktop to see files of this computer.');
  // What an agent made may lie outside the folders that a page may read texts from; each such file is let through here.
  const address = await desktop.collabReadFileAsDataUrl(path);
  // An empty answer becomes '', which is no failure: useContent reports it as ready, and viewOf
  // finds nothing to draw.
  if (!asText || !address) return address ?? '';
  const text = await readPreviewText({ url: address });
  // With a NUL in it, such as in a workbook, it is no text.
  return text.includes('\0') ? '' : text;
}
