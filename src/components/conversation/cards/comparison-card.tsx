'use client';

import { Check, CircleCheck, Columns2, Minus, Plus } from 'lucide-react';
import { useId } from 'react';
import { recordOf } from '@/common/daemon/json.pure';
import { CHOICE } from '@/src/components/conversation/questions/questionnaire';
import { Button, cn } from '@/src/components/kit';
import { cardAnything, cardMaybe, cardRecord, cardRecords, cardText, cardTexts } from './card-data.pure';
import {
  CardCellText,
  CardCode,
  CardPicture,
  CardTable,
  GenUIActions,
  GenUICard,
  GenUICardHeader,
  GenUICompletedBadge,
  OwnBadge,
  useAnswer,
  useCardState,
} from './card-kit';
import { type GenUICardProps, isInteractive } from './types';

/**
 * `wait_for_action` is kept as it comes, because only a literal false has a meaning below. The
 * values of a feature stay unchecked as well; `FeatureValue` sorts them out cell by cell.
 */
const readCard = cardRecord({
  title: cardText,
  description: cardText,
  select_mode: cardText,
  wait_for_action: cardAnything,
  items: cardRecords({
    id: cardText,
    label: cardText,
    badge: cardText,
    description: cardText,
    content: cardMaybe(cardRecord({ type: cardText, value: cardText })),
    pros: cardTexts,
    cons: cardTexts,
  }),
  features: cardRecords({ name: cardText, values: recordOf }),
});
/**
 * The feature table needs the items and the features together, so it takes this whole type.
 */
type Card = ReturnType<typeof readCard>;
/**
 * One item as the reader returns it, including the `at` that serves as its key in both the grid
 * and the table.
 */
type Option = Card['items'][number];

/** Options side by side, one of which may be chosen. */
export function GenUIComparisonCard({ data, state, stepStatus, onAction }: GenUICardProps) {
  const card = readCard(data);
  // Null means that nothing was clicked yet, which keeps "Choose This" disabled. A click only
  // marks an option; the button is what sends it.
  const [clicked, setClicked] = useCardState<string | null>('clicked', null);
  // Shared by both buttons, though only the choice is blocked while an answer is pending.
  const { pending, answer } = useAnswer(onAction);
  // Gives the radio buttons of this card a name of their own, so that two comparisons on a page
  // don't undo each other's choice.
  const group = useId();
  // Three things have to hold: the step is open, the mode is 'single', and the agent didn't say
  // that it isn't waiting. Leaving out wait_for_action counts as waiting, since only false turns
  // it off. Otherwise the card is just for reading and has no buttons.
  const choosable =
    isInteractive({ state, stepStatus }) && card.select_mode === 'single' && card.wait_for_action !== false;
  // A recorded answer outranks the click made here. Whoever clicked List while somebody else had
  // already answered Grid sees Grid marked. Before any answer the click alone decides.
  const chosen = cardText(recordOf(state?.action_data).selected_id) || clicked;
  return (
    <GenUICard aria-label={card.title} answered={state !== null}>
      <GenUICardHeader
        icon={<Columns2 />}
        title={card.title}
        description={card.description}
        badge={state ? <GenUICompletedBadge state={state} /> : null}
      />
      <div className={cn('grid gap-2', card.items.length === 3 ? '@md:grid-cols-3' : '@md:grid-cols-2')}>
        {card.items.map((option) => {
          // Compares ids, since both the answer and the click hold an id and not a position.
          const picked = option.id === chosen;
          // Options that weren't picked step back only once there is an answer; while the card is
          // open, all of them stay equally visible. Without a choice to make, the hover effect
          // goes too, as it would promise a click.
          const look = cn(
            CHOICE,
            !choosable && 'hover:bg-transparent',
            picked && 'border-primary/60 bg-primary-soft hover:bg-primary-soft',
            state && !picked && 'bm-recedes',
          );
          // A plain element instead of a label with an input, so an answered or read-only card
          // offers nothing to focus or click.
          if (!choosable) {
            return (
              <div key={option.at} className={look}>
                <About option={option} picked={picked} />
              </div>
            );
          }
          // The radio button is hidden from sight but still takes the focus, so the keyboard and
          // screen readers can use it. What the eye sees of the choice is the border and the check
          // mark in `About`. The label makes the whole tile clickable.
          return (
            <label key={option.at} className={look}>
              <input
                type="radio"
                name={group}
                checked={picked}
                onChange={() => setClicked(option.id)}
                className="sr-only"
              />
              <About option={option} picked={picked} />
            </label>
          );
        })}
      </div>
      {card.features.length > 0 ? <Features card={card} /> : null}
      {choosable ? (
        <GenUIActions>
          <Button
            size="sm"
            disabled={pending || clicked === null}
            onClick={() => answer('select', { selected_id: clicked })}
          >
            {pending ? 'Selecting...' : 'Choose This'}
          </Button>
          <Button size="sm" variant="ghost" onClick={() => answer('cancel')}>
            Cancel
          </Button>
        </GenUIActions>
      ) : null}
    </GenUICard>
  );
}

