/*
 * Draws the common look of an output card: a section with a mark, an optional word above the
 * title, the title, optional text, and whatever the caller nests below. One tone sets the colour
 * of both the mark and the word, so the two agree. Facts is a separate grid of labelled values
 * that a card can nest inside the frame.
 */
import type { ReactNode } from 'react';
import { MessageText } from '@/src/components/conversation/thread/message-text';
import { cn } from '@/src/components/kit';

export type CardTone = 'passed' | 'attention' | 'primary' | 'plain';

/**
 * Being a Record over CardTone, the table stops compiling when a tone is added there without a
 * class here.
 */
const TONE: Record<CardTone, string> = {
  passed: 'text-success',
  attention: 'text-warning',
  primary: 'text-link',
  plain: 'text-faint',
};

/** The frame that all cards in an agent's answer share: a mark, a word on what it is, title and text. */
export function CardFrame({
  icon,
  tone = 'plain',
  eyebrow,
  title,
  text,
  compact = false,
  className,
  children,
}: {
  icon: ReactNode;
  tone?: CardTone;
  /**
   * An empty string counts as absent, here and for text: the element is left out, so it takes no
   * room.
   */
  eyebrow?: string;
  title: string;
  text?: string;
  compact?: boolean;
  className?: string;
  children?: ReactNode;
}) {
  return (
    <section
      aria-label={title}
      className={cn(
        'flex w-full max-w-[40rem] gap-3 rounded-lg border bg-surface',
        compact ? 'px-3 py-2.5' : 'px-3.5 py-3',
        className,
      )}
    >
      <span aria-hidden="true" className={cn('mt-0.5 shrink-0 [&_svg]:size-4', TONE[tone])}>
        {icon}
      </span>
      <div className="min-w-0 flex-1">
        {eyebrow ? <p className={cn('font-medium text-xs', TONE[tone])}>{eyebrow}</p> : null}
        <h2 className="break-words font-semibold">{title}</h2>
        {text ? (
          <div className="mt-0.5 text-muted-foreground">
            <MessageText compact content={text} />
          </div>
        ) : null}
        {children}
      </div>
    </section>
  );
}

export function Facts({
  facts,
  large = false,
}: {
  /**
   * Rows are keyed by position, so labels may repeat; in return the list must not be reordered
   * while it is shown.
   */
  facts: readonly { label: string; value: string }[];
  large?: boolean;
}) {
  return (
    <dl className="mt-2 grid grid-cols-2 gap-x-4 gap-y-2 sm:grid-cols-3">
      {facts.map(({ label, value }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a card never changes
        <div key={index} className="min-w-0">
          <dt className="truncate text-faint text-xs">{label}</dt>
          <dd className={cn('break-words', large && 'font-semibold text-xl tabular-nums')}>{value}</dd>
        </div>
      ))}
    </dl>
  );
}
