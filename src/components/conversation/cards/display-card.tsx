'use client';

import {
  ChevronDown,
  ChevronRight,
  CircleCheck,
  CircleX,
  Info,
  Lightbulb,
  type LucideIcon,
  TriangleAlert,
} from 'lucide-react';
import { cn, Hairline } from '@/src/components/kit';
import { cardFlag, cardRecord, cardRecords, cardText, cardValue } from './card-data.pure';
import {
  CardCode,
  CardLink,
  CardPicture,
  type CardVariant,
  GenUICard,
  InlineMarkdown,
  OwnActions,
  ownActions,
  Pairs,
  useCardState,
} from './card-kit';
import { type GenUICardProps, isInteractive } from './types';

/**
 * Draws something for a person to read: a titled frame, a list of sections and an optional footer.
 * The raw data passes once through readCard, and the drawing below works from its result. Each
 * section then goes to DisplayBlock, which picks the markup by the section's type. The open or
 * closed state sits in useCardState and decides whether the whole body is drawn, while the buttons
 * also wait for isInteractive.
 */
const readCard = cardRecord({
  title: cardText,
  variant: cardText,
  collapsible: cardFlag,
  default_collapsed: cardFlag,
  sections: cardRecords({
    type: cardText,
    content: cardText,
    code: cardText,
    url: cardText,
    alt: cardText,
    caption: cardText,
    pairs: cardRecords({ key: cardText, value: cardValue }),
    variant: cardText,
    text: cardText,
    links: cardRecords({ url: cardText, label: cardText, description: cardText }),
  }),
  footer: cardText,
  actions: ownActions,
});
/**
 * Derived from the reader above, so a field added there is known here without a second
 * declaration. The `at` used as a React key isn't listed in the reader's fields; it comes with the
 * records of a list.
 */
type Block = ReturnType<typeof readCard>['sections'][number];

/**
 * Keyed by the variant in the data, which isn't the name of the frame: 'error' draws the 'danger'
 * frame, and 'tip' the 'info' one. The order within a tuple matters, as it is taken apart by
 * position.
 */
const TONE: Readonly<Record<string, [frame: CardVariant, icon: LucideIcon, colour: string]>> = {
  success: ['success', CircleCheck, 'text-success'],
  warning: ['warning', TriangleAlert, 'text-warning'],
  error: ['danger', CircleX, 'text-danger'],
  tip: ['info', Lightbulb, 'text-link'],
};
/**
 * Stands in for a variant that the table lacks, among them 'info' and an empty one.
 */
const PLAIN: (typeof TONE)[string] = ['default', Info, 'text-muted-foreground'];

/** Something that an agent wants to have read. */
export function GenUIDisplayCard({ data, state, stepStatus, onAction }: GenUICardProps) {
  const { title, variant, collapsible, default_collapsed, sections, footer, actions } = readCard(data);
  // Keyed 'closed', with the data's own wish as the value to begin with. The button in the heading
  // flips it.
  const [closed, setClosed] = useCardState('closed', default_collapsed);
  // Object.hasOwn looks at the table's own keys alone. With plain indexing a variant such as
  // 'constructor' would find an inherited function, and taking that apart as a tuple would throw.
  const [frame, Icon, colour] = Object.hasOwn(TONE, variant) ? TONE[variant]! : PLAIN;
  // Capitalised because JSX reads a lower-case name as an HTML element.
  const Chevron = closed ? ChevronRight : ChevronDown;
  // Built once for both shapes of the heading: inside a button when the card can fold, inside a
  // plain span when it can't.
  const heading = (
    <>
      <Icon aria-hidden="true" className={cn('mt-px size-4 shrink-0', colour)} />
      <span className="min-w-0 flex-1 font-semibold">{title}</span>
    </>
  );
  return (
    <GenUICard aria-label={title} variant={frame} answered={state !== null}>
      <h2>
        {collapsible ? (
          <button
            type="button"
            aria-expanded={!closed}
            onClick={() => setClosed(!closed)}
            className="bm-focus flex w-full items-start gap-2.5 rounded-sm text-left"
          >
            {heading}
            <Chevron aria-hidden="true" className="mt-px size-4 shrink-0 text-faint" />
          </button>
        ) : (
          <span className="flex items-start gap-2.5">{heading}</span>
        )}
      </h2>
      {closed ? null : (
        <>
          {sections.map((block) => (
            <DisplayBlock key={block.at} block={block} />
          ))}
          {footer ? (
            <p className="text-muted-foreground text-xs">
              <InlineMarkdown text={footer} />
            </p>
          ) : null}
          {actions.length > 0 && isInteractive({ state, stepStatus }) ? (
            <OwnActions actions={actions} onAction={onAction} />
          ) : null}
        </>
      )}
    </GenUICard>
  );
}

/** Opaque, so that they keep their colour on a card of another one. */
const CALLOUT: Readonly<Record<string, string>> = {
  info: 'border-primary/30 bg-[color-mix(in_oklab,var(--bm-blue)_8%,var(--bm-surface-raised))]',
  tip: 'border-success/30 bg-[color-mix(in_oklab,var(--bm-success)_8%,var(--bm-surface-raised))]',
  warning: 'border-warning/30 bg-[color-mix(in_oklab,var(--bm-warning-dot)_12%,var(--bm-surface-raised))]',
  error: 'border-danger/30 bg-[color-mix(in_oklab,var(--bm-danger)_8%,var(--bm-surface-raised))]',
};

/**
 * A block carries the fields of every kind of section at once, and its type says which of them
 * count. A 'callout' reads `text` and `variant`, for instance, while a 'text' block reads
 * `content`.
 */
function DisplayBlock({ block }: { block: Block }) {
  const { url, alt, caption } = block;
  switch (block.type) {
    case 'text':
      return (
        <p>
          <InlineMarkdown text={block.content} />
        </p>
      );
    case 'code':
      return <CardCode className="max-h-96">{block.code}</CardCode>;
    case 'image':
      return (
        <figure className="space-y-1">
          <CardPicture url={url} alt={alt} className="max-h-60" />
          {caption ? <figcaption className="text-muted-foreground text-xs">{caption}</figcaption> : null}
        </figure>
      );
    case 'divider':
      return <Hairline />;
    case 'key_value':
      return <Pairs pairs={block.pairs} />;
    case 'callout':
      return (
        <p className={cn('rounded-md border px-3 py-2', CALLOUT[block.variant])}>
          <InlineMarkdown text={block.text} />
        </p>
      );
    // An empty label falls back to the address, so that the link has words to click on.
    case 'link_list':
      return (
        <ul className="space-y-1.5">
          {block.links.map((link) => (
            <li key={link.at}>
              <CardLink url={link.url} className="font-medium">
                {link.label || link.url}
              </CardLink>
              {link.description ? <p className="text-muted-foreground text-xs">{link.description}</p> : null}
            </li>
          ))}
        </ul>
      );
  }
  // Reached by a type that has no case above. Such a section draws nothing, and the others on the
  // card still show.
  return null;
}
