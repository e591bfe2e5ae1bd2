'use client';

import { ChartColumn, Check, Circle, CircleCheck, ListChecks, Signpost, Target, X } from 'lucide-react';
import type { CardChoice } from '@/common/cards/agent-blocks.pure';
import { useKeptState } from '@/src/components/common/kept-state';
import { cn } from '@/src/components/kit';
import { CardFrame, Facts } from './card-frame';
import type { CardProps } from './result-cards';

/** Ways to go on; the first one that is picked counts. */
export function OptionsCard({
  card,
  onPickOption,
  ...look
}: CardProps & { onPickOption?: (choice: CardChoice) => unknown }) {
  // Null means that nothing is picked yet. The key holds the card's id, so two option cards don't
  // share a pick.
  const [picked, setPicked] = useKeptState<string | null>(`options:${card.id}`, null);
  return (
    <CardFrame icon={<Signpost />} tone="primary" title={card.title} text={card.summary} {...look}>
      <div className="mt-2 grid gap-1.5 sm:grid-cols-2">
        {(card.choices ?? []).map((choice) => {
          // The value serves as React key and as the mark of the pick, so it has to be unique
          // within a card; two choices with the same value would both look chosen.
          const chosen = picked === choice.value;
          // A pick disables the whole group, the chosen button included, and the others recede.
          // Without a handler the group is disabled from the start, as a pick would lead nowhere.
          return (
            <button
              key={choice.value}
              type="button"
              disabled={picked !== null || !onPickOption}
              aria-pressed={chosen}
              onClick={() => {
                // Stored before the handler runs, and the next render disables the buttons, so the
                // pick is final. What the handler returns is ignored: the choice stays marked even
                // if passing it on fails later.
                setPicked(choice.value);
                onPickOption?.(choice);
              }}
              className={cn(
                'bm-focus flex items-start gap-2 rounded-md border bg-raised px-3 py-2 text-left enabled:hover:border-input enabled:hover:bg-accent',
                picked !== null && !chosen && 'bm-recedes',
                chosen && 'border-primary/60 bg-primary-soft',
              )}
            >
              <span className="min-w-0 flex-1">
                <span className="block break-words font-medium">{choice.label}</span>
                {choice.note ? (
                  <span className="block text-muted-foreground text-xs">{choice.note}</span>
                ) : null}
              </span>
              {chosen ? <Check aria-hidden="true" className="mt-0.5 size-4 shrink-0 text-link" /> : null}
            </button>
          );
        })}
      </div>
    </CardFrame>
  );
}

/**
 * Figures with a title: the facts are drawn large here, whereas a result card shows them at normal
 * size. Missing facts give an empty grid, and look carries compact and className on to the frame.
 */
export function StatsCard({ card, ...look }: CardProps) {
  return (
    <CardFrame icon={<ChartColumn />} title={card.title} text={card.summary} {...look}>
      <Facts large facts={card.facts ?? []} />
    </CardFrame>
  );
}

/**
 * A list to read, not to tick: items have no handler and keep the order they came in. The icons
 * carry a role and a label because they, unlike the colour of the text, tell a screen reader
 * whether an item is done or open.
 */
export function ChecklistCard({ card, ...look }: CardProps) {
  return (
    <CardFrame icon={<ListChecks />} title={card.title} text={card.summary} {...look}>
      <ul className="mt-1.5 space-y-1">
        {(card.items ?? []).map(({ label, done }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a card never changes
          <li key={index} className={cn('flex gap-2', !done && 'text-muted-foreground')}>
            {done ? (
              <CircleCheck role="img" aria-label="Done" className="mt-0.5 size-4 shrink-0 text-success" />
            ) : (
              <Circle role="img" aria-label="Open" className="mt-0.5 size-4 shrink-0 text-faint" />
            )}
            <span className="min-w-0 break-words">{label}</span>
          </li>
        ))}
      </ul>
    </CardFrame>
  );
}

/** The plan: what will be done, and what won't. */
export function ScopeCard({ card, ...look }: CardProps) {
  // Each list vanishes by itself when it has no points, but the closing sentence is fixed and
  // stays even if both are missing.
  return (
    <CardFrame
      icon={<Target />}
      tone="primary"
      eyebrow="The plan"
      title={card.title}
      text={card.summary}
      {...look}
    >
      <Points title="Done when" points={card.doneWhen} />
      <Points title="Not doing" points={card.outOfScope} excluded />
      <p className="mt-2.5 text-faint text-xs">
        This is the plan — reply if anything here should change before work starts.
      </p>
    </CardFrame>
  );
}

/**
 * One half of the plan. The excluded flag swaps ticks for crosses and greys the text, so that what
 * is left out can't be taken for a goal.
 */
function Points({
  title,
  points = [],
  excluded = false,
}: {
  title: string;
  points?: string[];
  excluded?: boolean;
}) {
  // Returns before the heading is drawn; a plan without exclusions would otherwise show 'Not
  // doing' above nothing.
  if (points.length === 0) return null;
  // The capital letter matters: JSX reads a tag in lower case as an HTML element, not as a
  // component held in a variable.
  const Icon = excluded ? X : Check;
  return (
    <div className="mt-2.5">
      <h3 className="font-medium text-faint text-xs">{title}</h3>
      <ul className="mt-1 space-y-1">
        {points.map((point, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a card never changes
          <li key={index} className={cn('flex gap-2', excluded && 'text-muted-foreground')}>
            <Icon
              aria-hidden="true"
              className={cn('mt-[3px] size-3.5 shrink-0', excluded ? 'text-faint' : 'text-success')}
            />
            <span className="min-w-0 break-words">{point}</span>
          </li>
        ))}
      </ul>
    </div>
  );
}
