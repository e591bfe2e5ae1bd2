'use client';

import { Check } from 'lucide-react';
import { useKeptState } from './kept-state';
import { MarkdownView } from './markdown-view';
import { isLongSummary, SHOWN_BULLETS, type SummaryProse, summaryProse } from './summary-prose.pure';

/** A closing message: its first sentence, what was done, and the rest when it is asked for. */
export function SummaryText({ text }: { text: string }) {
  // The key is cut from the first 80 characters, so a text that changes only after them keeps its
  // state, and two messages that begin with the same 80 share one.
  const [whole, setWhole] = useKeptState(`summary:${text.slice(0, 80)}`, false);
  const prose = summaryProse(text);
  // Measured on the message and not on what is shown: if it depended on `whole`, the button would
  // vanish once the text is open and nobody could fold it again.
  const long = isLongSummary(prose);
  // Wins over `asWritten` below: even a text that is shown as it was written goes through `Parts`
  // while folded, as only that can leave something out.
  const short = long && !whole;
  return (
    <div className="space-y-2">
      {prose.asWritten && !short ? (
        <MarkdownView compact isAssistantContent content={text} />
      ) : (
        <Parts prose={prose} short={short} />
      )}
      {long ? (
        <button
          type="button"
          aria-expanded={whole}
          onClick={() => setWhole(!whole)}
          className="bm-focus rounded-sm text-link text-sm hover:underline"
        >
          {whole ? 'Show less' : 'Read full summary'}
        </button>
      ) : null}
    </div>
  );
}

/**
 * Folded, it shows the lead and the first `SHOWN_BULLETS` bullets and drops the paragraphs.
 * Unfolded, `slice(0, undefined)` keeps the whole list.
 */
function Parts({ prose: { lead, bullets, paragraphs }, short }: { prose: SummaryProse; short: boolean }) {
  return (
    <>
      {lead ? <MarkdownView compact isAssistantContent content={lead} /> : null}
      {bullets.length > 0 ? (
        <ul className="space-y-1">
          {bullets.slice(0, short ? SHOWN_BULLETS : undefined).map((bullet, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes its order
            <li key={index} className="flex gap-2">
              <Check aria-hidden="true" className="mt-[3px] size-3.5 shrink-0 text-success" />
              <MarkdownView compact isAssistantContent content={bullet} className="min-w-0" />
            </li>
          ))}
        </ul>
      ) : null}
      {short
        ? null
        : paragraphs.map((paragraph, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes its order
            <MarkdownView key={index} compact isAssistantContent content={paragraph} />
          ))}
    </>
  );
}
