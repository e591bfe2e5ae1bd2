'use client';

import { type ReactNode, useState } from 'react';
import { artifactBrimletOpenLabel, hasBrimletArtifactDestination } from '@/common/files/open-rules.pure';
import { localArtifactPath } from '@/common/files/path-text.pure';
import type { ConversationArtifact } from '@/common/records/conversation';
import { useHasAppTab } from './app-tab';
import { ArtifactDialog } from './artifact-dialog';
import {
  type ArtifactOpeners,
  openArtifact,
  openArtifactRow,
  placeOfArtifact,
  revealArtifact,
} from './artifact-open';
import { ArtifactOpenDialog } from './artifact-open-dialog';
import { type Deliverable, isFolderKind, toDeliverable } from './deliverables.pure';

/**
 * What happens when an artifact of a list is pressed: the choice where to open it, and the dialog that shows it.
 * `choose` goes to the row, `dialogs` anywhere beside the list. `preview` may take over what "in Brimlet" means.
 */
export function useArtifactChoice({
  cwd,
  preview,
  ...openers
}: ArtifactOpeners & {
  cwd?: string | null;
  /** Answers whether it showed the artifact. */
  preview?: (artifact: ConversationArtifact) => boolean;
}): {
  choose: (artifact: ConversationArtifact) => void;
  /** Shows it in Brimlet without asking, where that can be done. */
  open: (artifact: ConversationArtifact) => void;
  dialogs: ReactNode;
} {
  const hasAppTab = useHasAppTab();
  const [chosen, setChosen] = useState<ConversationArtifact | null>(null);
  const [shown, setShown] = useState<Deliverable | null>(null);

  const card = chosen && toDeliverable(chosen);
  // What is only words lies nowhere else: there is nothing to choose.
  const words =
    card?.href === null && placeOfArtifact(card, hasAppTab).place.where === 'dialog' ? card : null;
  const dialogs = (
    <>
      {chosen && !words ? (
        <ArtifactOpenDialog
          open
          onOpenChange={() => setChosen(null)}
          {...openingOf(chosen, { ...openers, hasAppTab, cwd, preview, onDialog: setShown })}
        />
      ) : null}
      <ArtifactDialog
        card={words ?? shown}
        cwd={cwd}
        onClose={() => {
          setChosen(null);
          setShown(null);
        }}
      />
    </>
  );
  const open = (artifact: ConversationArtifact) => {
    const { onPreview } = openingOf(artifact, {
      ...openers,
      hasAppTab,
      cwd,
      preview,
      onDialog: setShown,
    });
    if (onPreview) onPreview();
    else setChosen(artifact);
  };
  // A document has one place.
  const choose = (artifact: ConversationArtifact) =>
    toDeliverable(artifact).documentId ? open(artifact) : setChosen(artifact);
  return { choose, open, dialogs };
}

/** The choices that one artifact has on this screen. */
export function openingOf(
  artifact: ConversationArtifact,
  {
    cwd,
    hasAppTab = false,
    preview,
    onDialog,
    ...openers
  }: ArtifactOpeners & {
    cwd?: string | null;
    hasAppTab?: boolean;
    preview?: (artifact: ConversationArtifact) => boolean;
    onDialog: (card: Deliverable) => void;
  },
) {
  const card = toDeliverable(artifact);
  const { href, local } = card;
  const { viewer, place } = placeOfArtifact(card, hasAppTab);
  const shows =
    // A page of the cloud has no folder to run in; a dialog shows how it looks.
    (viewer === 'page' && !local && href !== null) ||
    hasBrimletArtifactDestination(place, viewer, {
      tab: Boolean(openers.onOpenTab || (card.documentId && openers.onOpenEntity)),
      page: Boolean(openers.onOpenPage),
      artifactSet: Boolean(openers.onOpenArtifactSet),
      source: href !== null,
    });
  const show = () => {
    if (!preview?.(artifact))
      openArtifactRow(card, viewer, place, { ...openers, cwd, id: artifact.id, onDialog });
  };
  return {
    title: card.title,
    local,
    folder: isFolderKind(card.kind),
    previewLabel: artifactBrimletOpenLabel(place, viewer),
    desktopPath: local ? localArtifactPath(href, cwd) : null,
    ...(shows && { onPreview: show }),
    // Without a place beside the conversation it shows in a dialog.
    ...(place.where === 'dialog' &&
      !(viewer === 'page' ? local && openers.onOpenPage : openers.onOpenArtifactSet) && {
        previewDescription: 'Shows it right here',
      }),
    ...(href && { onOpenFile: () => void openArtifact(card, cwd) }),
    ...(href && local && { onReveal: () => void revealArtifact(card, cwd) }),
  };
}
