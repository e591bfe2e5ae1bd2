'use client';

import { RefreshCw } from 'lucide-react';
import { use, useState } from 'react';
import { linkedPath } from '@/common/files/path-text.pure';
import { LinkedFiles, MarkdownView } from '@/src/components/common/markdown-view';
import { Picture } from '@/src/components/common/picture';
import { Button, CopyButton, cn, Spinner } from '@/src/components/kit';
import { openArtifact } from './artifact-open';
import { PdfPages } from './pdf-pages';
import { EMPTY, localPathOf, readPreviewText, readWhole } from './preview-content';
import { MediaRead, PreviewNote, type PreviewProps, PreviewRead, usePreview } from './preview-state';

/**
 * Works with an address instead of loaded content: `MediaRead` supplies it along with the error
 * handler, which must reach the picture so that a failed one can be replaced by the `unshown`
 * text. In a brief view the picture shrinks to fit but isn't enlarged.
 */
export function ImagePreview(props: PreviewProps) {
  const { artifact, brief, className } = props;
  return (
    <MediaRead of={props} unshown="This picture can’t be shown here. Open it in its own app instead.">
      {(address, onError) => (
        <Picture
          src={address}
          alt={artifact.name}
          referrerPolicy="no-referrer"
          onError={onError}
          className={cn(
            brief ? 'size-full object-scale-down' : 'mx-auto max-h-[70vh] max-w-full object-contain',
            className,
          )}
        />
      )}
    </MediaRead>
  );
}

export function PdfPreview(props: PreviewProps) {
  const { artifact, brief, asked, className } = props;
  // Asks for the whole file even for a brief view; `brief` only limits what `PdfPages` is told to
  // draw.
  const reading = usePreview(props, () => readWhole(artifact, { asked }));
  return (
    <PreviewRead reading={reading}>
      {(bytes) => <PdfPages bytes={bytes} title={artifact.name} firstOnly={brief} className={className} />}
    </PreviewRead>
  );
}

export function MarkdownPreview(props: PreviewProps) {
  const { artifact, brief, asked, className } = props;
  // The brief view asks for much less text than the full one; `whole` tells afterwards whether
  // something was left out.
  const reading = usePreview(props, () => readPreviewText(artifact, brief ? 2_000 : 150_000, { asked }));
  // The handler of whoever surrounds this preview, read before the preview provides its own below.
  // When there is one, links inside the text are opened by it; otherwise they go to
  // `openArtifact`.
  const openHere = use(LinkedFiles);
  const ownPath = localPathOf(artifact.url);
  // Handed on only when the text has a path on this computer, because relative links need that
  // path to start from. The empty string therefore just satisfies the type and isn't used as a
  // base.
  const open = (link: string) => {
    const path = linkedPath(link, ownPath ?? '');
    if (openHere) openHere(path);
    else void openArtifact({ href: path, local: true });
  };
  return (
    <PreviewRead reading={reading}>
      {({ text, whole }) => (
        <div className={cn(brief && 'px-5 py-4', className)}>
          {brief ? null : <CopyButton text={text} className="mb-1 ml-auto flex w-fit" />}
          {text.trim() ? (
            <LinkedFiles value={ownPath === null ? null : open}>
              <MarkdownView compact={brief} content={text} path={ownPath ?? undefined} />
            </LinkedFiles>
          ) : (
            <PreviewNote>{EMPTY}</PreviewNote>
          )}
          {brief || whole ? null : (
            <p className="pt-4 text-muted-foreground text-xs">
              This is the beginning of a long text. Open the file in its own app to read on.
            </p>
          )}
        </div>
      )}
    </PreviewRead>
  );
}

