'use client';

import {
  ExternalLink,
  File,
  FileDiff,
  Globe,
  type LucideIcon,
  Rocket,
  ScrollText,
  ShieldCheck,
} from 'lucide-react';
import type { ReactNode } from 'react';
import { fileNameOf, localArtifactPath, parentPathOf } from '@/common/files/path-text.pure';
import type { ConversationArtifact } from '@/common/records/conversation';
import { peekLocalMedia } from '@/src/components/common/local-media';
import { cn } from '@/src/components/kit';
import { useHasAppTab } from './app-tab';
import { type ArtifactOpeners, openTogether, placeOfArtifact } from './artifact-open';
import {
  type Deliverable,
  dedupeArtifacts,
  fileNameFor,
  isFileBackedKind,
  isFolderKind,
  isSite,
  isThumbnail,
  toDeliverable,
} from './deliverables.pure';
import { getFileIcon } from './file-icons';
import { LocalThumbnail } from './local-thumbnail';
import { useArtifactChoice } from './use-artifact-choice';

/**
 * Keeps a record beside the card made from it: the card decides how it looks, while choosing and
 * opening need the record itself.
 */
interface Row {
  artifact: ConversationArtifact;
  card: Deliverable;
}

/** What a step of a plan made. */
export function SubtaskArtifacts({
  artifacts,
  cwd,
  variant = 'chips',
  heading = 'What it made',
  ...openers
}: ArtifactOpeners & {
  artifacts: readonly ConversationArtifact[];
  /**
   * The folder that a picture's path is resolved against.
   */
  cwd?: string | null;
  variant?: 'chips' | 'cards';
  /**
   * Null leaves the heading out, while leaving the property out gives the default. Cards show none
   * in either case.
   */
  heading?: string | null;
}) {
  // Duplicates go first, so everything below, from the name check to the pictures, counts a result
  // once.
  const rows = dedupeArtifacts(artifacts).map((artifact) => ({ artifact, card: toDeliverable(artifact) }));
  const isPicture = ({ card }: Row) => isThumbnail(card);
  const pictures = rows.filter(isPicture);
  // Chips have no thumbnails beside them.
  const others = variant === 'cards' ? rows.filter((row) => !isPicture(row)) : rows;
  /** Of two that are called alike, the folder tells which is which. */
  const nameOf = ({ title, href, local }: Deliverable) => {
    // Compares only with what is listed as a chip or card, so among cards a picture of the same
    // title doesn't lengthen a name. Two local files "index.ts" in /p/a and /p/b become
    // "a/index.ts" and "b/index.ts"; a result that isn't local, or has no folder, keeps its bare
    // title.
    const isAlone = others.filter(({ card }) => card.title === title).length === 1;
    const folder = local && !isAlone && parentPathOf(href ?? '');
    return folder ? `${fileNameOf(folder)}/${title}` : title;
  };

  // Used for pictures only, and relies on their having an href. One that doesn't lead to a local
  // path is used as it stands.
  const pathOf = ({ href }: Deliverable) => localArtifactPath(href, cwd) ?? href!;
  // Opens the chosen picture together with the others. Which of them are readable is looked up at
  // the moment of the call and not while drawing, so pictures that became readable since then are
  // included.
  const preview = (chosen: ConversationArtifact) => {
    const readable = pictures.filter(({ card }) => peekLocalMedia(pathOf(card)) !== null);
    return openTogether(
      readable.map(({ artifact }) => artifact),
      openers.onOpenArtifactSet,
    )(chosen);
  };
  // Chips and thumbnails share this one choose, and the dialogs it may need are drawn at the end
  // of the component. The hook has to stay above the early return, because React needs the same
  // hooks in the same order on every render.
  const { choose, dialogs } = useArtifactChoice({ ...openers, cwd, preview });
  if (rows.length === 0) return null;

  return (
    <div>
      {variant === 'chips' && heading ? (
        <p className="mb-1.5 font-medium text-faint text-xs">{heading}</p>
      ) : null}
      {others.length > 0 ? (
        <div
          className={
            variant === 'cards'
              ? 'grid max-h-60 grid-cols-[repeat(auto-fill,minmax(168px,1fr))] gap-1.5 overflow-y-auto'
              : 'flex flex-wrap gap-1.5'
          }
        >
          {others.map(({ artifact, card }) => (
            <ArtifactChip
              key={card.id}
              card={card}
              name={nameOf(card)}
              promoted={Boolean(artifact.promoted_at)}
              wide={variant === 'cards'}
              onClick={() => choose(artifact)}
            />
          ))}
        </div>
      ) : null}
      {variant === 'cards' && pictures.length > 0 ? (
        <div className="mt-2 flex flex-wrap gap-1.5 first:mt-0 empty:hidden">
          {pictures.map(({ artifact, card }) => (
            <LocalThumbnail
              key={card.id}
              path={pathOf(card)}
              alt={card.title}
              onOpen={() => choose(artifact)}
            />
          ))}
        </div>
      ) : null}
      {dialogs}
    </div>
  );
}

