'use client';

import { ExternalLink } from 'lucide-react';
import { formatLabel } from '@/common/cards/agent-blocks.pure';
import { fileNameOf, localArtifactPath } from '@/common/files/path-text.pure';
import type { ConversationArtifact } from '@/common/records/conversation';
import { isOpenableUrl } from '@/src/components/common/open-links';
import { MessageText } from '@/src/components/conversation/thread/message-text';
import { previewFor } from '@/src/components/files/artifact-content';
import { previewedFile } from '@/src/components/files/artifact-open';
import { toDeliverable } from '@/src/components/files/deliverables.pure';
import { FileReferenceIcon } from '@/src/components/files/file-reference-icon';
import type { Openers } from '@/src/components/files/openers';
import { PreviewPicture } from '@/src/components/files/preview-card';
import { useArtifactChoice } from '@/src/components/files/use-artifact-choice';
import { cn } from '@/src/components/kit';
import { CardImages } from './card-images';
import type { CardProps } from './result-cards';

/** Something that was made, or a page to look at. The whole card opens it. */
export function FileCard({
  card,
  cwd,
  isShown = false,
  compact = false,
  className,
  ...openers
}: CardProps & { cwd?: string | null; isShown?: boolean } & Pick<
    Openers,
    'onOpenTab' | 'onOpenPage' | 'onOpenArtifactSet'
  >) {
  // Props not named in the signature land in openers and go on to the chooser and to CardImages. A
  // new prop of this card therefore has to be taken out by name first.
  const { path, url, format, title, summary, points = [], images = [] } = card;
  const { choose, open, dialogs } = useArtifactChoice({ ...openers, cwd });
  // The address wins when a card has both; it becomes the tooltip of the button and the place
  // named below the title.
  const where = url ?? path;
  // The card in the form that the chooser and the preview take. The format 'folder' is tested
  // first, then the address, so a folder with a url is still a folder. A url also empties
  // local_path, which means that a card with both is opened by its address.
  const artifact: ConversationArtifact = {
    id: card.id,
    kind: format === 'folder' ? 'folder' : url ? 'link' : 'file',
    title,
    local_path: url ? null : path,
    cloud_url: url,
  };
  // Null rules the preview out before any lookup: for compact cards, for cards without a path or
  // with a url, and where the caller says through isShown that the content can already be seen.
  // What remains must still pass previewFor below.
  const file = compact || !path || url || isShown ? null : previewedFile(toDeliverable(artifact), cwd);

  // Kept in a constant because it goes either into a button or into a plain row. The small line
  // joins the format's label and the place: a url loses its http or https prefix, and a path such
  // as out/report.pdf is cut down to report.pdf.
  const head = (
    <>
      <span className="grid size-8 shrink-0 place-items-center rounded-md bg-muted">
        {url ? (
          <ExternalLink aria-hidden="true" className="size-4 text-link" />
        ) : (
          <FileReferenceIcon
            path={localArtifactPath(path, cwd) ?? path ?? ''}
            title={title}
            format={format}
            size={18}
          />
        )}
      </span>
      <span className="min-w-0 flex-1">
        <span className="block truncate font-medium">{title}</span>
        <span className="block truncate text-faint text-xs">
          {formatLabel(format)}
          {where ? ` · ${url ? url.replace(/^https?:\/\//i, '') : fileNameOf(where)}` : ''}
        </span>
      </span>
    </>
  );

  // The head is a button only if there is something to open: a url has to pass isOpenableUrl,
  // while a path just has to be non-empty. The picture stands outside that button since it has a
  // click of its own, and it calls open where the head calls choose. A compact card ends after the
  // head, without summary, points or images.
  return (
    <section
      aria-label={title}
      className={cn('w-full max-w-[40rem] rounded-lg border bg-surface', className)}
    >
      {(url ? isOpenableUrl(url) : path) ? (
        <button
          type="button"
          title={where}
          onClick={() => choose(artifact)}
          className="bm-focus flex w-full items-center gap-3 rounded-lg px-3 py-2.5 text-left hover:bg-accent"
        >
          {head}
        </button>
      ) : (
        <div className="flex items-center gap-3 px-3 py-2.5">{head}</div>
      )}
      {file && previewFor(file) ? (
        <div className="px-3 pb-3">
          <PreviewPicture
            file={file}
            title={title}
            onOpen={() => open(artifact)}
            className="rounded-md border"
          />
        </div>
      ) : null}
      {!compact && (summary || points.length + images.length > 0) ? (
        <div className="space-y-2 px-3 pb-3">
          {summary ? (
            <div className="text-muted-foreground">
              <MessageText compact content={summary} />
            </div>
          ) : null}
          {points.length > 0 ? (
            <ul className="list-disc space-y-1 pl-4 text-muted-foreground marker:text-faint">
              {points.map((point, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: a card never changes
                <li key={index}>{point}</li>
              ))}
            </ul>
          ) : null}
          <CardImages card={card} cwd={cwd} {...openers} />
        </div>
      ) : null}
      {dialogs}
    </section>
  );
}
