'use client';

import { ChevronDown, Eye, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { MarkdownView } from '@/src/components/common/markdown-view';
import { Button, cn, Mono } from '@/src/components/kit';
import type { ContentPreview, RichOptions } from '@/src/components/tasks/ai-requests/request-types';
import { ActionBar, ChoiceRow, LinkButton, Note, type Respond } from './body-parts';
import { toggled } from './plain-bodies';

/**
 * Rich bodies receive options that Body has already checked for presence, so they need no null
 * check on the whole, only on its fields.
 */
export interface RichBodyProps {
  options: RichOptions;
  respond: Respond;
}

/**
 * The link and the answer are separate steps: LinkButton opens a page, and only ActionBar
 * responds. SensitiveBody ends with this same pair. The wrapper hides itself when there is no
 * link, so no gap is left above the buttons.
 */
export const AuthBody = ({ options, respond }: RichBodyProps) => (
  <>
    <div className="empty:hidden">
      <LinkButton options={options} />
    </div>
    <ActionBar options={options} respond={respond} />
  </>
);

/**
 * Picking a row sends nothing. The selection travels with whichever action is pressed, as a
 * selected field beside action and value, and it is an empty list when nothing was picked.
 */
export function DecisionBody({ options, respond }: RichBodyProps) {
  const [selected, setSelected] = useState<readonly string[]>([]);
  // With allow_multiple each pick adds or removes one id. Otherwise a pick replaces the previous
  // one, and picking the same row again clears it: from a, picking b gives b, and picking b once
  // more gives nothing.
  const pick = (id: string) =>
    setSelected(options.allow_multiple ? toggled(selected, id) : selected.includes(id) ? [] : [id]);
  return (
    <>
      {options.choices?.map(({ id, label, description, preview }) => (
        <ChoiceRow
          key={id}
          {...{ label, description }}
          picture={
            preview?.thumbnail_url ? { src: preview.thumbnail_url, alt: preview.alt ?? label } : undefined
          }
          picked={selected.includes(id)}
          onClick={() => pick(id)}
        />
      ))}
      <ActionBar options={options} respond={respond} more={{ selected }} />
    </>
  );
}

/**
 * Lays out what is about to happen above the buttons that decide on it. Each part is optional, and
 * a preview of a type other than table or rich text is left out. A warning is red only at the
 * level "destructive"; other levels get the caution tone.
 */
export function VerificationBody({ options, respond }: RichBodyProps) {
  // Platform and page name are filtered before they are joined, so a missing one leaves no stray
  // dash.
  const { warning, destination, content_preview: preview } = options;
  return (
    <>
      {warning ? (
        <Note
          tone={warning.level === 'destructive' ? 'danger' : 'caution'}
          className="flex items-start gap-2"
        >
          <TriangleAlert aria-hidden="true" className="mt-0.5 size-4 shrink-0 text-warning" />
          {warning.message}
        </Note>
      ) : null}
      {destination ? (
        <p className="text-xs">
          {[destination.platform, destination.page_name].filter(Boolean).join(' — ')}
          {destination.audience ? <span className="text-faint"> ({destination.audience})</span> : null}
        </p>
      ) : null}
      {preview?.type === 'table' ? <TablePreview preview={preview} /> : null}
      {preview?.type === 'rich_text' ? <TextPreview preview={preview} /> : null}
      <ActionBar options={options} respond={respond} />
    </>
  );
}

/**
 * A long table starts with its first rows and can be opened once; there is no control to close it
 * again.
 */
function TablePreview({ preview }: { preview: Extract<ContentPreview, { type: 'table' }> }) {
  const [open, setOpen] = useState(false);
  // Columns and rows default to empty lists, so a preview that lacks them gives an empty table
  // instead of an exception in map.
  const { columns = [], rows = [], truncated, shown_items: shown, expand_label: label, summary } = preview;
  // Cutting needs both this flag and a shown_items above zero. With 40 rows, truncated true and
  // shown_items 5, the first 5 appear, and all 40 after the button is pressed. Without
  // shown_items, or with 0, the full list is there from the start. The button also needs a label
  // from the request.
  const closed = truncated === true && !open;
  return (
    <div className="space-y-1.5">
      <div className="overflow-x-auto rounded-md border">
        <table className="w-full text-left text-xs">
          <thead>
            <tr className="border-b bg-muted text-faint uppercase">
              {columns.map((column) => (
                <th key={column} className="px-2.5 py-1.5 font-medium">
                  {column}
                </th>
              ))}
            </tr>
          </thead>
          <tbody className="divide-y">
            {(closed && shown ? rows.slice(0, shown) : rows).map((row, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: rows have no name, and never change
              <tr key={index}>
                {row.map((cell, place) => (
                  // biome-ignore lint/suspicious/noArrayIndexKey: a cell is its place in the row
                  <td key={place} className="px-2.5 py-1.5">
                    {cell}
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      {closed && label ? (
        <Button variant="ghost" size="xs" onClick={() => setOpen(true)}>
          <ChevronDown aria-hidden="true" />
          {label}
        </Button>
      ) : null}
      {summary ? <p className="text-faint text-xs">{summary}</p> : null}
    </div>
  );
}

/**
 * Only the format "markdown" is rendered as such. Any other is shown as plain text with its line
 * breaks kept, so markup in it appears literally.
 */
function TextPreview({ preview }: { preview: Extract<ContentPreview, { type: 'rich_text' }> }) {
  // Of the attachments only images are shown, by their thumbnail where there is one and by the
  // full URL otherwise.
  const { format, body = '', attachments = [] } = preview;
  return (
    <Note tone="plain" className="space-y-2">
      {format === 'markdown' ? (
        <MarkdownView compact content={body} />
      ) : (
        <p className="whitespace-pre-wrap">{body}</p>
      )}
      {attachments
        .filter(({ type }) => type === 'image')
        .map(({ url, thumbnail_url: thumbnail }) => (
          <Strip key={url} src={thumbnail ?? url} alt="Attachment" />
        ))}
    </Note>
  );
}

/** The top of a picture. */
export const Strip = ({ src, alt, className }: { src: string; alt: string; className?: string }) => (
  // biome-ignore lint/performance/noImgElement: a picture of the request
  <img
    src={src}
    alt={alt}
    className={cn('h-24 w-full rounded-md border object-cover object-top', className)}
  />
);

/**
 * Puts the instructions and a summary of the task above the link and buttons of AuthBody, so its
 * answers have the same shape as those of an auth request. It has no field of its own: nothing is
 * typed into the card.
 */
export function SensitiveBody({ options, respond }: RichBodyProps) {
  // Both are optional, and so are the label and the details within the summary. Detail rows are
  // keyed by their key, which therefore should be unique within one summary.
  const { what_to_do: instructions, task_summary: summary } = options;
  return (
    <>
      {instructions ? <Note tone="caution">{instructions}</Note> : null}
      {summary ? (
        <Note tone="plain">
          {summary.label ? <p className="mb-1 text-faint text-xs uppercase">{summary.label}</p> : null}
          {summary.details?.map(({ key, value }) => (
            <p key={key} className="flex justify-between gap-4">
              <span className="text-muted-foreground">{key}</span>
              <span className="font-medium">{value}</span>
            </p>
          ))}
        </Note>
      ) : null}
      <AuthBody options={options} respond={respond} />
    </>
  );
}

/**
 * Shows what went wrong, with the request's own actions as the way to respond. Enlarging the
 * screenshot is local to the card and sends nothing.
 */
export function ErrorBody({ options, respond }: RichBodyProps) {
  // Switches both size and source: closed, the strip uses the thumbnail if there is one; open, it
  // is taller and loads the full picture.
  const [open, setOpen] = useState(false);
  // Each part appears only if present. The error type is printed beside the HTTP status, with
  // "Error" standing in when the type is missing, so without a status that whole line is left out.
  const { screenshot, error_details: error, suggestion } = options;
  return (
    <>
      {screenshot ? (
        <div>
          <button
            type="button"
            aria-expanded={open}
            onClick={() => setOpen(!open)}
            className="bm-focus group relative block w-full overflow-hidden rounded-md"
          >
            <Strip
              src={open ? screenshot.url : (screenshot.thumbnail_url ?? screenshot.url)}
              alt="Error screenshot"
              className={open ? 'h-72' : undefined}
            />
            <span className="absolute inset-0 grid place-items-center bg-black/40 text-white opacity-0 transition-opacity group-hover:opacity-100">
              <Eye aria-hidden="true" className="size-5" />
            </span>
          </button>
          {screenshot.highlight?.description ? (
            <p className="mt-1 text-faint text-xs">{screenshot.highlight.description}</p>
          ) : null}
        </div>
      ) : null}
      {error ? (
        <Note tone="danger" className="text-xs">
          {error.http_status ? (
            <p>
              <Mono>{error.http_status}</Mono> {error.error_type ?? 'Error'}
            </p>
          ) : null}
          {error.url ? <Mono className="block truncate">{error.url}</Mono> : null}
          {error.expected_element ? (
            <p>
              Expected: <Mono>{error.expected_element}</Mono>
            </p>
          ) : null}
        </Note>
      ) : null}
      {suggestion ? <p>{suggestion}</p> : null}
      <ActionBar options={options} respond={respond} />
    </>
  );
}