/**
 * Draws a single result and leaves opening to its caller. The name may carry a folder, while the
 * tooltip shows the card's note or, without one, its plain title.
 */
function ArtifactChip({
  card,
  name,
  promoted,
  wide,
  onClick,
}: {
  card: Deliverable;
  name: string;
  promoted: boolean;
  wide: boolean;
  onClick: () => void;
}) {
  // True when the result would open in a tab, which depends on the card and on what useHasAppTab
  // reports. Only the narrow chip shows the mark for it.
  const leaves = placeOfArtifact(card, useHasAppTab()).place.where === 'tab';
  return (
    <button
      type="button"
      title={card.note ?? card.title}
      onClick={onClick}
      className={cn(
        'bm-focus flex h-8 min-w-0 items-center gap-2 rounded-md border bg-surface px-2.5 text-left text-sm hover:border-input hover:bg-raised',
        wide ? 'w-full' : 'max-w-60',
        promoted ? 'text-foreground' : 'text-muted-foreground',
      )}
    >
      {deliverableIcon(card)}
      <span className="truncate">{name}</span>
      {!wide && leaves ? <ExternalLink aria-hidden="true" className="size-3 shrink-0 text-faint" /> : null}
    </button>
  );
}

/**
 * Keys must be in lower case, since a kind is trimmed and lowered before it is looked up here.
 * "link" also serves sites whose own kind has no entry.
 */
const KIND_ICONS: Readonly<Record<string, [icon: LucideIcon, colour: string]>> = {
  checks: [ShieldCheck, 'text-success'],
  verify: [ShieldCheck, 'text-success'],
  change_summary: [FileDiff, 'text-link'],
  changes: [FileDiff, 'text-link'],
  deployment: [Rocket, 'text-link'],
  docs: [ScrollText, 'text-faint'],
  link: [Globe, 'text-link'],
};

/** Files and folders look as they do everywhere; other results have a mark for their kind. */
export const deliverableIcon = (card: Deliverable): ReactNode =>
  isFileBackedKind(card.kind) && !isSite(card) && !card.documentId
    ? getFileIcon(fileNameFor(card), isFolderKind(card.kind))
    : artifactKindIcon(card);

/**
 * A document counts as "docs" whatever its kind says. A site keeps the mark of a kind listed
 * above, so a "deployment" still gets its rocket, and otherwise falls back to the globe.
 */
function artifactKindIcon(card: Deliverable): ReactNode {
  const kind = card.documentId ? 'docs' : card.kind.trim().toLowerCase();
  const key = isSite(card) && !Object.hasOwn(KIND_ICONS, kind) ? 'link' : kind;
  // Looks at the table's own keys only: a kind such as "constructor" would otherwise find an
  // inherited function, which can't be taken apart into an icon and a colour. Unlisted kinds get
  // the plain file icon.
  const [Icon, colour] = (Object.hasOwn(KIND_ICONS, key) && KIND_ICONS[key]) || [File, 'text-faint'];
  return <Icon aria-hidden="true" className={cn('size-4 shrink-0', colour)} />;
}
