'use client';

import { downloadFile } from '@/src/components/common/open-links';
import { SummaryText } from '@/src/components/common/summary-text';
import { Button, ErrorNote, Modal, Mono } from '@/src/components/kit';
import { ArtifactContent } from './artifact-content';
import { openArtifact, previewedFile, revealArtifact } from './artifact-open';
import type { Deliverable } from './deliverables.pure';

/**
 * Kinds are trimmed and lower-cased before they are looked up here, so an entry has to be in lower
 * case.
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
  // No card means closed, so a caller can keep this mounted and pass null.
  if (!card) return null;
  const { href, local, summary } = card;
  // Text without an address counts as a summary whatever its kind is. With an address the kind
  // alone decides, so " Summary " with an href is still shown as text.
  const isSummary = SUMMARIES.includes(card.kind.trim().toLowerCase()) || (!href && Boolean(summary));
  // Null when no path here can be made out and the card has no remote address. The body then
  // explains itself: with an href it speaks of the folder that isn't linked, without one it says
  // that no file was recorded.
  const file = previewedFile(card, cwd);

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
            {local ? (
              <Button variant="ghost" size="sm" onClick={() => revealArtifact(card, cwd)}>
                Show in folder
              </Button>
            ) : file ? (
              <Button variant="ghost" size="sm" onClick={() => void downloadFile(href, file.name)}>
                Download
              </Button>
            ) : null}
            <Button variant="outline" size="sm" onClick={() => openArtifact(card, cwd)}>
              {local ? 'Open in its own app' : 'Open in browser'}
            </Button>
          </>
        ) : undefined
      }
    >
      {isSummary ? (
        <SummaryText text={card.note?.trim() || summary || ''} />
      ) : file ? (
        <ArtifactContent artifact={file} asked />
      ) : href ? (
        <ErrorNote reason="This points at a file inside the project folder, and no folder is linked yet." />
      ) : (
        <p className="py-8 text-center text-muted-foreground">This one recorded no file to open.</p>
      )}
    </Modal>
  );
}
