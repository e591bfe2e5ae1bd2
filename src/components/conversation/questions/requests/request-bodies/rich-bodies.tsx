'use client';

import { ChevronDown, ExternalLink, Eye, TriangleAlert } from 'lucide-react';
import { MarkdownView } from '@/src/components/common/markdown-view';
import { isOpenableUrl, openExternalUrl } from '@/src/components/common/open-links';
import {
  CardCellText,
  CardPicture,
  CardTable,
  Pairs,
  useCardEntry,
  useCardState,
} from '@/src/components/conversation/cards/card-kit';
import type { RequestReply } from '@/src/components/conversation/questions/requests/reply';
import type { RichOptions } from '@/src/components/conversation/questions/requests/request-options.pure';
import { Button, Mono } from '@/src/components/kit';
import { ActionBar, ChoiceRow, Note, toggled } from './body-parts';

export interface RichBodyProps {
  /**
   * The bodies read lists and nested objects such as choices, preview and highlight without
   * checking them, so richOptions has to have filled in whatever the agent left out.
   */
  options: RichOptions;
  reply: RequestReply;
}

/** The top of a picture. */
export const STRIP = 'h-24 w-full border object-cover object-top';

/**
 * Opening the link answers nothing; the request stays pending until one of its actions is pressed.
 * An address that isOpenableUrl turns down gets no button.
 */
export const AuthBody = ({ options, reply }: RichBodyProps) => (
  <>
    {isOpenableUrl(options.open_url) ? (
      <Button size="sm" variant="outline" onClick={() => openExternalUrl(options.open_url)}>
        <ExternalLink aria-hidden="true" />
        {options.open_url_label || 'Open link'}
      </Button>
    ) : null}
    <ActionBar options={options} reply={reply} />
  </>
);

export function DecisionBody({ options, reply }: RichBodyProps) {
  // Holds ids in the order of picking, and is sent along with whichever action is pressed.
  const [selected, setSelected] = useCardEntry<readonly string[]>('selected', []);
  // With one choice allowed, a new pick replaces the old and a second press clears it: from a,
  // picking b gives b, and b once more gives an empty list. That is why the rows can be checkboxes
  // in both modes.
  const pick = (id: string) =>
    setSelected(options.allow_multiple ? toggled(selected, id) : selected.includes(id) ? [] : [id]);
  // The actions don't wait for a pick, so selected may be sent as an empty list.
  return (
    <>
      <div className="grid gap-1.5">
        {options.choices.map(({ at, id, label, description, preview }) => (
          <ChoiceRow
            key={at}
            label={label}
            description={description}
            checked={selected.includes(id)}
            disabled={reply.pressed !== null}
            onChange={() => pick(id)}
          >
            {preview.thumbnail_url ? (
              <CardPicture
                url={preview.thumbnail_url}
                alt={preview.alt || label}
                className="size-10 shrink-0 object-cover"
              />
            ) : null}
          </ChoiceRow>
        ))}
      </div>
      <ActionBar options={options} reply={reply} more={{ selected }} />
    </>
  );
}

export function VerificationBody({ options, reply }: RichBodyProps) {
  const { warning, destination, content_preview: preview } = options;
  // Only the level destructive is drawn as danger; any other warning gets the milder tone.
  // Platform and page name are filtered before joining, so a missing one leaves no stray dash. A
  // preview of a type other than table or rich_text is passed over.
  return (
    <>
      {warning ? (
        <Note
          tone={warning.level === 'destructive' ? 'danger' : 'caution'}
          className="flex items-start gap-2"
        >
          <TriangleAlert aria-hidden="true" className="mt-px size-4 shrink-0 text-warning" />
          <span className="min-w-0">{warning.message}</span>
        </Note>
      ) : null}
      {destination ? (
        <p className="text-xs">
          {[destination.platform, destination.page_name].filter(Boolean).join(' — ')}
          {destination.audience ? <span className="text-faint"> ({destination.audience})</span> : null}
        </p>
      ) : null}
      {preview.type === 'table' ? <TablePreview preview={preview} /> : null}
      {preview.type === 'rich_text' ? <TextPreview preview={preview} /> : null}
      <ActionBar options={options} reply={reply} />
    </>
  );
}

type Preview = RichOptions['content_preview'];

