'use client';

import { ArrowUpRight, Globe } from 'lucide-react';
import { useState } from 'react';
import type { TaskArtifact } from '@/common/records/ai-agent-task';
import { Picture } from '@/src/components/common/picture';
import { artifactKindMeta } from '@/src/components/conversation/steps/kind-meta';
import { getFileIcon } from '@/src/components/files/file-icons';
import {
  isLocalArtifact,
  isNowhere,
  isSiteArtifact,
  type LocalArtifact,
  type MergedArtifact,
} from '@/src/components/files/merge-artifacts.pure';
import { mediaAddress } from '@/src/components/files/preview-content';
import { usePreview } from '@/src/components/files/preview-state';
import { cn } from '@/src/components/kit';

/**
 * The position of a unit is the number of times the size was divided by 1024, so the order must
 * stay ascending without gaps.
 */
const UNITS = ['B', 'KB', 'MB', 'GB', 'TB'];

/** "512 B", "1.25 MB", "48 GB"; nothing for a size that can't be. */
export function sizeLabel(bytes: number | null | undefined): string {
  // Null, undefined, NaN, infinities and negative sizes end here with an empty label, which
  // captionOf then drops. Zero passes and reads "0 B".
  if (typeof bytes !== 'number' || !Number.isFinite(bytes) || bytes < 0) return '';
  let unit = 0;
  let size = bytes;
  // The bound on the unit stops at the last entry: 2048 TB stays "2048 TB" instead of running past
  // the list to an undefined unit.
  while (size >= 1024 && unit < UNITS.length - 1) {
    size /= 1024;
    unit += 1;
  }
  // The smaller the number, the more decimals: two below 10, one below 100, none from 100 on or
  // for plain bytes. 1,310,720 is divided twice, to 1.25, and keeps both decimals.
  const digits = unit === 0 || size >= 100 ? 0 : size >= 10 ? 1 : 2;
  return `${size.toFixed(digits)} ${UNITS[unit]}`;
}

function captionOf({ kind, type, name, url, file_size, size }: TaskArtifact): string {
  // URL.parse gives null for text that is no address, where the URL constructor would throw. An
  // address without a host, such as a mailto one, also ends up as "Link".
  if (kind === 'url') return URL.parse(url)?.hostname || 'Link';
  const { label } = artifactKindMeta(kind || type || 'file');
  // One to eight letters or digits after the last dot count as an extension: "rye.txt" gives
  // "TXT", while a name without such an ending gives undefined.
  const extension = /\.([a-z0-9]{1,8})$/i.exec(name)?.[1]?.toUpperCase();
  // An extension that merely repeats the label is left out, whatever the case of the label. The
  // size in file_size goes before size, which steps in when the former is null or undefined.
  return [label, extension === label.toUpperCase() ? '' : extension, sizeLabel(file_size ?? size)]
    .filter(Boolean)
    .join(' · ');
}

/**
 * The prefix fits a bare "image" as well as a MIME type such as "image/png"; one of the three
 * fields is enough.
 */
const isPictured = ({ kind, type, mime_type }: TaskArtifact) =>
  [kind, type, mime_type].some((text) => text?.startsWith('image'));

/** Whether there is more to do with it here than to look at it. */
export const isAtHand = (item: MergedArtifact): item is MergedArtifact<LocalArtifact> =>
  isLocalArtifact(item.artifact) && !isPictured(item.artifact) && !isNowhere(item.artifact);

/** A thing that an AI task made. Pictures show themselves. */
export function CloudArtifactTile({
  artifact,
  copy,
  active = false,
  onOpen,
}: {
  artifact: TaskArtifact;
  /** Where the cloud keeps it too. */
  copy?: string;
  active?: boolean;
  onOpen?: (artifact: TaskArtifact & { copy?: string }) => void;
}) {
  // The address that failed is kept rather than a flag, so a different address that arrives later
  // is still tried.
  const [broken, setBroken] = useState<string | null>(null);
  const { name, url } = artifact;
  const opens = Boolean(onOpen) && !isNowhere(artifact);
  const pictured = isPictured(artifact);
  // The hook has to run on every render, so things that aren't pictures go through it too, with a
  // loader that yields null.
  const reading = usePreview({ artifact: { name, url, copy } }, async () =>
    pictured ? mediaAddress({ name, url, copy }) : null,
  );
  // While loading, after a failed load and for what isn't a picture this is null, and the tile
  // falls back to an icon beside the name.
  const picture = reading.state === 'ready' && reading.value !== broken ? reading.value : null;
  return (
    <button
      type="button"
      aria-current={active || undefined}
      disabled={!opens}
      onClick={() => onOpen?.({ ...artifact, copy })}
      className={cn(
        'bm-focus w-full overflow-hidden rounded-lg border bg-surface text-left enabled:hover:border-input',
        active && 'border-primary/60',
      )}
    >
      {picture ? (
        <span className="block bg-muted">
          <Picture
            src={picture}
            alt={name}
            onError={() => setBroken(picture)}
            className="mx-auto max-h-80 min-w-24 max-w-full object-contain"
          />
        </span>
      ) : null}
      <span className="flex items-center gap-2.5 px-3 py-2">
        {picture ? null : isSiteArtifact(artifact) ? (
          <Globe aria-hidden="true" className="size-4 shrink-0 text-muted-foreground" />
        ) : (
          getFileIcon(name)
        )}
        <span className="min-w-0 flex-1">
          <span className="block truncate font-medium">{name}</span>
          <span className="block text-faint text-xs">
            {captionOf(artifact)}
            {isNowhere(artifact) ? ' · No file was kept' : null}
          </span>
        </span>
        {picture || !opens ? null : (
          <ArrowUpRight aria-hidden="true" className="size-4 shrink-0 text-faint" />
        )}
      </span>
    </button>
  );
}
