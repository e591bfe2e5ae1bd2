'use client';

import { ExternalLink, ImageOff } from 'lucide-react';
import { useState } from 'react';
import { fileNameOf, localArtifactPath } from '@/common/files/path-text.pure';
import type { ConversationArtifact } from '@/common/steps/conversation-records';
import { plural } from '@/common/text/title-case.pure';
import { FileReferenceIcon } from '@/src/components/common/file-reference-icon';
import { Skeleton } from '@/src/components/kit';
import {
  artifactHeadline,
  artifactSubtitle,
  groupArtifacts,
} from '@/src/components/tasks/artifacts/artifact-groups.pure';
import type { ArtifactOpeners } from '@/src/components/tasks/artifacts/artifact-open';
import { useLocalMedia } from '@/src/components/tasks/artifacts/local-thumbnail';
import { useArtifactChoice } from '@/src/components/tasks/artifacts/use-artifact-choice';
import { useKeptState } from '@/src/components/tasks/steps/kept-state';

/**
 * How many file rows show before the list is expanded; pictures and links are not cut.
 */
const SHOWN = 3;

/** What a turn made: pictures to look at, links to follow, files to open. */
export function MessageArtifacts({
  artifacts,
  cwd,
  ...openers
}: ArtifactOpeners & { artifacts?: readonly ConversationArtifact[]; cwd?: string | null }) {
  // Each group is drawn in its own way below, and an empty group leaves out its whole block.
  const { images, links, files } = groupArtifacts(artifacts);
  // The key comes from the first file's id, so a file added at the end keeps the same key, while a
  // list that starts with another file asks for a different one. Without files the key ends in
  // "undefined", but then no list is drawn that could use the value.
  const [whole, setWhole] = useKeptState(`files:${files[0]?.id}`, false);
  const { choose, dialogs } = useArtifactChoice({ ...openers, cwd });
  // This return has to stay below the hooks: React needs the same hooks in the same order on each
  // render, and artifacts may arrive after a first render without them.
  if (images.length + links.length + files.length === 0) return null;
  // Five files give 2, and the button offers two more; three files give 0 and two give -1, so no
  // button appears. The number doesn't depend on whether the list is expanded, which keeps the
  // button in place to fold it again.
  const hidden = files.length - SHOWN;

  return (
    <div className="mt-2.5 space-y-2">
      {images.length > 0 ? (
        <div className="flex flex-wrap gap-2">
          {images.map((artifact) => (
            <PictureTile key={artifact.id} artifact={artifact} cwd={cwd} onOpen={() => choose(artifact)} />
          ))}
        </div>
      ) : null}
      {links.length > 0 ? (
        <div className="flex flex-wrap gap-1.5">
          {links.map((artifact) => (
            <button
              key={artifact.id}
              type="button"
              title={artifact.cloud_url ?? undefined}
              onClick={() => choose(artifact)}
              className="bm-focus inline-flex h-7 max-w-72 items-center gap-1.5 rounded-full border bg-surface px-3 hover:border-input hover:bg-raised"
            >
              <ExternalLink aria-hidden="true" className="size-3.5 shrink-0 text-link" />
              <span className="truncate">{artifactHeadline(artifact)}</span>
            </button>
          ))}
        </div>
      ) : null}
      {files.length > 0 ? (
        <div className="w-full max-w-[40rem] overflow-hidden rounded-lg border bg-surface">
          {files.slice(0, whole ? undefined : SHOWN).map((artifact) => (
            <FileRow key={artifact.id} artifact={artifact} onOpen={() => choose(artifact)} />
          ))}
          {hidden > 0 ? (
            <button
              type="button"
              aria-expanded={whole}
              onClick={() => setWhole(!whole)}
              className="bm-focus w-full border-t px-3 py-1.5 text-left text-muted-foreground text-xs hover:bg-accent hover:text-foreground"
            >
              {whole ? 'Show fewer' : plural(hidden, 'more file')}
            </button>
          ) : null}
        </div>
      ) : null}
      {dialogs}
    </div>
  );
}

function FileRow({ artifact, onOpen }: { artifact: ConversationArtifact; onOpen: () => void }) {
  // The subtitle serves as tooltip, as path for the icon and as second line. That line is cut off
  // when too long, so the tooltip is where the full text can be read.
  const subtitle = artifactSubtitle(artifact);
  return (
    <button
      type="button"
      title={subtitle}
      onClick={onOpen}
      className="bm-focus flex w-full items-center gap-3 border-t px-3 py-2 text-left first:border-t-0 hover:bg-accent"
    >
      <FileReferenceIcon
        path={subtitle}
        title={artifactHeadline(artifact)}
        format={artifact.kind}
        size={18}
      />
      <span className="min-w-0 flex-1">
        <span className="block truncate font-medium">{artifactHeadline(artifact)}</span>
        <span className="block truncate font-mono text-2xs text-faint">{subtitle}</span>
      </span>
    </button>
  );
}

/**
 * Shows one of three things: a placeholder while the address is undefined, a dashed tile with a
 * name when there is no usable picture, or the picture itself. Both the tile and the picture call
 * onOpen, so an artifact whose picture can't be shown can still be opened.
 */
function PictureTile({
  artifact,
  cwd,
  onOpen,
}: {
  artifact: ConversationArtifact;
  /**
   * Passed to localArtifactPath together with the artifact's local path.
   */
  cwd?: string | null;
  onOpen: () => void;
}) {
  const { local_path, cloud_url } = artifact;
  // The hook runs even for artifacts without a local path, with null, because hooks may not be
  // called conditionally. Its result is then ignored in favour of the cloud address.
  const local = useLocalMedia(local_path ? localArtifactPath(local_path, cwd) : null);
  // Holds the address that failed, not a mere flag. If "a.png" fails and the address later becomes
  // "b.png", the two differ and the new picture gets its own try without any reset.
  const [broken, setBroken] = useState<string | null>(null);
  // The copy of this computer is what the agent saw. Another one in its place could be an older picture.
  const address = local_path ? local : cloud_url;
  const headline = artifactHeadline(artifact);

  // Must come before the next check, which would also catch undefined and show the tile for a
  // missing picture too early.
  if (address === undefined) return <Skeleton className="h-36 w-52 rounded-lg" />;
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
  // When loading fails, onError stores this address, and the next render takes the branch above
  // instead of trying the same picture again.
  return (
    <button
      type="button"
      title={headline}
      onClick={onOpen}
      className="bm-focus overflow-hidden rounded-lg border bg-muted hover:border-input"
    >
      {/* biome-ignore lint/performance/noImgElement: a picture as it was made */}
      <img
        src={address}
        alt={headline}
        referrerPolicy="no-referrer"
        onError={() => setBroken(address)}
        className="max-h-56 max-w-[260px] object-contain"
      />
    </button>
  );
}
