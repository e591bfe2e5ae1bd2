'use client';

import { useState } from 'react';
import { parseCsv } from '@/common/files/csv.pure';
import { extensionOf } from '@/common/files/extensions.pure';
import { cn } from '@/src/components/kit';
import type { WordBlock } from './office-files';
import { selfContainedPage } from './preview-builders';
import { EMPTY, localPathOf, readPreviewText, readWhole, type Sheet } from './preview-content';
import { PreviewNote, type PreviewProps, PreviewRead, usePreview } from './preview-state';
import { SheetTable } from './sheet-table';

/** Few conversations need it. */
const officeFiles = () => import('./office-files');

const MB = 1024 * 1024;
/**
 * `brief` is for the small picture of a file, `whole` for the opened preview. The reader asks for
 * one row more than these, to learn whether something was left out.
 */
const ROWS = { brief: 12, whole: 2_000 };
const PARAGRAPHS = { brief: 12, whole: 5_000 };

/** A table, from a workbook or from text. */
export function SpreadsheetPreview(props: PreviewProps) {
  const { artifact, brief = false, asked, className } = props;
  // Undefined until somebody picks a sheet. The buttons mark the `name` that came back with the
  // rows, not this choice, so the mark always fits the table below it.
  const [chosen, setChosen] = useState<string>();
  const most = brief ? ROWS.brief : ROWS.whole;
  const reading = usePreview<Sheet | null>(
    props,
    async () => {
      // Matches xls, xlsx and xlsm. Every other ending is read as separated text.
      if (/^xls[xm]?$/.test(extensionOf(artifact.name))) {
        const bytes = await readWhole(artifact, { asked });
        // The extra row is never drawn: with 2,001 rows back, 2,000 are shown and `cut` is true;
        // with exactly 2,000 it stays false. Null bytes, from a file too large or too foreign to
        // read unasked, pass through before the workbook code is even loaded.
        return bytes && (await officeFiles()).openWorkbook(bytes, most + 1, chosen);
      }
      const read = await readPreviewText(artifact, brief ? 64 * 1024 : 8 * MB, { asked });
      // Text has no sheets. Empty `names` keep the row of sheet buttons away, which needs at least
      // two.
      return read && { names: [], name: '', rows: parseCsv(read.text, most + 1) };
    },
    chosen,
  );
  return (
    <PreviewRead reading={reading}>
      {({ names, name, rows }) => (
        <div className={cn('flex flex-col', brief ? 'h-full' : 'max-h-(--sheet-height,70vh)', className)}>
          {!brief && names.length > 1 ? (
            <div className="flex shrink-0 gap-1 overflow-x-auto pb-2">
              {names.map((sheet) => (
                <button
                  key={sheet}
                  type="button"
                  aria-pressed={sheet === name}
                  onClick={() => setChosen(sheet)}
                  className="bm-focus h-7 shrink-0 rounded-md px-2.5 text-muted-foreground text-sm hover:bg-accent aria-pressed:bg-muted aria-pressed:font-medium aria-pressed:text-foreground"
                >
                  {sheet}
                </button>
              ))}
            </div>
          ) : null}
          <div
            className={cn('min-h-0 flex-1', brief ? 'overflow-hidden' : 'overflow-auto rounded-md border')}
          >
            <SheetTable rows={rows.slice(0, most)} cut={!brief && rows.length > most} />
          </div>
        </div>
      )}
    </PreviewRead>
  );
}

/** What a Word document says. */
export function DocumentPreview(props: PreviewProps) {
  const { artifact, brief, asked, className } = props;
  const reading = usePreview(props, async () => {
    const bytes = await readWhole(artifact, { asked });
    // The import waits for the bytes, so a file that isn't read costs no download of the reader.
    return bytes && (await officeFiles()).readWordDocument(bytes);
  });
  return (
    <PreviewRead reading={reading}>
      {(blocks) => (
        <div className={cn('space-y-2.5', brief && 'px-5 py-4', className)}>
          {blocks.slice(0, brief ? PARAGRAPHS.brief : PARAGRAPHS.whole).map((block, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a file as it was read
            <Block key={index} block={block} />
          ))}
          {blocks.length === 0 ? <PreviewNote>This document is empty.</PreviewNote> : null}
          {!brief && blocks.length > PARAGRAPHS.whole ? (
            <p className="pt-4 text-muted-foreground text-xs">
              This is the beginning of a long text. Open the file in its own app to read on.
            </p>
          ) : null}
        </div>
      )}
    </PreviewRead>
  );
}

/** Below the title of the dialog they stand in. */
const HEADINGS = ['h3', 'h4', 'h5'] as const;

