'use client';

import { ChevronRight, ListChecks } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import { recordOf } from '@/common/daemon/json.pure';
import { CHOICE } from '@/src/components/conversation/questions/questionnaire';
import { Button, cn, Form, Input } from '@/src/components/kit';
import {
  cardFlag,
  cardMaybe,
  cardNumber,
  cardRecord,
  cardRecords,
  cardText,
  cardTexts,
} from './card-data.pure';
import {
  CardCode,
  GenUIActions,
  GenUICard,
  GenUICardHeader,
  GenUICompletedBadge,
  OwnBadge,
  TONES,
  useAnswer,
  useCardEntry,
} from './card-kit';
import { type GenUICardProps, isInteractive } from './types';

/**
 * Turns whatever the agent wrote into a fixed shape, so the code below needs no checks of its own.
 * It is made once for the module and run on each render.
 */
const readCard = cardRecord({
  title: cardText,
  description: cardText,
  choices: cardRecords(
    {
      id: cardText,
      label: cardText,
      description: cardText,
      icon: cardText,
      badge: cardText,
      badge_color: cardText,
      disabled: cardFlag,
      disabled_reason: cardText,
      preview: cardMaybe(cardRecord({ type: cardText, content: cardText })),
    },
    'id',
    'label',
  ),
  selection_mode: cardText,
  layout: cardText,
  min_selections: cardNumber,
  max_selections: cardNumber,
  allow_custom: cardFlag,
});
/**
 * Derived from the reader, so a field added there is known to `About` without a second
 * declaration.
 */
type Choice = ReturnType<typeof readCard>['choices'][number];

/** Lets somebody pick among what an agent offers. */
export function GenUIChoiceCard({ data, state, stepStatus, onAction }: GenUICardProps) {
  const card = readCard(data);
  // The default of 1 applies only when the minimum is undefined. A maximum that is missing or 0
  // means no limit: `pick` then adds freely and the counter is left out.
  const { choices, layout, min_selections: least = 1, max_selections: most } = card;
  // Any other mode, or none, lets several be picked.
  const single = card.selection_mode === 'single';
  // When this is false, an unanswered card still lists its choices, but the inputs are disabled
  // and the form with its buttons is gone.
  const interactive = isInteractive({ state, stepStatus });
  // `kept` is the raw memory of clicks; everything below works with the filtered `picked`. If A
  // and B were clicked and the agent then disables B, only A is shown as checked, counted and
  // sent.
  const [kept, setPicked] = useCardEntry<readonly string[]>('picked', []);
  // The agent may still write the card.
  const picked = kept.filter((id) => choices.some((choice) => choice.id === id && !choice.disabled));
  // Joins the answer as custom_value only when something was typed.
  const [custom, setCustom] = useCardEntry('custom', '');
  // `pending` blocks a second confirmation while an answer is on its way.
  const { pending, answer } = useAnswer(onAction);
  // Radio buttons with one name exclude each other across the page, so each card needs a name of
  // its own.
  const group = useId();

  // Starts from `picked` and not from `kept`, so ids that are no longer on offer drop out with the
  // next change. New ids go to the end, which keeps the order of choosing. With a maximum of 2 and
  // A, B picked, a click on C does nothing until one of them is clicked again and thereby removed.
  const pick = (id: string) => {
    // A single choice replaces the one before, so neither the limit nor a second click on the same
    // option matters here.
    if (single) setPicked([id]);
    else if (picked.includes(id)) setPicked(picked.filter((other) => other !== id));
    else if (!most || picked.length < most) setPicked([...picked, id]);
  };
  // Null while there is no answer, otherwise a list. Even an empty list is truthy, so an answer
  // that names no ids, such as a cancel, hides the choices instead of showing them all. The chosen
  // ones appear in the order they were offered, not in the order they were picked.
  const given = state && cardTexts(recordOf(state.action_data).selected_ids);
  const shown = given ? choices.filter(({ id }) => given.includes(id)) : choices;

  return (
    <GenUICard aria-label={card.title} answered={state !== null}>
      <GenUICardHeader
        icon={<ListChecks />}
        title={card.title}
        description={card.description}
        badge={state ? <GenUICompletedBadge state={state} /> : null}
      />
      {shown.length > 0 ? (
        <div className={cn('grid gap-1.5', layout === 'grid' && '@md:grid-cols-2')}>
          {shown.map((choice) =>
            given ? (
              <div
                key={choice.at}
                className={cn(CHOICE, 'border-primary/60 bg-primary-soft hover:bg-primary-soft')}
              >
                <About choice={choice} />
                <ChevronRight aria-hidden="true" className="mt-0.5 size-4 shrink-0 text-link" />
              </div>
            ) : (
              <label key={choice.at} className={cn(CHOICE, layout === 'cards' && 'px-4 py-3')}>
                <input
                  type={single ? 'radio' : 'checkbox'}
                  name={group}
                  checked={picked.includes(choice.id)}
                  disabled={choice.disabled || !interactive}
                  onChange={() => pick(choice.id)}
                  className="mt-0.5 size-3.5 shrink-0 accent-(--bm-blue) outline-none"
                />
                <About choice={choice} />
              </label>
            ),
          )}
        </div>
      ) : null}
      {interactive ? (
        <Form
          className="space-y-3"
          onSubmit={() => answer('select', { selected_ids: picked, ...(custom && { custom_value: custom }) })}
        >
          {card.allow_custom ? (
            <Input
              aria-label="Other"
              placeholder="Other..."
              value={custom}
              onChange={({ target }) => setCustom(target.value)}
            />
          ) : null}
          <GenUIActions>
            <Button type="submit" size="sm" disabled={pending || picked.length < least}>
              {pending ? 'Submitting...' : 'Confirm Selection'}
            </Button>
            <Button size="sm" variant="ghost" onClick={() => answer('cancel')}>
              Cancel
            </Button>
            {most ? (
              <span className="ml-auto text-faint text-xs tabular-nums">
                {picked.length}/{most} selected
              </span>
            ) : null}
          </GenUIActions>
        </Form>
      ) : null}
    </GenUICard>
  );
}

/**
 * Serves both the open and the answered list. In the open one it sits inside the label, so a click
 * on this text also toggles the input.
 */
function About({ choice }: { choice: Choice }): ReactNode {
  // The reason is shown whenever there is one, whether or not the choice is disabled. A preview of
  // type 'code' gets a code block; any other type is shown as plain text with its line breaks.
  const { icon, label, badge, badge_color: color, description, disabled_reason: reason, preview } = choice;
  return (
    <div className="min-w-0 flex-1 space-y-0.5">
      <span className="flex flex-wrap items-center gap-x-2 gap-y-1">
        <span className="min-w-0 font-medium">
          {icon ? `${icon} ` : ''}
          {label}
        </span>
        {badge ? <OwnBadge tone={TONES[color]} label={badge} /> : null}
      </span>
      {description ? <span className="block text-muted-foreground text-xs">{description}</span> : null}
      {reason ? <span className="block text-danger text-xs">{reason}</span> : null}
      {preview?.type === 'code' ? (
        <CardCode className="mt-1.5 max-h-40">{preview.content}</CardCode>
      ) : preview ? (
        <span className="block whitespace-pre-wrap text-muted-foreground text-xs">{preview.content}</span>
      ) : null}
    </div>
  );
}
