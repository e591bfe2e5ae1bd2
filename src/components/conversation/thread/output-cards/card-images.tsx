/*
 * Shows a card's images as a wrapping row in which each reference becomes a thumbnail or a chip
 * with its file name. A reference is sorted by media kind and resolved against cwd. Without a
 * local path, or with a kind other than image or video, the chip stands alone; otherwise the
 * thumbnail gets that chip as its fallback. Both open through one chooser, whose dialogs are drawn
 * at the end of the row.
 */
import type { AgentCard } from '@/common/cards/agent-blocks.pure';
import { referenceMediaKind } from '@/common/files/file-reference.pure';
import { fileNameOf, localArtifactPath } from '@/common/files/path-text.pure';
import { FileReferenceIcon } from '@/src/components/files/file-reference-icon';
import { LocalThumbnail } from '@/src/components/files/local-thumbnail';
import type { Openers } from '@/src/components/files/openers';
import { useArtifactChoice } from '@/src/components/files/use-artifact-choice';
import { Chip, cn } from '@/src/components/kit';

/** The pictures and films that an agent put on a card. */
export function CardImages({
  card: { id, images = [] },
  cwd,
  className,
  ...openers
}: Pick<Openers, 'onOpenTab' | 'onOpenPage' | 'onOpenArtifactSet'> & {
  card: Pick<AgentCard, 'id' | 'images'>;
  cwd?: string | null;
  className?: string;
}) {
  // Called ahead of the empty return, because React needs the same hooks in the same order on
  // every render.
  const { choose, dialogs } = useArtifactChoice({ ...openers, cwd });
  if (images.length === 0) return null;
  // The id joins card and image: a.png on card c1 becomes c1:a.png, which differs from the same
  // picture on card c2.
  const open = (image: string) =>
    choose({ id: `${id}:${image}`, kind: 'image', title: fileNameOf(image), local_path: image });
  return (
    <div className={cn('flex flex-wrap gap-1.5', className)}>
      {images.map((image) => {
        const media = referenceMediaKind(image);
        const path = localArtifactPath(image, cwd);
        const chip = (
          <button
            key={image}
            type="button"
            title={image}
            onClick={() => open(image)}
            className="bm-focus max-w-56 rounded-sm"
          >
            <Chip icon={<FileReferenceIcon path={path ?? image} size={12} />}>{fileNameOf(image)}</Chip>
          </button>
        );
        if (!path || (media !== 'image' && media !== 'video')) return chip;
        return (
          <LocalThumbnail
            key={image}
            path={path}
            alt={fileNameOf(image)}
            mediaKind={media}
            className={media === 'video' ? 'h-20 w-36' : 'size-20'}
            onOpen={() => open(image)}
            fallback={chip}
          />
        );
      })}
      {dialogs}
    </div>
  );
}