function Block({ block }: { block: WordBlock }) {
  if (block.kind === 'table') {
    return (
      <div className="overflow-x-auto rounded-md border">
        <SheetTable rows={block.rows} />
      </div>
    );
  }
  if (block.kind === 'heading') {
    // Level 1 gives h3, level 3 gives h5, and level 5 is held at 3 and gives h5 too. The `!`
    // relies on levels starting at 1: level 0 would look up index -1 and find no tag.
    const Heading = HEADINGS[Math.min(block.level, HEADINGS.length) - 1]!;
    return <Heading className={cn('font-semibold', block.level < 2 && 'text-lg')}>{block.text}</Heading>;
  }
  // Every kind but a plain paragraph is indented, and only an `item` also gets a bullet. Line
  // breaks inside the text are kept.
  return (
    <p
      className={cn(
        'whitespace-pre-wrap',
        block.kind !== 'paragraph' && 'ml-4',
        block.kind === 'item' && 'list-item list-disc',
      )}
    >
      {block.text}
    </p>
  );
}

/** First in the page, so that it holds for all that follows. */
const NOTHING_FROM_OUTSIDE =
  '<!doctype html><meta http-equiv="Content-Security-Policy" content="default-src \'none\'; ' +
  "img-src data:; media-src data:; font-src data:; style-src 'unsafe-inline'\">";
/** What a picture of a page needs none of: what runs, leads elsewhere, or looks something up. */
const LIVELY = 'script, noscript, link, meta, base, iframe, frame, object, embed, portal';

/** The page without its life; null when nothing would be left to see. */
function stillLife(html: string): string | null {
  // A document from DOMParser runs no scripts, so the page can be taken apart here before any of
  // it is shown.
  const page = new DOMParser().parseFromString(html, 'text/html');
  // querySelectorAll returns a fixed list, so removing nodes while walking it skips none. With
  // meta go the page's own redirects, with base its say over where relative addresses lead.
  for (const node of page.querySelectorAll(LIVELY)) node.remove();
  // A picture that isn't here leaves its place empty, not broken.
  for (const picture of page.querySelectorAll<HTMLElement>('img:not([src^="data:"])')) {
    picture.style.visibility = 'hidden';
  }
  // A body with just `<div id="root"></div>` and a script has neither text nor a picture once the
  // script is gone, and gives null.
  const shows = page.body.textContent.trim() !== '' || page.body.querySelector('img, svg, picture, video');
  // outerHTML leaves out the doctype, so the prefix brings one; without it the page would be laid
  // out in quirks mode. The policy has to come before the markup, as it doesn't cover what was
  // parsed ahead of it.
  return shows ? NOTHING_FROM_OUTSIDE + page.documentElement.outerHTML : null;
}

/** How a page looks. It runs nothing and asks nobody for anything: an agent wrote it, and perhaps what it had read. */
export function HtmlPreview(props: PreviewProps) {
  const { artifact, brief, asked, className } = props;
  const reading = usePreview(props, async () => {
    const path = localPathOf(artifact.url);
    const most = brief ? MB : 4 * MB;
    // A page that can't be put together falls through to the plain read below, which can use the
    // file's `copy` and otherwise says why it failed.
    const own = path === null ? null : await selfContainedPage(path, most).catch(() => null);
    const html = own ?? (await readPreviewText(artifact, most, { asked }))?.text;
    if (html?.trim() === '') throw new Error(EMPTY);
    // Two different nulls: a bare null means the page wasn't read, because nobody asked for it,
    // while `{ html: null }` means it was read but has nothing to show standing still. Only the
    // second gets the note below.
    return html === undefined ? null : { html: stillLife(html) };
  });
  // The empty `sandbox` grants the frame nothing, neither scripts nor forms. In brief the frame is
  // three times as wide and high and scaled by 0.3334, which fills the box again: 300% × 0.3334 is
  // about 100%.
  return (
    <PreviewRead reading={reading}>
      {({ html }) =>
        html === null ? (
          <PreviewNote>This page shows itself only while it runs. Open it to see it.</PreviewNote>
        ) : (
          <div
            className={cn(
              'overflow-hidden bg-white',
              brief ? 'h-full' : 'h-[70vh] rounded-md border',
              className,
            )}
          >
            <iframe
              srcDoc={html}
              sandbox=""
              title={artifact.name}
              referrerPolicy="no-referrer"
              // Small, it shows as much as a window would.
              className={brief ? 'h-[300%] w-[300%] origin-top-left scale-[0.3334]' : 'size-full'}
            />
          </div>
        )
      }
    </PreviewRead>
  );
}