/**
 * Draws the inside of a tile, the same for choosing and for reading. Content goes by its type:
 * code to a block, an image to `CardPicture` with the label as its description, anything else to
 * plain text that keeps its line breaks.
 */
function About({ option, picked }: { option: Option; picked: boolean }) {
  const { label, badge, description, content, pros, cons } = option;
  return (
    <div className="min-w-0 flex-1 space-y-1.5">
      <p className="flex items-center gap-2">
        <span className="min-w-0 font-semibold">{label}</span>
        {badge ? <OwnBadge tone="accent" label={badge} /> : null}
        {picked ? (
          <CircleCheck role="img" aria-label="Chosen" className="ml-auto size-4 shrink-0 text-link" />
        ) : null}
      </p>
      {description ? <p className="text-muted-foreground">{description}</p> : null}
      {content?.type === 'code' ? (
        <CardCode className="max-h-40">{content.value}</CardCode>
      ) : content?.type === 'image' ? (
        <CardPicture url={content.value} alt={label} className="max-h-40" />
      ) : content ? (
        <p className="whitespace-pre-wrap">{content.value}</p>
      ) : null}
      <Points points={pros} good />
      <Points points={cons} />
    </div>
  );
}

/**
 * One component for both lists. `good` switches colour, icon and spoken label together, so for and
 * against can be told apart without seeing colours.
 */
function Points({ points, good = false }: { points: readonly string[]; good?: boolean }) {
  // Without points there is no list element at all, which a screen reader would otherwise meet as
  // an empty one.
  if (points.length === 0) return null;
  const Icon = good ? Plus : Minus;
  return (
    <ul className={cn('space-y-0.5 text-xs', good ? 'text-success' : 'text-danger')}>
      {points.map((point, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two points may read alike
        <li key={index} className="flex gap-1.5">
          <Icon role="img" aria-label={good ? 'For' : 'Against'} className="mt-0.5 size-3 shrink-0" />
          <span className="min-w-0">{point}</span>
        </li>
      ))}
    </ul>
  );
}

/**
 * One row for each feature and one column for each option, after a first column of names. Head and
 * body run over the same `items` in the same order, which keeps each value under its option.
 * Values are looked up by option id, and only among the record's own keys: an id such as
 * 'constructor' would otherwise fetch an inherited function. An option the feature doesn't mention
 * gets false.
 */
const Features = ({ card: { items, features } }: { card: Card }) => (
  <CardTable>
    <thead>
      <tr>
        <th scope="col">Feature</th>
        {items.map(({ at, label }) => (
          <th key={at} scope="col">
            {label}
          </th>
        ))}
      </tr>
    </thead>
    <tbody>
      {features.map(({ at, name, values }) => (
        <tr key={at}>
          <td>{name}</td>
          {items.map((option) => (
            <td key={option.at}>
              <FeatureValue value={Object.hasOwn(values, option.id) ? values[option.id] : false} />
            </td>
          ))}
        </tr>
      ))}
    </tbody>
  </CardTable>
);

/**
 * The order of the tests matters: the boolean true becomes a check mark before anything is read as
 * text, while the string 'true' is shown as the word. Whatever yields no text ends as a dash, so a
 * cell is never blank.
 */
const FeatureValue = ({ value }: { value: unknown }) =>
  value === true ? (
    <Check role="img" aria-label="Yes" className="size-4 text-success" />
  ) : cardText(value) ? (
    <CardCellText text={cardText(value)} />
  ) : (
    <span className="text-faint">—</span>
  );
