'use client';

import { ArrowRight, Download, ExternalLink, FolderOpen } from 'lucide-react';
import { useRouter } from 'next/navigation';
import { useMemo } from 'react';
import { toast } from 'sonner';
import type { ConversationArtifact } from '@/common/records/conversation';
import { messageOf } from '@/common/text/error-message.pure';
import { openExternalUrl, saveAsFile } from '@/src/components/common/open-links';
import { entityHref } from '@/src/components/common/page-links.pure';
import { InlineMarkdown } from '@/src/components/conversation/cards/card-kit';
import { openArtifact, previewedFile, revealArtifact } from '@/src/components/files/artifact-open';
import {
  type Deliverable,
  fileNameFor,
  isFolderKind,
  orderDeliverables,
  toDeliverable,
} from '@/src/components/files/deliverables.pure';
import { LocalThumbnail } from '@/src/components/files/local-thumbnail';
import { readBeginning } from '@/src/components/files/preview-content';
import { deliverableIcon } from '@/src/components/files/subtask-artifacts';
import { useArtifactChoice } from '@/src/components/files/use-artifact-choice';
import { Button, Chip, Mono, useBusy } from '@/src/components/kit';

/** What was handed over for one task, the most important first. */
export function DeliverablesOfTask({
  projectId,
  artifacts,
  cwd,
}: {
  projectId: string;
  artifacts: readonly ConversationArtifact[];
  cwd: string | null;
}) {
  // The cards are made from the artifacts and sorted, so positions no longer match. A row finds
  // its artifact again by id, which relies on toDeliverable keeping the id.
  const cards = useMemo(() => orderDeliverables(artifacts.map(toDeliverable)), [artifacts]);
  const router = useRouter();
  // One choice serves all rows, and its dialogs are rendered once, after the last of them.
  const { open, dialogs } = useArtifactChoice({
    cwd,
    // An entity has a page inside the project, so it opens by navigation in the app.
    onOpenEntity: (type, id) => router.push(entityHref(projectId, type, id)),
  });
  return (
    <ul className="divide-y border-t pl-9">
      {cards.map((card) => (
        <Row
          key={card.id}
          card={card}
          cwd={cwd}
          onOpen={() => open(artifacts.find(({ id }) => id === card.id)!)}
        />
      ))}
      {dialogs}
    </ul>
  );
}

/**
 * The title and the thumbnail open through onOpen, as does the button of a card with a documentId.
 * The action settles the rest: "open" goes to the href as an external address, "download" opens a
 * folder in place by way of openArtifact, and offers SaveCopy for anything that isn't a folder.
 */
function Row({ card, cwd, onOpen }: { card: Deliverable; cwd: string | null; onOpen: () => void }) {
  // The href serves two ends: for a local image it is the path that the thumbnail reads, for the
  // action "open" it is the address to go to.
  const { title, note, chips, kind, href, local, action, documentId } = card;
  return (
    <li className="flex items-start gap-3 py-2.5 pr-3">
      <span className="grid size-5 shrink-0 place-items-center">{deliverableIcon(card)}</span>
      <div className="min-w-0 flex-1">
        <button
          type="button"
          onClick={onOpen}
          className="bm-focus block max-w-full truncate rounded-sm text-left font-medium hover:underline"
        >
          {title}
        </button>
        {chips.length > 0 ? (
          <p className="mt-1 flex flex-wrap gap-1">
            {chips.map((chip) => (
              <Chip key={chip}>
                <Mono>{chip}</Mono>
              </Chip>
            ))}
          </p>
        ) : null}
        {note ? (
          <p className="mt-0.5 line-clamp-3 text-muted-foreground">
            <InlineMarkdown text={note} />
          </p>
        ) : null}
      </div>
      {kind === 'image' && local && href ? (
        <LocalThumbnail path={href} alt={title} className="h-12 w-20" onOpen={onOpen} />
      ) : null}
      {documentId ? (
        <Button variant="ghost" size="xs" aria-label={`Open ${title}`} onClick={onOpen}>
          Open
          <ArrowRight aria-hidden="true" />
        </Button>
      ) : null}
      {action === 'open' ? (
        <Button variant="ghost" size="xs" aria-label={`Open ${title}`} onClick={() => openExternalUrl(href)}>
          <ExternalLink aria-hidden="true" />
          Open
        </Button>
      ) : null}
      {action === 'download' && isFolderKind(kind) ? (
        <Button
          variant="ghost"
          size="xs"
          aria-label={`Open ${title}`}
          onClick={() => void openArtifact(card, cwd)}
        >
          <FolderOpen aria-hidden="true" />
          Open
        </Button>
      ) : action === 'download' ? (
        <SaveCopy card={card} cwd={cwd} />
      ) : null}
    </li>
  );
}

/** What is larger is shown where it lies instead. */
const MOST_BYTES = 100 * 1024 * 1024;

/** Puts a copy of a file among the downloads: the original lies somewhere in the project's folder. */
function SaveCopy({ card, cwd }: { card: Deliverable; cwd: string | null }) {
  // Without a file to read there is no button at all, see the return further down.
  const file = previewedFile(card, cwd);
  // saving disables the button for as long as this runs, so a second click can't start another
  // copy.
  const [saving, save] = useBusy(async () => {
    try {
      const read = file && (await readBeginning(file, MOST_BYTES, { asked: true }));
      // The read stops at MOST_BYTES, which is 104,857,600 bytes. Only a file that was read to its
      // end is saved, since a cut one would look like a complete download; any other is revealed
      // where it lies.
      if (read?.whole) saveAsFile(new Blob([read.bytes]), fileNameFor(card));
      else await revealArtifact(card, cwd);
    } catch (failure) {
      // Catches failures of the reading and of the revealing alike. The click handler doesn't
      // await save, so nobody further up would tell the owner.
      toast.error(messageOf(failure));
    }
  });
  // Has to come after useBusy, because a hook may not be skipped between renders.
  if (!file) return null;
  return (
    <Button
      variant="ghost"
      size="xs"
      aria-label={`Download ${card.title}`}
      disabled={saving}
      onClick={() => void save()}
    >
      <Download aria-hidden="true" />
      Download
    </Button>
  );
}