/** Outside services that draw slides from a file's address. */
const VIEWERS = {
  Office: {
    host: process.env.NEXT_PUBLIC_OFFICE_VIEWER_URL || 'https://view.officeapps.live.com',
    // The file's address must be encoded whole. Otherwise the `&` in an address ending in
    // `?v=2&x=1` would end the `src` value and `x=1` would become a parameter of the viewer.
    query: (url: string) => `/op/embed.aspx?src=${encodeURIComponent(url)}`,
  },
  Google: {
    host: process.env.NEXT_PUBLIC_GOOGLE_VIEWER_URL || 'https://docs.google.com',
    query: (url: string) => `/viewer?url=${encodeURIComponent(url)}&embedded=true`,
  },
};

/** Slides: what they say, or as an outside viewer draws them once somebody opens a presentation of the web. */
export function PresentationPreview(props: PreviewProps) {
  const { artifact, brief, asked, className } = props;
  // An outside viewer gets to know the file's address, so both conditions count: somebody asked
  // for it, and the address is https. Local files, plain http and previews that nobody opened are
  // read here as text instead.
  if (asked && /^https:/i.test(artifact.url)) return <OutsideViewer {...props} />;
  return <SlideTexts artifact={artifact} brief={brief} asked={asked} className={className} />;
}

function SlideTexts(props: PreviewProps) {
  const { artifact, brief, asked, className } = props;
  // When no bytes come back, that empty result is passed on as it is and the slide reader isn't
  // loaded. The import is made on demand, so pages without a presentation don't pay for it.
  const reading = usePreview(props, async () => {
    const bytes = await readWhole(artifact, { asked });
    return bytes && (await import('./office-files')).readSlides(bytes);
  });
  // Each slide is a list of texts whose first is taken as the title. A slide without any text
  // leaves the title undefined and is named by its position, so index 2 becomes "Slide 3". A brief
  // view shows the first two.
  return (
    <PreviewRead reading={reading}>
      {(slides) => (
        <ol className={cn('grid gap-3 p-4 sm:grid-cols-2', className)}>
          {slides.slice(0, brief ? 2 : undefined).map(([title, ...lines], index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: slides stay where they are
            <li key={index} className="aspect-video overflow-hidden rounded-md border bg-raised p-3 text-xs">
              <p className="mb-1 font-semibold text-sm">{title ?? `Slide ${index + 1}`}</p>
              {lines.map((line, at) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: lines stay where they are
                <p key={at} className="text-muted-foreground">
                  {line}
                </p>
              ))}
            </li>
          ))}
        </ol>
      )}
    </PreviewRead>
  );
}

/**
 * Shows the presentation in a frame of one viewer and lets people change to the other, for
 * instance when the first can't draw the file.
 */
function OutsideViewer({ artifact: { name, url }, className }: PreviewProps) {
  const [viewer, setViewer] = useState<keyof typeof VIEWERS>('Office');
  // Starts as true because the frame begins loading at once; its `onLoad` takes the cover away.
  const [loading, setLoading] = useState(true);
  const other = viewer === 'Office' ? 'Google' : 'Office';
  const { host, query } = VIEWERS[viewer];
  return (
    <div className={cn('relative flex h-full min-h-80 flex-col', className)}>
      <Button
        variant="ghost"
        size="xs"
        className="mb-1 self-end"
        onClick={() => {
          // Changing the viewer also changes the `key` of the frame, so React makes a new frame
          // instead of steering the old one to another address. `loading` has to be set again with
          // it, since the first frame's `onLoad` had cleared it and the new one would load
          // uncovered.
          setViewer(other);
          setLoading(true);
        }}
      >
        <RefreshCw aria-hidden="true" />
        Switch to {other} viewer
      </Button>
      <iframe
        key={viewer}
        src={host + query(url)}
        title={name}
        sandbox="allow-scripts allow-same-origin allow-forms allow-popups"
        referrerPolicy="no-referrer"
        onLoad={() => setLoading(false)}
        className="min-h-0 flex-1 bg-white"
      />
      {loading ? (
        <div className="absolute inset-0 top-8 grid place-items-center bg-surface/80">
          <Spinner label="Loading presentation..." />
        </div>
      ) : null}
    </div>
  );
}
