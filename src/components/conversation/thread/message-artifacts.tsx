'use client';

import { Coins, ExternalLink, ImageOff } from 'lucide-react';
import Link from 'next/link';
import { useMemo, useState } from 'react';
import { isConnectedStatus } from '@/common/connections/toolkits.pure';
import { to } from '@/common/daemon/routes';
import { fileNameOf, localArtifactPath } from '@/common/files/path-text.pure';
import { ConnectionList } from '@/common/records/connection';
import type { ConversationArtifact } from '@/common/records/conversation';
import { plural } from '@/common/text/title-case.pure';
import { useKeptState } from '@/src/components/common/kept-state';
import { Picture } from '@/src/components/common/picture';
import { slugOf } from '@/src/components/connections/connections.pure';
import { useActiveScope } from '@/src/components/desktop-window/use-active-scope';
import {
  artifactHeadline,
  artifactSubtitle,
  groupArtifacts,
  isBillingArtifact,
} from '@/src/components/files/artifact-groups.pure';
import {
  type ArtifactOpeners,
  captionOf,
  openTogether,
  previewedFile,
} from '@/src/components/files/artifact-open';
import { toDeliverable } from '@/src/components/files/deliverables.pure';
import { FileReferenceIcon } from '@/src/components/files/file-reference-icon';
import { useLocalMedia } from '@/src/components/files/local-thumbnail';
import { PreviewCard } from '@/src/components/files/preview-card';
import { mediaAddress } from '@/src/components/files/preview-content';
import { usePreview } from '@/src/components/files/preview-state';
import { useArtifactChoice } from '@/src/components/files/use-artifact-choice';
import { Button, Skeleton } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

/**
 * How many files a message shows before the rest is folded away. Pictures and links are not
 * counted.
 */
const SHOWN = 3;
const PILL =
  'bm-focus inline-flex h-7 max-w-72 items-center gap-1.5 rounded-full border bg-surface px-3 hover:border-input hover:bg-raised';

/** What a turn made: pictures to look at, links to follow, files to open. */
export function MessageArtifacts({
  artifacts,
  cwd,
  ...openers
}: ArtifactOpeners & { artifacts?: readonly ConversationArtifact[]; cwd?: string | null }) {
  // Splits the artifacts into three groups, each drawn in a different way: tiles, pills and cards.
  const { images, links, files } = groupArtifacts(artifacts);
  // Keyed by the first file's id, so lists that begin with different files unfold independently.
  // Without files the key ends in "undefined", which does no harm, as the value is read only where
  // files are drawn.
  const [whole, setWhole] = useKeptState(`files:${files[0]?.id}`, false);
  const preview = openTogether(images, openers.onOpenArtifactSet);
  // Tiles and the main press of a card go through open, pills and a card's second action through
  // choose. Both may need the dialogs, so these have to be rendered below along with the groups.
  const { choose, open, dialogs } = useArtifactChoice({ ...openers, cwd, preview });
  // Stands after the hooks because React needs them to run in the same order on every render, with
  // or without artifacts.
  if (images.length + links.length + files.length === 0) return null;
  // Five files give 2, so the button offers two more; three or fewer give zero or less and no
  // button. The number doesn't depend on the unfolded state, so the button stays there to fold the
  // list again.
  const hidden = files.length - SHOWN;

  return (
    <div className="mt-2.5 space-y-2">
      {images.length > 0 ? (
        <div className="flex flex-wrap gap-2">
          {images.map((artifact) => (
            <PictureTile key={artifact.id} artifact={artifact} cwd={cwd} onOpen={() => open(artifact)} />
          ))}
        </div>
      ) : null}
      {links.length > 0 ? (
        <div className="flex flex-wrap gap-1.5">
          {links.map((artifact) =>
            isBillingArtifact(artifact) ? (
              <Link key={artifact.id} href="/settings/credits" className={PILL}>
                <Coins aria-hidden="true" className="size-3.5 shrink-0 text-link" />
                <span className="truncate">{artifactHeadline(artifact)}</span>
              </Link>
            ) : artifact.ref_type === 'connection' ? (
              <ConsentLink key={artifact.id} artifact={artifact} onOpen={() => choose(artifact)} />
            ) : (
              <LinkPill key={artifact.id} artifact={artifact} onOpen={() => choose(artifact)} />
            ),
          )}
        </div>
      ) : null}
      {files.length > 0 ? (
        <div className="max-w-[48rem]">
          <div className="grid grid-cols-[repeat(auto-fill,minmax(13rem,1fr))] gap-2">
            {files.slice(0, whole ? undefined : SHOWN).map((artifact) => (
              <FileCard
                key={artifact.id}
                artifact={artifact}
                cwd={cwd}
                onOpen={() => open(artifact)}
                onChoose={() => choose(artifact)}
              />
            ))}
          </div>
          {hidden > 0 ? (
            <Button
              variant="ghost"
              size="xs"
              className="mt-1 -ml-2"
              aria-expanded={whole}
              onClick={() => setWhole(!whole)}
            >
              {whole ? 'Show fewer' : plural(hidden, 'more file')}
            </Button>
          ) : null}
        </div>
      ) : null}
      {dialogs}
    </div>
  );
}

/**
 * The headline is cut off when it is too long for the pill; the full address stays readable in the
 * tooltip.
 */
