/*
 * Draws one work item as a card, with its key and priority on top, then its title, and below that
 * whatever it has of description, labels and people. The row is taken apart once and its pieces go
 * to small components, which look up their colours in tables keyed by colour name. Nothing here
 * keeps state or asks the daemon; a click goes out through `onOpen`. Other props land on the
 * article and `titleProps` on the title's button, so a caller can make the card draggable without
 * this code knowing about dragging.
 */
import { Bot, Text, User } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { agentTool } from '@/common/agents/tools';
import type { WorkItemRow } from '@/common/records/work-item';
import { type ChipColor, labelVisual, type PriorityMeta, priorityMeta } from '@/common/tasks/work-items.pure';
import { wordsOnly } from '@/common/text/words-only.pure';
import { Chip, cn, labelChipStyle, Mono } from '@/src/components/kit';

const MOST_LABELS = 3;

/**
 * Angles on the OKLCH colour wheel. Lightness and chroma are the same for all of them, so labels
 * differ in hue only: "brown" becomes `oklch(0.6 0.15 50)`.
 */
const HUES: Readonly<Record<ChipColor, number>> = {
  blue: 262,
  purple: 300,
  teal: 195,
  green: 152,
  amber: 70,
  red: 27,
  pink: 350,
  indigo: 280,
  cyan: 220,
  brown: 50,
};

/**
 * The chip cuts long labels off by its width, so the title carries the full text.
 */
function LabelChip({ label }: { label: string }) {
  const style = labelChipStyle(`oklch(0.6 0.15 ${HUES[labelVisual(label)]})`);
  return (
    <Chip
      title={label}
      style={style}
      className="max-w-32"
      icon={<span className="size-1.5 rounded-full bg-current" />}
    >
      {label}
    </Chip>
  );
}

/**
 * A card without a key leaves this place empty, and draws no blank chip.
 */
const WorkItemKeyChip = ({ workItemKey }: { workItemKey: string | null }) =>
  workItemKey ? <Mono className="text-faint text-xs">{workItemKey}</Mono> : null;

const TONES: Readonly<Record<PriorityMeta['color'], string>> = {
  faint: 'text-faint',
  grey: 'text-muted-foreground',
  orange: 'text-warning',
  red: 'text-danger',
};

/**
 * Three bars that stand on a common ground line at y = 10. The first is 2.75 high and starts at y
 * = 7.25, the third is 8.25 high and starts at 1.75. With `bars` at 2 the third one is faded, not
 * left out, so the width stays the same. An urgent one gets a filled square with an exclamation
 * mark, and `bars` is ignored.
 */
function PriorityIcon({ bars, urgent = false }: { bars: number; urgent?: boolean }) {
  return (
    <svg aria-hidden="true" viewBox="0 0 12 12" className="size-3 shrink-0" fill="currentColor">
      {urgent ? (
        <>
          <rect width={12} height={12} rx={2.5} />
          <path d="M5.25 2.5h1.5v4.25h-1.5zM5.25 8h1.5v1.5h-1.5z" fill="var(--bm-text-on-accent)" />
        </>
      ) : (
        [1, 2, 3].map((bar) => (
          <rect
            key={bar}
            x={0.75 + 4 * (bar - 1)}
            y={10 - 2.75 * bar}
            width={2.5}
            height={2.75 * bar}
            opacity={bar <= bars ? 1 : 0.22}
          />
        ))
      )}
    </svg>
  );
}

function PriorityChip({ priority, showLabel = true }: { priority: string; showLabel?: boolean }) {
  // The colour also decides the shape: red is what turns the bars into the urgent sign. The short
  // word is hidden from screen readers, as they get the full label from the hidden text after it.
  const { label, short, bars, color } = priorityMeta(priority);
  return (
    <span title={label} className={cn('inline-flex items-center gap-1 text-xs', TONES[color])}>
      <PriorityIcon bars={bars} urgent={color === 'red'} />
      {showLabel ? <span aria-hidden="true">{short}</span> : null}
      <span className="sr-only">{label}</span>
    </span>
  );
}

/**
 * A type that isn't among the known tools is shown as it is stored, so a card still names its
 * agent.
 */
const agentName = (type: string) => agentTool(type)?.boardName ?? type;

/** One thing to do, on the board or on its way over it. */
export function WorkItemCard({
  item: { key, priority, title, description, labels, ownerHuman, delegateAgentType },
  onOpen,
  titleProps,
  className,
  ...rest
}: ComponentProps<'article'> & {
  item: WorkItemRow;
  /**
   * The title's button has an `after` layer that covers the whole article, so a click anywhere on
   * the card ends up here. The copy that follows the pointer in a drag has no handler.
   */
  onOpen?: () => void;
  /**
   * These are spread last on the button, so a handler or class given here replaces the card's own.
   */
  titleProps?: ComponentProps<'button'>;
}) {
  // With the labels a, b, c, d, e this holds d and e: three chips are drawn, then "+2". With three
  // labels or fewer it is empty, and the counter is left out.
  const hidden = labels.slice(MOST_LABELS);
  return (
    <article
      className={cn(
        'relative cursor-grab space-y-1.5 rounded-md border bg-raised px-3 py-2.5 shadow-sm hover:border-input',
        className,
      )}
      {...rest}
    >
      <p className="flex items-center justify-between gap-2">
        <WorkItemKeyChip workItemKey={key} />
        <PriorityChip priority={priority} />
      </p>
      <button
        type="button"
        onClick={onOpen}
        className="block w-full cursor-[inherit] text-left font-medium outline-none after:absolute after:inset-0 after:rounded-md focus-visible:after:ring-2 focus-visible:after:ring-ring"
        {...titleProps}
      >
        {title}
      </button>
      {description ? (
        <p className="flex gap-1.5 text-muted-foreground text-xs">
          <Text aria-hidden="true" className="mt-0.5 size-3 shrink-0" />
          <span className="line-clamp-2">{wordsOnly(description)}</span>
        </p>
      ) : null}
      {labels.length > 0 ? (
        <p className="flex flex-wrap gap-1">
          {labels.slice(0, MOST_LABELS).map((label) => (
            <LabelChip key={label} label={label} />
          ))}
          {hidden.length > 0 ? <Chip title={hidden.join(', ')}>+{hidden.length}</Chip> : null}
        </p>
      ) : null}
      {ownerHuman || delegateAgentType ? (
        <p className="flex gap-3 text-faint text-xs">
          {ownerHuman ? (
            <Who icon={<User />} title={`Owner: ${ownerHuman}`}>
              {ownerHuman}
            </Who>
          ) : null}
          {delegateAgentType ? (
            <Who icon={<Bot />} title={`Delegate agent: ${delegateAgentType}`}>
              {agentName(delegateAgentType)}
            </Who>
          ) : null}
        </p>
      ) : null}
    </article>
  );
}

/**
 * Long names are cut off, so `title` has to say both the role and the full name.
 */
const Who = ({ icon, title, children }: { icon: ReactNode; title: string; children: string }) => (
  <span title={title} className="flex min-w-0 items-center gap-1 [&_svg]:size-3 [&_svg]:shrink-0">
    {icon}
    <span className="max-w-21 truncate">{children}</span>
  </span>
);