function TablePreview({ preview }: { preview: Preview }) {
  // Opening goes one way: the button below only sets this to true and disappears with it.
  const [open, setOpen] = useCardState('table', false);
  const { columns, rows, shown_items: shown, expand_label: label, summary } = preview;
  // A table that isn't marked as truncated counts as open from the start, so it shows all its rows
  // and no button.
  const closed = preview.truncated && !open;
  // Rows are cut only if the table is closed and shown_items isn't zero or absent. Of 10 rows with
  // 3 to show, 3 are drawn at first and 10 after opening; without a number all 10 are drawn at
  // once.
  return (
    <div className="space-y-1.5">
      <CardTable>
        <thead>
          <tr>
            {columns.map((column, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: two columns may have one name
              <th key={index} scope="col" className="uppercase">
                {column}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {(closed && shown ? rows.slice(0, shown) : rows).map((row, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: rows have no name, and never change
            <tr key={index}>
              {row.map((cell, place) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: a cell is its place in the row
                <td key={place}>
                  <CardCellText text={cell} />
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </CardTable>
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
 * Only the format markdown is rendered as such; any other body is plain text with its line breaks
 * kept. Attachments that aren't images are left out, and a thumbnail is preferred to the full
 * picture.
 */
const TextPreview = ({ preview: { format, body, attachments } }: { preview: Preview }) => (
  <Note tone="plain" className="space-y-2">
    {format === 'markdown' ? (
      <MarkdownView compact content={body} />
    ) : (
      <p className="whitespace-pre-wrap">{body}</p>
    )}
    {attachments
      .filter(({ type }) => type === 'image')
      .map(({ at, url, thumbnail_url: thumbnail }) => (
        <CardPicture key={at} url={thumbnail || url} alt="Attachment" className={STRIP} />
      ))}
  </Note>
);

export function SensitiveBody({ options, reply }: RichBodyProps) {
  const { what_to_do: instructions, task_summary: summary } = options;
  // Ends in AuthBody, so a change to the link or the actions there shows here as well.
  // Instructions and summary are each left out if absent.
  return (
    <>
      {instructions ? <Note tone="caution">{instructions}</Note> : null}
      {summary ? (
        <Note tone="plain">
          {summary.label ? <p className="text-faint text-xs uppercase">{summary.label}</p> : null}
          <Pairs pairs={summary.details} />
        </Note>
      ) : null}
      <AuthBody options={options} reply={reply} />
    </>
  );
}

export function ErrorBody({ options, reply }: RichBodyProps) {
  const { screenshot, error_details: error, suggestion } = options;
  // The error type is shown only beside an HTTP status, with the word Error in its place if it is
  // missing. The address and the expected element each appear on their own, whether or not there
  // is a status.
  return (
    <>
      {screenshot ? <ErrorScreenshot screenshot={screenshot} /> : null}
      {error ? (
        <Note tone="danger" className="text-xs">
          {error.http_status ? (
            <p>
              <Mono>{error.http_status}</Mono> {error.error_type || 'Error'}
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
      <ActionBar options={options} reply={reply} />
    </>
  );
}

function ErrorScreenshot({
  screenshot: { url, thumbnail_url: thumbnail, highlight },
}: {
  screenshot: NonNullable<RichOptions['screenshot']>;
}) {
  // Picks both the address and the size of the picture, so the full image is asked for only on
  // opening if there is a thumbnail.
  const [open, setOpen] = useCardState('screenshot', false);
  // The picture is handed to frame, which wraps it in the button that opens and closes it. The eye
  // above it shows only on hover and is hidden from screen readers, which get aria-expanded
  // instead.
  return (
    <div>
      <CardPicture
        url={open ? url : thumbnail || url}
        alt="Error screenshot"
        className={open ? 'h-72 w-full border' : STRIP}
        frame={(picture) => (
          <button
            type="button"
            aria-expanded={open}
            onClick={() => setOpen(!open)}
            className="bm-focus group relative block w-full overflow-hidden rounded-md"
          >
            {picture}
            <span className="absolute inset-0 grid place-items-center bg-black/40 text-white opacity-0 transition-opacity group-hover:opacity-100">
              <Eye aria-hidden="true" className="size-5" />
            </span>
          </button>
        )}
      />
      {highlight.description ? <p className="mt-1 text-faint text-xs">{highlight.description}</p> : null}
    </div>
  );
}