function LinkPill({ artifact, onOpen }: { artifact: ConversationArtifact; onOpen: () => void }) {
  return (
    <button type="button" title={artifact.cloud_url ?? undefined} onClick={onOpen} className={PILL}>
      <ExternalLink aria-hidden="true" className="size-3.5 shrink-0 text-link" />
      <span className="truncate">{artifactHeadline(artifact)}</span>
    </button>
  );
}

/** Where the owner agrees to a connection. Once they have, nothing is left to do there. */
function ConsentLink(props: { artifact: ConversationArtifact; onOpen: () => void }) {
  const { data, created_at } = props.artifact;
  // An empty string sorts before any other text, so without a time of asking every connected
  // account of the toolkit passes the comparison below.
  const asked = created_at ?? '';
  const { projectId } = useActiveScope();
  // Without a project the argument is falsy instead of a route with a gap in it.
  const { data: connections } = useQuarnFetch(
    projectId && to('/projects/:projectId/integrations', { projectId }),
    { reads: ConnectionList },
  );
  // Three things must hold for one and the same connection: right toolkit, connected status, and
  // connected no earlier than the request. Asked at 10:00, an account from 09:00 leaves the link
  // in place and one from 10:05 removes it. A connection without a time takes the time of asking
  // and so counts. The times are compared as text, which needs both in the same sortable format.
  const isDone = connections?.some(
    (connection) =>
      slugOf(connection) === data?.toolkit &&
      isConnectedStatus(connection.status) &&
      // An older account may be the one that is to be renewed.
      (connection.connected_at ?? asked) >= asked,
  );
  // Until the connections have loaded isDone is undefined, so the link is shown first and may
  // vanish once the answer is there.
  return isDone ? null : <LinkPill {...props} />;
}

function FileCard({
  artifact,
  cwd,
  ...actions
}: {
  artifact: ConversationArtifact;
  cwd?: string | null;
  onOpen: () => void;
  /**
   * Handed on to the preview card together with onOpen by the spread of the remaining props, so
   * the names must match what that card expects.
   */
  onChoose: () => void;
}) {
  const place = artifactSubtitle(artifact);
  // Memoized for the sake of the next line: a new object on each render would make the previewed
  // file be worked out again every time.
  const card = useMemo(() => toDeliverable(artifact), [artifact]);
  // Can come back empty when there is nothing to preview. The card then gets a file with just the
  // title as name and an empty url.
  const file = useMemo(() => previewedFile(card, cwd), [card, cwd]);
  return (
    <PreviewCard
      file={file ?? { name: card.title, url: '' }}
      title={card.title}
      caption={captionOf(card, cwd)}
      place={place}
      icon={<FileReferenceIcon path={place} title={card.title} format={artifact.kind} size={18} />}
      {...actions}
    />
  );
}

/**
 * Draws a picture from one of two sources, the local path if there is one and otherwise the cloud
 * address. Both hooks run on every render, as React demands, and the source that isn't wanted gets
 * null or an empty url.
 */
function PictureTile({
  artifact,
  cwd,
  onOpen,
}: {
  artifact: ConversationArtifact;
  cwd?: string | null;
  onOpen: () => void;
}) {
  const { local_path, cloud_url } = artifact;
  const local = useLocalMedia(local_path ? localArtifactPath(local_path, cwd) : null);
  const headline = artifactHeadline(artifact);
  // The url stays empty as soon as a local path exists, even if a cloud address is there too, so
  // the far copy can't step in for the local one.
  const far = { name: headline, url: (!local_path && cloud_url) || '' };
  const reading = usePreview({ artifact: far }, () => mediaAddress(far));
  // Three outcomes that the code below tells apart: an address when ready, null when it failed,
  // undefined while it is still being fetched.
  const remote = reading.state === 'ready' ? reading.value : reading.state === 'failed' ? null : undefined;
  // Holds the address that failed and not a mere flag. When another address arrives later, it
  // differs from this one and gets its own try.
  const [broken, setBroken] = useState<string | null>(null);
  // The copy of this computer is what the agent saw. Another one in its place could be an older picture.
  const address = local_path ? local : remote;

  // Only undefined means "still waiting". Null and the empty string are final and fall through to
  // the placeholder, so a loose falsy check here would leave the skeleton up for good.
  if (address === undefined) return <Skeleton className="h-36 w-52 rounded-lg" />;
  // No address, or one that the browser could not draw. The tile can still be pressed, since the
  // artifact may open elsewhere even if it can't be shown here.
  if (!address || address === broken) {
    return (
      <button
        type="button"
        title={artifactSubtitle(artifact)}
        onClick={onOpen}
        className="bm-focus flex h-20 max-w-[260px] items-center gap-2.5 rounded-lg border border-dashed px-4 text-faint hover:bg-accent"
      >
        <ImageOff aria-hidden="true" className="size-4 shrink-0" />
        <span className="truncate">{headline || fileNameOf(local_path ?? '')}</span>
      </button>
    );
  }
  return (
    <button
      type="button"
      title={headline}
      onClick={onOpen}
      className="bm-focus overflow-hidden rounded-lg border bg-muted hover:border-input"
    >
      {/* A drawing without a size of its own would take no room at all. */}
      <Picture
        src={address}
        alt={headline}
        referrerPolicy="no-referrer"
        onError={() => setBroken(address)}
        className="max-h-56 min-w-24 max-w-[260px] object-scale-down"
      />
    </button>
  );
}
